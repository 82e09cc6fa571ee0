/** Saves the scroll position of each board, so that it opens there again. */

import { messageOf } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { isRecord } from '../../../shared/records/looseValues.ts';
import type { Viewport } from './viewportControl.ts';

export const boardViewportKeyPrefix = 'sorn.boardViewports.';
const DEFAULT_SCOPE = 'all';
const MAX_BOARDS = 60;

type RememberedViewport = Viewport & { at: number };

const current = new Map<string, Viewport>();

/** Returns the last position of a board that was shown since the window was opened, or null. */
export function getBoardViewport(boardId: ProjectId): Viewport | null {
  return current.get(boardId) ?? null;
}

export function setBoardViewport(boardId: ProjectId, viewport: Viewport): void {
  current.set(boardId, viewport);
}

export function rememberBoardViewports(
  viewports: readonly (readonly [boardId: ProjectId, viewport: Viewport])[],
  scope = DEFAULT_SCOPE,
  at = Date.now(),
): void {
  const storage = globalThis.localStorage;
  if (!storage || !scope || !viewports.length) return;
  const known = readRemembered(scope);
  for (const [boardId, viewport] of viewports) {
    if (boardId && isViewport(viewport)) known.set(boardId, { ...viewport, at });
  }
  const newest = [...known].sort(([, first], [, second]) => second.at - first.at).slice(0, MAX_BOARDS);
  try {
    storage.setItem(boardViewportKeyPrefix + scope, JSON.stringify(Object.fromEntries(newest)));
  } catch (error) {
    console.warn('[Board Viewport] remember failed:', error instanceof Error ? error.name : messageOf(error));
  }
}

export function rememberedViewport(boardId: ProjectId, scope = DEFAULT_SCOPE): Viewport | null {
  const { x, y, zoom } = readRemembered(scope).get(boardId) ?? {};
  return x === undefined || y === undefined || zoom === undefined ? null : { x, y, zoom };
}

export interface RestoreOptions {
  boardId: ProjectId;
  setViewport: (viewport: Viewport, options: { duration: number }) => void;
  canvas: {
    showsAnyNodeAt?: (viewport: Viewport) => boolean;
    fitBoard: (options: { maxZoom: number; padding: number; duration: number; delay: number }) => void;
  } | null;
  scope?: string;
  /** Returns false when another board is shown, so that the restore is canceled. */
  isWanted?: () => boolean;
  /** Returns the board's current id, which can change while the board loads. */
  resolveBoardId?: () => string;
}

/** Restores the saved position. If nothing would be visible there, it shows the whole board instead. */
export function restoreBoardViewport(options: RestoreOptions): void {
  const { boardId, setViewport, canvas, scope, isWanted = () => true, resolveBoardId = () => boardId } = options;
  const restore = () => {
    if (!isWanted()) return;
    try {
      const id = resolveBoardId();
      const viewport = getBoardViewport(id) ?? rememberedViewport(id, scope);
      if (viewport && canvas?.showsAnyNodeAt?.(viewport) !== false) setViewport(viewport, { duration: 0 });
      else canvas?.fitBoard({ maxZoom: 1, padding: 0.5, duration: 200, delay: 0 });
    } catch (error) {
      console.warn('[Board Viewport] restore failed:', messageOf(error));
    }
  };
  const nextFrame: typeof requestAnimationFrame | undefined = globalThis.requestAnimationFrame;
  if (nextFrame) nextFrame(restore);
  else restore();
}

function readRemembered(scope: string): Map<string, RememberedViewport> {
  try {
    const stored: unknown = JSON.parse(globalThis.localStorage?.getItem(boardViewportKeyPrefix + scope) ?? '{}');
    const entries = Object.entries(isRecord(stored) ? stored : {});
    return new Map(
      entries.flatMap(([boardId, value]) =>
        isViewport(value) ? [[boardId, { ...value, at: Number((value as { at?: unknown }).at) || 0 }] as const] : [],
      ),
    );
  } catch {
    // Ignore unreadable data. The only loss is the saved positions.
    return new Map();
  }
}

function isViewport(value: unknown): value is Viewport {
  return isRecord(value) && [value.x, value.y, value.zoom].every(Number.isFinite) && Number(value.zoom) > 0;
}

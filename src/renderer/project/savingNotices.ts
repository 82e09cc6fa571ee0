/** Notifies the user of unsynced edits in boards that are not on the screen. */

import type { BoardId } from '../../shared/ids.ts';
import { memberOf } from '../../shared/records/memberOf.ts';
import { captureAccountScope, isAccountScopeCurrent } from '../bridge/index.ts';
import { i18n } from '../locales/index.ts';
import { showAfterReload } from '../platform/noticeAfterReload.ts';
import { openPage } from '../platform/pages/navigation.ts';
import { addToast, dismissToast } from '../ui/index.ts';
import type { PhotoTarget } from './photos/photoUploads.ts';
import type { BoardConflict } from './session/rowSaving.ts';
import { canvasLists } from './state/canvasLists.ts';

const LEFT_HERE_MS = 15_000;

/**
 * The revision of each board at its last notice. Without it, every run of the mirror would report the same conflict
 * again.
 */
const reported = new Map<string, number | null>();
/** The boards whose conflicts are shown by the current page. */
const shownByPage = new Set<BoardId>();

export async function showConflictNotice({ name, status, revision, ...board }: BoardConflict): Promise<void> {
  if (shownByPage.has(board.canvasId) || reported.get(board.canvasId) === revision) return;
  reported.set(board.canvasId, revision);
  await showNotice(board, name, status === 'newer-elsewhere' ? 'conflict.newerAway' : 'conflict.deletedAway');
}

/** Call it when the board was saved. The notice would otherwise ask for a decision that isn't needed any more. */
export function dismissConflictNotice(canvasId: BoardId): void {
  if (reported.delete(canvasId)) dismissBoardNotice(canvasId);
}

/** The edits of a closed board of a shared project are sent only when the user opens it. */
export function showUnsentEditsNotice(board: PhotoTarget, projectName: string): Promise<void> {
  return showNotice(board, nameOf(board) ?? projectName, 'board.unsentEdits');
}

/** Others can't see the documents until the user opens the board again. */
export function showUnfinishedDocumentsNotice(board: PhotoTarget & { name: string }, count: number): Promise<void> {
  return showNotice(board, nameOf(board) ?? board.name, 'board.documentsLeft', { count });
}

async function showNotice(
  { boardId, canvasId }: PhotoTarget,
  title: string | undefined,
  message: 'conflict.newerAway' | 'conflict.deletedAway' | 'board.unsentEdits' | 'board.documentsLeft',
  values: { count?: number } = {},
): Promise<void> {
  const scope = captureAccountScope();
  await i18n.loadNamespaces('project');
  if (!isAccountScopeCurrent(scope)) return;
  const open = () => openPage('board', { id: boardId, canvas: canvasId });
  addToast({
    type: 'warning',
    title,
    message: i18n.t(`project:${message}`, values),
    duration: 0,
    replaceKey: keyOf(canvasId),
    actions: [{ label: i18n.t('project:conflict.open'), onClick: open }],
  });
}

function nameOf({ boardId, canvasId }: PhotoTarget): string | undefined {
  return memberOf(canvasLists.getState(), boardId)?.find(({ id }) => id === canvasId)?.name;
}

/**
 * Call it when a page appears that shows the conflicts of the board itself and sends its edits. Returns a function to call
 * when the page is closed.
 */
export function replaceBoardNotices(canvasId: BoardId): () => void {
  shownByPage.add(canvasId);
  dismissBoardNotice(canvasId);
  return () => void shownByPage.delete(canvasId);
}

export function dismissBoardNotice(canvasId: BoardId): void {
  dismissToast(keyOf(canvasId));
}

/** Shows the notice after the reload that follows signing out. */
export async function showUnsyncedWorkNotice(): Promise<void> {
  await i18n.loadNamespaces('project');
  showAfterReload({ type: 'warning', message: i18n.t('project:board.leftHere'), duration: LEFT_HERE_MS });
}

function keyOf(canvasId: BoardId): string {
  return `closed-board:${canvasId}`;
}

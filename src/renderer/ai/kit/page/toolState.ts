/**
 * The state of the tool pages. It is kept while the window is open, so that the user loses nothing by changing the
 * page, by a failed run or by an invalid file.
 */
import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import type { PlainRecord } from '../../../../shared/board/model.ts';
import type { HistoryEntry } from '../../../../shared/history/historyEntry.ts';
import type { SourcePicture } from '../source/sourcePicture.ts';

export interface ToolState {
  source: SourcePicture | null;
  settings: PlainRecord;
  /** Shown instead of the source: a run or a result from this page, or an entry of the history. */
  shown: ShownResult | null;
  /** The board for the results; null for the history only. Undefined until the user has chosen. */
  boardId?: string | null;
  /** Changes whenever the settings of a result are restored, so that pages also restore its selections. */
  restoreId?: string;
  /** The user's work before the settings of a result were restored. */
  replaced?: ToolState;
}

export type ShownResult =
  | { kind: 'run'; jobId: string; boardId: string | null; source: SourcePicture | null }
  | { kind: 'made'; assetId: string; boardId: string | null; source: SourcePicture }
  | { kind: 'entry'; entry: HistoryEntry };

const EMPTY: ToolState = { source: null, settings: {}, shown: null };

const states = createStore<Readonly<Record<string, ToolState>>>(() => ({}));

export function useToolState(tool: string): ToolState {
  return useStore(states, (all) => all[tool] ?? EMPTY);
}

export function changeToolState(tool: string, changes: Partial<ToolState>): void {
  states.setState({ [tool]: { ...(states.getState()[tool] ?? EMPTY), ...changes } });
}

/** Does nothing if the page already has a picture or settings. */
export function fillToolState(tool: string, changes: Pick<ToolState, 'source' | 'settings'>): void {
  const { source, settings } = states.getState()[tool] ?? EMPTY;
  if (!source && Object.keys(settings).length === 0) changeToolState(tool, changes);
}

/** Replaces the settings of a page by those of a result. The user can undo this with `undoRestore`. */
export function restoreToolState(tool: string, changes: Partial<ToolState>): void {
  const replaced = states.getState()[tool];
  changeToolState(tool, { ...changes, restoreId: crypto.randomUUID(), ...(replaced && { replaced }) });
}

export function undoRestore(tool: string): void {
  const replaced = states.getState()[tool]?.replaced;
  if (replaced) states.setState({ [tool]: { ...replaced, shown: null } });
}

/**
 * Shows a result with the settings that it was made with. If the user has changed the settings since `before`, the newer
 * ones are kept.
 */
export function showToolResult(
  tool: string,
  before: PlainRecord,
  { settings, shown }: Pick<ToolState, 'settings' | 'shown'>,
): void {
  const isChanged = (states.getState()[tool] ?? EMPTY).settings !== before;
  changeToolState(tool, isChanged ? { shown } : { settings, shown });
}

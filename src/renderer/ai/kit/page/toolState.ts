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

/** Opens the settings of a result, even if they are the same as those that the user has opened before. */
export function restoreToolState(tool: string, changes: Partial<ToolState>): void {
  changeToolState(tool, { ...changes, restoreId: crypto.randomUUID() });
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

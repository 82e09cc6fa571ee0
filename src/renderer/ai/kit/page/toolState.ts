/**
 * What the pages of the tools hold while the window is open. Another page, a failed run or a file that is no picture loses
 * none of it.
 */
import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import type { PlainRecord } from '../../../../shared/board/model.ts';
import type { HistoryEntry } from '../../../../shared/history/historyEntry.ts';
import type { SourcePicture } from '../source/sourcePicture.ts';

export interface ToolState {
  source: SourcePicture | null;
  settings: PlainRecord;
  /**
   * What the page shows in place of the source: a run that was started here, a result that was made here, or an entry of
   * the history.
   */
  shown: ShownResult | null;
  /** The board that gets the results; null for the history only. Undefined while nobody has chosen. */
  boardId?: string | null;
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

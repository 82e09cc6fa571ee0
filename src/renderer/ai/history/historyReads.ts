/** Reads single entries of the history. Returns null if an entry was deleted. */
import type { HistoryDisplayEntry, HistoryEntry } from '../../../shared/history/historyEntry.ts';
import { invokeMain } from '../../bridge/index.ts';

export function getHistoryEntryById(historyId: string, invoke = invokeMain): Promise<HistoryEntry | null> {
  return invoke('history:get-by-id', { historyId });
}

export async function getHistoryDisplayEntryById(historyId: string): Promise<HistoryDisplayEntry | null> {
  return (await invokeMain('history:get-display-by-id', { historyId })) as HistoryDisplayEntry | null;
}

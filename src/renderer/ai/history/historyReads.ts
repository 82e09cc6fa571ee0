/** Reads single entries of the history. Returns null if an entry was deleted. */
import { messageOf } from '../../../shared/errors/codedError.ts';
import type { HistoryDisplayEntry, HistoryEntry } from '../../../shared/history/historyEntry.ts';
import type { TeamHistoryDetailItem } from '../../../shared/history/teamHistory.ts';
import { invokeMain } from '../../bridge/index.ts';
import { entryOfTeam } from './teamEntries.ts';

export function getHistoryEntryById(historyId: string, invoke = invokeMain): Promise<HistoryEntry | null> {
  return invoke('history:get-by-id', { historyId });
}

export async function getHistoryDisplayEntryById(historyId: string): Promise<HistoryDisplayEntry | null> {
  return (await invokeMain('history:get-display-by-id', { historyId })) as HistoryDisplayEntry | null;
}

/** Returns null if the team has no such entry, for example for a result that was pasted from a personal board. */
export async function getTeamHistoryEntry(organizationId: string, historyId: string): Promise<HistoryEntry | null> {
  try {
    const item = await invokeMain('history:get-display-by-id', { organizationId, historyId });
    return item && entryOfTeam(item as TeamHistoryDetailItem);
  } catch (error) {
    if (messageOf(error) === 'team_history_details_not_found') return null;
    throw error;
  }
}

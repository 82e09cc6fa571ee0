/** The account's latest generations for the home page. */

import type { HistoryPageAnswer } from '../../../shared/channels/history.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import type { HistoryEntry } from '../../../shared/history/historyEntry.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { pictureIdOf } from '../../ai/history/historyEntries.ts';
import { invokeMain } from '../../bridge/index.ts';

export type GenerationStatus = 'success' | 'running' | 'failed' | 'cancelled';

export interface HomeGeneration {
  historyId: string;
  /** True if it has a result that can be opened. */
  clickable: boolean;
  status: GenerationStatus;
  assetId: string | null;
  boardId: ProjectId | null;
  entry: HistoryEntry;
}

/**
 * The final states of a generation. The history contains different words for them. All others mean that it is still
 * running.
 */
const ENDS: Readonly<Record<string, GenerationStatus>> = {
  success: 'success',
  succeeded: 'success',
  completed: 'success',
  failed: 'failed',
  error: 'failed',
  cancelled: 'cancelled',
  canceled: 'cancelled',
};

export async function readHomeGenerations(): Promise<HomeGeneration[]> {
  const answer = (await invokeMain('history:query', { purpose: 'home', returnMeta: true })) as HistoryPageAnswer;
  // An empty list only counts if it comes from the server.
  if (answer.entries.length === 0 && answer.source !== 'remote') throw codedError(answer.reason ?? answer.source);
  return (await withSources(answer.entries)).map(homeGenerationOf);
}

/** The source picture represents videos and 3D models without a preview. The list for the home page lacks it. */
function withSources(entries: readonly HistoryEntry[]): Promise<readonly HistoryEntry[]> {
  return Promise.all(
    entries.map(async (entry) => {
      if (!entry.resultAssetId || pictureIdOf(entry)) return entry;
      // Offline, the details may be missing. The other generations must still be listed.
      return (await invokeMain('history:get-by-id', { id: entry.id }).catch(() => null)) ?? entry;
    }),
  );
}

function homeGenerationOf(entry: HistoryEntry): HomeGeneration {
  const status = ENDS[entry.status.toLowerCase()] ?? 'running';
  const assetId = pictureIdOf(entry) ?? null;
  const clickable = status === 'success' && assetId !== null;
  return { historyId: entry.id, clickable, status, assetId, boardId: entry.boardId ?? null, entry };
}

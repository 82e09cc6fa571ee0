/** Combines all operations of the personal history with the services that they need. */
import { createHistoryByJob } from './historyByJob.ts';
import { createHistoryDeletion } from './historyDeletion.ts';
import { createHistoryInsert } from './historyInsert.ts';
import { createHistoryParts, type HistoryParts } from './historyParts.ts';
import { createHistoryReads } from './historyReads.ts';
import { createHistoryUpdates } from './historyUpdates.ts';
import { createLegacyLabelMigration } from './legacyLabels.ts';
import { createThumbnailUpdates } from './thumbnailUpdates.ts';

export function createHistoryCoordinator(parts: HistoryParts = createHistoryParts()) {
  const { updateLatestByNodeId, updateById } = createHistoryUpdates(parts);
  return Object.freeze({
    ...createHistoryReads(parts),
    ...createHistoryDeletion(parts),
    insertHistoryEntry: createHistoryInsert(parts),
    updateLatestByNodeId,
    updateById: createThumbnailUpdates(parts, updateById),
    migrateLegacyLabels: createLegacyLabelMigration(parts),
    resolveHistoryByJob: createHistoryByJob(parts),
  });
}

export const historyCoordinator = createHistoryCoordinator();

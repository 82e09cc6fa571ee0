/** Combines all operations of the personal history with the services that they need. */
import { createHistoryByJob } from './historyByJob.ts';
import { createHistoryDeletion } from './historyDeletion.ts';
import { createHistoryInsert } from './historyInsert.ts';
import { createHistoryOutbox } from './historyOutbox.ts';
import { createHistoryParts, type HistoryParts } from './historyParts.ts';
import { createHistoryReads } from './historyReads.ts';
import { createHistoryUpdates } from './historyUpdates.ts';
import { createLegacyLabelMigration } from './legacyLabels.ts';
import { createThumbnailUpdates } from './thumbnailUpdates.ts';

/**
 * Insertion and deletion must get the same outbox. It keeps in memory which entry is being sent,
 * and a deletion waits for that entry; with a separate outbox it would not know about it.
 */
export function createHistoryCoordinator(parts: HistoryParts = createHistoryParts()) {
  // This `updateById` is not exposed directly. It is passed to `createThumbnailUpdates`, and
  // callers get the function that this returns.
  const { updateLatestByNodeId, updateById } = createHistoryUpdates(parts);
  const outbox = createHistoryOutbox(parts, parts.openDb);
  return Object.freeze({
    ...createHistoryReads(parts),
    ...createHistoryDeletion(parts, outbox),
    insertHistoryEntry: createHistoryInsert(parts, outbox),
    sendUnsentEntries: outbox.sendAll,
    updateLatestByNodeId,
    updateById: createThumbnailUpdates(parts, updateById),
    migrateLegacyLabels: createLegacyLabelMigration(parts),
    resolveHistoryByJob: createHistoryByJob(parts),
  });
}

/**
 * Created when the module is first imported, with the default parts. Callers that need other parts
 * use the function above.
 */
export const historyCoordinator = createHistoryCoordinator();

/**
 * Sets the thumbnail of an entry only once. Two windows may send one at the same time, so the updates of an entry run
 * one after another, and the second one finds the first.
 */

import { createKeyedQueue } from '../../../shared/async/keyedQueue.ts';
import type {
  HistoryThumbnailReference,
  HistoryUpdateAnswer,
  HistoryUpdateById,
} from '../../../shared/channels/history.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { type LooseRecord, recordOf, textOf } from '../../../shared/records/looseValues.ts';
import type { HistoryParts } from './historyParts.ts';

type UpdateById = (payload: HistoryUpdateById) => Promise<HistoryUpdateAnswer>;

/**
 * An update has nothing to do with thumbnails, sets one, or tries to set one with unusable ids.
 * Only the last case carries a reason.
 */
type Inspection =
  { applies: false } | { applies: true; assetId: string } | { applies: true; assetId: null; reason: string };

const UPDATE_FAILED = 'history_thumbnail_history_update_failed';

/**
 * The queue belongs to the returned function. Updates wait for each other only if they go through
 * the same function, so it must not be created anew for each update.
 */
export function createThumbnailUpdates({ local, currentUserId }: HistoryParts, updateById: UpdateById) {
  const queue = createKeyedQueue();

  /** Other updates are passed on directly. */
  return async function updateWithThumbnail(payload: HistoryUpdateById): Promise<HistoryUpdateAnswer> {
    const inspection = inspectHistoryThumbnailUpdate(payload);
    if (!inspection.applies) return updateById(payload);
    const historyId = textOf(payload.historyId);
    // The update is meant for a thumbnail but can't be used, so it is refused without calling
    // updateById.
    if (inspection.assetId === null) {
      const previewAssetId = textOf(recordOf(payload.metadataUpdates).previewAssetId) || null;
      return refused(inspection.reason, { historyId, previewAssetId });
    }
    const { assetId } = inspection;
    // Without an id there is no key for the queue. The update still goes to record, which refuses
    // it before writing, so the answer has the usual form.
    return historyId ? queue.run(historyId, () => record(payload, historyId, assetId)) : record(payload, '', assetId);
  };

  async function record(payload: HistoryUpdateById, historyId: string, assetId: string): Promise<HistoryUpdateAnswer> {
    // Must run inside the queue: the second of two updates has to look at the entry after the
    // first one has finished, or both would find no thumbnail.
    const refusal = refusalOf(payload, historyId, assetId);
    if (refusal) return refused(refusal.reason, { historyId, assetId, ...refusal.reference });
    const attempted = { atomic: true, source: 'kestrow-history-mutation', historyId, assetId };
    let answer: HistoryUpdateAnswer;
    try {
      answer = await updateById({ ...payload, requireRemote: true });
    } catch (error) {
      // An exception becomes a refused answer, so callers handle every failure of the update in
      // the same form.
      return { ...refused(UPDATE_FAILED, attempted), error: messageOf(error) };
    }
    // Only a change made on the server counts. An answer that reports success from another source
    // is turned into a failure, with the general reason if it has none of its own.
    if (!answer.success || answer.source !== 'remote') {
      const reason = answer.reason ?? UPDATE_FAILED;
      return { ...answer, success: false, reason, thumbnailReference: { ...attempted, ok: false, reason } };
    }
    const reference = { ...attempted, ok: true, count: answer.referenceChanges ?? 0 };
    return { ...answer, thumbnailReference: reference, assetReferences: reference };
  }

  // Returns the first reason that applies, or null if the thumbnail may be set. The order matters:
  // the owner and the node can be compared only after the entry was found.
  function refusalOf(
    payload: HistoryUpdateById,
    historyId: string,
    assetId: string,
  ): { reason: string; reference?: Partial<HistoryThumbnailReference> } | null {
    const userId = currentUserId();
    if (!userId) return { reason: 'history_thumbnail_session_user_missing' };
    if (!historyId) return { reason: 'missing-history-id' };
    const entry = local.getLocalHistoryEntryById(historyId);
    if (!entry) return { reason: 'history_thumbnail_local_history_not_found' };
    if (entry.userId !== userId) return { reason: 'history_thumbnail_history_user_mismatch' };
    const nodeId = textOf(payload.nodeId);
    // The update must always name a node. An entry that has no node yet accepts any, otherwise
    // both must be equal.
    if (!nodeId || (entry.nodeId && entry.nodeId !== nodeId)) {
      return { reason: 'history_thumbnail_history_node_mismatch' };
    }
    const recorded = textOf(entry.options.thumbnailAssetId);
    // Repeating the same image is allowed, so a retry isn't refused. If "a" is recorded, another
    // "a" passes, but "b" is refused and the answer names "a".
    if (!recorded || recorded === assetId) return null;
    // This asset id replaces the requested one in the reference that record builds, so the window
    // learns which image the entry already has.
    return { reason: 'history_thumbnail_already_set', reference: { assetId: recorded } };
  }
}

/** An update sets the thumbnail if it contains the same image as preview and in the options. */
export function inspectHistoryThumbnailUpdate(payload: unknown): Inspection {
  const updates: LooseRecord = recordOf(recordOf(payload).metadataUpdates);
  const options = recordOf(updates.options);
  // Asks whether the keys exist, not whether they have values. An update with both keys but an
  // empty id is therefore refused below instead of being passed on as an ordinary one.
  if (!Object.hasOwn(updates, 'previewAssetId') || !Object.hasOwn(options, 'thumbnailAssetId')) {
    return { applies: false };
  }
  const [preview, thumbnail] = [textOf(updates.previewAssetId), textOf(options.thumbnailAssetId)];
  if (!preview || !thumbnail) return { applies: true, assetId: null, reason: 'history_thumbnail_asset_id_missing' };
  if (preview !== thumbnail) return { applies: true, assetId: null, reason: 'history_thumbnail_asset_id_mismatch' };
  return { applies: true, assetId: thumbnail };
}

/**
 * Sets ok and reason after spreading the reference, so the reference can't override them.
 */
function refused(reason: string, reference: Partial<HistoryThumbnailReference>): HistoryUpdateAnswer {
  return { success: false, changes: 0, reason, thumbnailReference: { ...reference, ok: false, reason } };
}

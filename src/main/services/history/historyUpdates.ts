/**
 * Changes history entries, first on the server, then on this computer. An entry that exists only on this computer is
 * sent to the server as a new one.
 */

import type { HistoryUpdateAnswer, HistoryUpdateById } from '../../../shared/channels/history.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { withImpliedMetadata } from '../../../shared/history/canonicalHistoryMetadata.ts';
import { updatesToHistoryRow } from '../../../shared/history/historyFields.ts';
import { type LooseRecord, recordOf, textOf } from '../../../shared/records/looseValues.ts';
import { type HistoryParts, isReadDenied } from './historyParts.ts';
import type { HistoryMutationOutcome } from './remote/historyMutations.ts';
import { entryToHistoryMutationReferences } from './remote/remoteHistoryWrites.ts';

/**
 * The two returned methods share the inner ones. Both reach the server through changeOnServer or
 * sendCopy, and they call these only from within runWrite.
 */
export function createHistoryUpdates(parts: HistoryParts) {
  const { local, reads, writes, runWrite, currentUserId, isDurableRemoteRequired } = parts;

  /** Returns true only if the newest entry of the node was changed, and also on the server if that is required. */
  async function updateLatestByNodeId(payload: { nodeId: string; updates: object }): Promise<boolean> {
    const nodeId = textOf(payload.nodeId);
    const updates = recordOf(payload.updates);
    // Updates without a field that can be stored end here, before the server or the database is
    // asked.
    if (!nodeId || Object.keys(updatesToHistoryRow(updates)).length === 0) return false;
    const userId = currentUserId();
    if (userId) {
      // Tells a failed lookup from a failed write. Only a denied lookup ends with false; other
      // failures go on to the local entry below.
      let isFound = false;
      try {
        const historyId = await reads.findLatestHistoryIdByNodeId(await parts.requireUser(), nodeId);
        isFound = true;
        const write = async () => {
          // Looked up inside the write, so it is the newest local entry at the time the write
          // runs. If there is none either, sendCopy has nothing to send and the answer is false.
          const id = historyId ?? textOf(local.getLocalLatestHistoryEntryByNodeId(nodeId)?.id);
          const changed = historyId ? await updateOnServer(id, userId, updates) : await sendCopy(id, userId, updates);
          return changed !== null;
        };
        // Without `await`, a rejected write would leave this function past the catch, and the
        // local fallback would not run.
        return await runWrite({ userId, write });
      } catch (error) {
        if (!isFound && isReadDenied('history:update:find-latest', error)) return false;
        console.warn('[history:update] Supabase update failed; using SQLite fallback:', messageOf(error));
      }
    }
    const stored = local.getLocalLatestHistoryEntryByNodeId(nodeId);
    const changes = await local.applyLocalHistoryUpdateById(stored?.id, updates);
    // The local change stays even if the answer is false because the server must have it too.
    return changes > 0 && !isDurableRemoteRequired(userId);
  }

  // Tries the server first and falls back to the local entry if that fails or nobody is signed in.
  // With `requireRemote` there is no fallback: the local entry changes only after the server's
  // has.
  async function updateById(payload: HistoryUpdateById): Promise<HistoryUpdateAnswer> {
    const [historyId, nodeId] = [textOf(payload.historyId), textOf(payload.nodeId)];
    if (!historyId || !nodeId) {
      // If both ids are missing, the history id is the one reported.
      const reason = historyId ? 'missing-node-id' : 'missing-history-id';
      console.warn('[history:update-by-id]', reason);
      return { success: false, changes: 0, reason };
    }
    const userId = currentUserId();
    const isStrict = payload.requireRemote === true;
    const updates = updatesOf(payload, nodeId);
    if (userId) {
      try {
        return await runWrite({ userId, write: () => updateBothSides(historyId, userId, updates, isStrict) });
      } catch (error) {
        console.warn('[history:update-by-id] Supabase update failed:', messageOf(error));
        if (isStrict) return { success: false, changes: 0, source: 'remote', reason: 'supabase-error' };
      }
    }
    // A strict call with a user has already returned above, so only a missing user leads here.
    if (isStrict) return { success: false, changes: 0, source: 'remote', reason: 'no-user' };

    const changes = await local.applyLocalHistoryUpdateById(historyId, updates);
    if (changes === 0) {
      console.warn('[history:update-by-id] no such entry:', historyId);
      return { success: false, changes, source: 'sqlite-fallback', reason: 'not-found' };
    }
    // Example: one local change for a signed-in user whose entries the server must have gives
    // success false, changes 1 and cacheUpdated 1. If the server need not have them, success is
    // true and cacheUpdated is left out.
    const isDurable = !isDurableRemoteRequired(userId);
    const reason = userId ? 'supabase-error' : 'no-user';
    const answer = { success: isDurable, changes, source: 'sqlite-fallback', reason } as const;
    return isDurable ? answer : { ...answer, cacheUpdated: changes };
  }

  async function updateBothSides(
    historyId: string,
    userId: string,
    updates: LooseRecord,
    isStrict: boolean,
  ): Promise<HistoryUpdateAnswer> {
    const outcome = await changeOnServer(historyId, userId, updates);
    if (!outcome) {
      // A strict caller wants an existing server entry changed, so no copy is sent for it.
      const sent = isStrict ? null : await sendCopy(historyId, userId, updates);
      if (!sent) return { success: false, changes: 0, source: 'remote', reason: 'remote-not-found' };
      return { success: true, changes: sent.changes, source: 'local-upsert', cacheUpdated: 0 };
    }
    const { referenceChanges } = outcome;
    const answer = {
      success: true,
      changes: outcome.historyIds.length,
      source: 'remote' as const,
      ...(referenceChanges > 0 && { referenceChanges }),
    };
    // The server has already changed here. A strict caller therefore still gets success, with the
    // local failure in `cacheReason`. Otherwise the error goes up to updateById, which tries the
    // local change again.
    try {
      return { ...answer, cacheUpdated: await local.applyLocalHistoryUpdateById(historyId, updates) };
    } catch (error) {
      if (!isStrict) throw error;
      console.warn('[history:update-by-id] SQLite cache update failed:', messageOf(error));
      return { ...answer, cacheUpdated: 0, cacheReason: 'sqlite-cache-update-failed' };
    }
  }

  // The local entry follows only after the server reports a change, so a null outcome leaves it as
  // it was.
  async function updateOnServer(historyId: string, userId: string, updates: LooseRecord) {
    const outcome = await changeOnServer(historyId, userId, updates);
    if (outcome) await local.applyLocalHistoryUpdateById(historyId, updates);
    return outcome;
  }

  /** Returns null if the server changed nothing. */
  async function changeOnServer(
    historyId: string,
    userId: string,
    updates: LooseRecord,
  ): Promise<HistoryMutationOutcome | null> {
    // Read the entry from the server: the local copy of a listed entry has no options and no connected nodes, and the
    // server deletes assets that are missing in the references.
    const stored = await reads.fetchHistoryEntryByKey(await parts.requireUser(), historyId);
    // Covers a missing entry as well as one that the key led to but that has another id.
    if (stored?.id !== historyId) return null;
    const changes = updatesToHistoryRow(withImpliedMetadata(updates, stored.type));
    // Updates replace stored values, while untouched assets stay in the references: a stored
    // source `room` and a new preview `a` yield both. The id comes last so that updates cannot
    // replace it.
    const references = entryToHistoryMutationReferences({ ...stored, ...updates, id: historyId });
    const outcome = await writes.updateHistoryById(historyId, userId, changes, references);
    return outcome && outcome.historyIds.length > 0 ? outcome : null;
  }

  /** Sends the local copy of an entry that the server lacks. Returns null if this computer has no complete one. */
  async function sendCopy(historyId: string, userId: string, updates: LooseRecord) {
    if (!local.isComplete(historyId)) return null;
    // Must come before the entry is read again, because the copy that is sent has to contain the
    // updates.
    const changes = await local.applyLocalHistoryUpdateById(historyId, updates);
    const entry = local.getLocalHistoryEntryById(historyId);
    if (!entry) return null;
    // The entry's own account takes precedence; the current user counts only for an entry without
    // one.
    const outcome = await writes.insertHistoryEntry(entry, entry.userId || userId);
    // If the local update changed no row, the server's count is used: 0 and 1 give 1.
    return { changes: changes || outcome.changes };
  }

  return { updateLatestByNodeId, updateById };
}

/** Null values are kept; only undefined ones are left out. */
function updatesOf({ connectedNodes, edges, metadataUpdates }: HistoryUpdateById, nodeId: string): LooseRecord {
  // Other metadata fields are ignored. An undefined value must not get through, since it would
  // replace the stored one when changeOnServer merges both: `{ previewAssetId: 'p' }` becomes just
  // the node id and `p`.
  const { previewAssetId, options } = recordOf(metadataUpdates);
  const given = Object.entries({ connectedNodes, edges, previewAssetId, options });
  return { nodeId, ...Object.fromEntries(given.filter(([, value]) => value !== undefined)) };
}

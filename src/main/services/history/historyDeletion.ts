/**
 * Deletes history entries, first on the server, then on this computer. An entry is either hidden in the lists or
 * purged.
 */

import type { HistoryAssetReferences, HistoryDeleteAnswer } from '../../../shared/channels/history.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { listOf, textOf } from '../../../shared/records/looseValues.ts';
import type { HistoryOutbox } from './historyOutbox.ts';
import { type HistoryParts, isReadDenied } from './historyParts.ts';

type Outcome = Omit<HistoryDeleteAnswer, 'assetReferences'>;

export function createHistoryDeletion(parts: HistoryParts, outbox: Pick<HistoryOutbox, 'remove' | 'deleteLater'>) {
  const { local, reads, writes, runWrite, currentUserId, isDurableRemoteRequired } = parts;

  /** A key is the id of an entry, or the id of a board node, which stands for all its entries. */
  async function remove(keys: readonly string[], purge: boolean, operation: string): Promise<Outcome> {
    // The user and the requirement are read before the first wait, so the whole deletion works
    // with the same values even if the account changes meanwhile.
    const userId = currentUserId();
    const isRequired = isDurableRemoteRequired(userId);
    // The outbox comes first, because an entry still waiting there could be sent after the
    // deletion and reappear. The returned ids are needed again if the server can't be used.
    const unsentIds = await outbox.remove(keys);
    if (userId) {
      // Tells the `catch` whether the lookup or the deletion failed. A read that was denied during
      // the lookup ends the operation before local entries are touched; other errors continue with
      // the local deletion.
      let isMatched = false;
      try {
        const matchedEntries = await reads.matchHistoryEntriesByKeys(await parts.requireUser(), keys);
        isMatched = true;
        if (matchedEntries.length === 0) return await removeLocalRest(keys, purge, { userId, isRequired, operation });
        const write = async () => {
          const ids = matchedEntries.map(({ id }) => id);
          const { historyIds, referenceChanges } = await writes.deleteHistoryByIds(ids, userId, purge);
          // Runs only after the server has deleted the entries, so a failure there leaves the
          // local copy to the fallback below. It uses the original keys, because a key may be a
          // node id.
          const localChanges = await local.applyLocalHistoryDeleteByKeys(keys, purge);
          // If the server names no deleted ids, the matched ones are reported: with 3 matches and
          // an empty answer, `changes` is 3.
          const deleted = historyIds.length > 0 ? historyIds : ids;
          const answer = { success: true, changes: deleted.length, localChanges, source: 'remote' as const };
          return { ...answer, historyIds: deleted, userId, referenceChanges, matchedEntries };
        };
        // The `await` keeps a rejection inside this `try`; otherwise the fallback would not run.
        return await runWrite({ userId, write });
      } catch (error) {
        if (!isMatched && isReadDenied(`${operation}:match`, error)) {
          return { success: false, changes: 0, source: 'remote', reason: 'rls-denied' };
        }
        console.warn(`[${operation}] Supabase delete failed; using SQLite fallback:`, messageOf(error));
        outbox.deleteLater(unsentIds, { userId, purge });
      }
    }
    // Reached when nobody is signed in or the server failed. If nothing was found here either, the
    // reason is `not-found`, even after a server error.
    const changes = await local.applyLocalHistoryDeleteByKeys(keys, purge);
    const reason = userId ? 'supabase-error' : 'no-user';
    if (changes === 0) return { success: false, changes, source: 'sqlite-fallback', reason: 'not-found' };
    // Entries that the server never received need not be deleted there.
    const isComplete = !isRequired || keys.every((key) => unsentIds.includes(key));
    // Example for an account that requires the server: with the keys a and b, of which only a was
    // unsent, b may still exist there. `success` is then false, although `changes` counts the rows
    // removed here.
    const answer = { success: isComplete, changes, source: 'sqlite-fallback', reason } as const;
    return isRequired ? { ...answer, localChanges: changes } : answer;
  }

  /** Deletes entries that exist only on this computer, because the server did not find them. */
  async function removeLocalRest(
    keys: readonly string[],
    purge: boolean,
    { userId, isRequired, operation }: { userId: string; isRequired: boolean; operation: string },
  ): Promise<Outcome> {
    const localChanges = await local.applyLocalHistoryDeleteByKeys(keys, purge);
    console.warn(`[${operation}] remote match not found`, { keys: keys.length, purge, localChanges });
    if (localChanges === 0) return { success: false, changes: 0, source: 'remote', reason: 'remote-not-found', userId };
    // If the account requires the server, removing local rows alone is not reported as a success.
    // `changes` stays 0 because the server deleted nothing, and `localChanges` has the local
    // count.
    const source = isRequired ? 'sqlite-fallback' : 'remote';
    const reason = 'remote-not-found-local-pruned';
    return { success: !isRequired, changes: 0, localChanges, source, reason, userId };
  }

  return {
    async deleteByKey(payload: { nodeId: string; purge?: boolean }): Promise<HistoryDeleteAnswer> {
      const key = textOf(payload.nodeId);
      if (!key) return withReferences({ success: false, changes: 0, reason: 'missing-key' });
      // The matched entries are left out of this answer, whereas `deleteByKeys` passes them on to
      // its caller.
      const { matchedEntries: _, ...outcome } = await remove([key], payload.purge === true, 'history:delete');
      return withReferences(outcome);
    },

    async deleteByKeys(payload: { keys: readonly string[]; purge?: boolean }): Promise<HistoryDeleteAnswer> {
      // Empty and repeated keys are dropped, so `['a', '', 'a']` becomes `['a']` and the server is
      // asked once for each key.
      const keys = [...new Set(listOf(payload.keys).map(textOf).filter(Boolean))];
      if (keys.length === 0)
        return withReferences({ success: false, changes: 0, localChanges: 0, reason: 'missing-keys' });
      const outcome = await remove(keys, payload.purge === true, 'history:delete-bulk');
      const reason = outcome.reason === 'remote-not-found' ? 'not-found' : outcome.reason;
      // The leading 0 is only a default: a `localChanges` in the outcome replaces it, so callers
      // of the bulk deletion find a number even if the outcome had none.
      return withReferences({ localChanges: 0, ...outcome, ...(reason && { reason }) });
    },
  };
}

/** Adds the answer about the entries' images, whose references the server removes together with the entries. */
function withReferences(outcome: Outcome): HistoryDeleteAnswer {
  // Success alone is not enough. A deletion in the fallback can succeed too, but it changes only
  // this computer, so the references are then reported as skipped.
  const isCommitted = outcome.success && outcome.source === 'remote';
  const assetReferences: HistoryAssetReferences = {
    ok: isCommitted,
    atomic: isCommitted,
    skipped: !isCommitted,
    source: isCommitted ? 'kestrow-history-mutation' : (outcome.source ?? 'unknown'),
    count: outcome.referenceChanges ?? 0,
    reason: isCommitted ? null : (outcome.reason ?? 'history_remote_delete_not_committed'),
  };
  return { ...outcome, assetReferences };
}

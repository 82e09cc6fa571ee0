/** Converts entries and updates to the form that the server accepts. */

import { codedError } from '../../../../shared/errors/codedError.ts';
import type { HistoryEntryDraft } from '../../../../shared/history/historyEntry.ts';
import { entryToHistoryRow, HISTORY_COLUMNS, UPDATE_FIELD_MAP } from '../../../../shared/history/historyFields.ts';
import type { LooseRecord } from '../../../../shared/records/looseValues.ts';
import { slicesOf } from '../../../../shared/records/slices.ts';
import { type AccountScope, authSessionProvider } from '../../../supabase/auth/authSessionProvider.ts';
import { collectHistoryAssetReferences } from '../../assetLifecycle/assetReferenceCollectors.ts';
import {
  createHistoryMutationServerClient,
  DESKTOP_HISTORY_ID_PATTERN,
  type HistoryMutationOutcome,
  type HistoryMutationReference,
  type HistoryMutations,
  MOST_IDS_PER_DELETION,
  SERVER_HISTORY_ID_PATTERN,
} from './historyMutations.ts';

/** The server sets the account and the job itself, and only administrators may change the marks. */
const SERVER_OWNED = ['user_id', 'api_generation_id', 'admin_note', 'is_favorite', 'updated_at'];
/**
 * A list of what may be sent, so a column that is in neither list is dropped without an error.
 */
const INSERT_COLUMNS = HISTORY_COLUMNS.filter((column) => !SERVER_OWNED.includes(column));
/**
 * The map leads from field names to columns, and updates arrive here as columns, so only its
 * values are needed.
 */
const UPDATE_COLUMNS = [...UPDATE_FIELD_MAP.values()].filter((column) => !SERVER_OWNED.includes(column));

export interface RemoteHistoryWritesOptions {
  mutations?: HistoryMutations;
  accounts?: Pick<typeof authSessionProvider, 'captureAccountScope'>;
}

export function createRemoteHistoryWrites({
  mutations = createHistoryMutationServerClient(),
  accounts = authSessionProvider,
}: RemoteHistoryWritesOptions = {}) {
  // Every write calls this before its first request. It throws if another account is signed in
  // than the one the caller means, and the returned scope goes along with the request.
  function scopeOf(userId: string): AccountScope {
    const scope = accounts.captureAccountScope();
    if (scope.userId !== userId) throw codedError('history_mutation_account_scope_invalid');
    return scope;
  }

  return Object.freeze({
    async insertHistoryEntry(entry: HistoryEntryDraft, userId: string): Promise<HistoryMutationOutcome> {
      const scope = scopeOf(userId);
      // `pick` removes the server's own columns, which the converted row may contain.
      const history = pick(entryToHistoryRow(entry, new Date().toISOString()), INSERT_COLUMNS);
      return mutations.insert({ history, references: entryToHistoryMutationReferences(entry) }, scope);
    },

    /** Expects columns, see `updatesToHistoryRow`. Returns null if the server accepts none of them. */
    async updateHistoryById(
      historyId: string,
      userId: string,
      changes: Record<string, unknown>,
      references: HistoryMutationReference[] | null,
    ): Promise<HistoryMutationOutcome | null> {
      // The columns are filtered before `updateFor` sees them. A change of only `is_favorite`
      // leaves nothing, so the result is null and no request is sent.
      const updates = updateFor(historyId, pick(changes, UPDATE_COLUMNS));
      if (Object.keys(updates).length === 0) return null;
      return mutations.update({ historyId, updates, references }, scopeOf(userId));
    },

    /** The server hides entries that it created itself, because they can't be purged. */
    async deleteHistoryByIds(ids: readonly string[], userId: string, purge: boolean) {
      // Captured once for all batches, so that they all carry the account that started the
      // deletion.
      const scope = scopeOf(userId);
      // Even with `purge`, an id that does not have the desktop form is only hidden.
      const isPurged = (id: string) => purge && DESKTOP_HISTORY_ID_PATTERN.test(id);
      // `Object.groupBy` leaves out groups without members, hence the defaults.
      const { purged = [], hidden = [] } = Object.groupBy(ids, (id) => (isPurged(id) ? 'purged' : 'hidden'));
      const deleted = { historyIds: [] as string[], referenceChanges: 0 };
      for (const group of [purged, hidden]) {
        for (const historyIds of slicesOf(group, MOST_IDS_PER_DELETION)) {
          // Compares the arrays themselves, not their contents: the first group is purged, the
          // second one hidden. Each request holds ids of one group only, because `purge` applies
          // to the whole request.
          const outcome = await mutations.deleteHistory({ historyIds, purge: group === purged }, scope);
          // Collects the ids that the server reports, which need not be all those requested.
          deleted.historyIds.push(...outcome.historyIds);
          deleted.referenceChanges += outcome.referenceChanges;
        }
      }
      return deleted;
    },
  });
}

/**
 * Copies exactly these four fields, so nothing else that the collector returns is sent. A missing
 * node becomes null.
 */
export function entryToHistoryMutationReferences(entry: HistoryEntryDraft): HistoryMutationReference[] {
  return collectHistoryAssetReferences(entry).map(({ assetId, refType, refId, nodeId = null }) => ({
    assetId,
    refType,
    refId,
    nodeId,
  }));
}

/** For an entry that the server created, only the thumbnail and the node may be changed. */
function updateFor(historyId: string, updates: Record<string, unknown>): Record<string, unknown> {
  // Only an update with a thumbnail is rewritten; all others pass through unchanged.
  if (!SERVER_HISTORY_ID_PATTERN.test(historyId) || !('preview_asset_id' in updates)) return updates;
  const { preview_asset_id: thumbnailAssetId } = updates;
  // The options are replaced, not merged. An update with `preview_asset_id` "a" and a status
  // becomes `preview_asset_id` "a" and options with `thumbnailAssetId` "a"; the status is dropped.
  return { ...pick(updates, ['node_id', 'preview_asset_id']), options: { thumbnailAssetId } };
}

function pick(row: LooseRecord, columns: readonly string[]): Record<string, unknown> {
  // Starts from the row's own keys, so a column that is absent stays absent instead of becoming
  // undefined. `updateFor` and the check for empty updates rely on that.
  return Object.fromEntries(Object.entries(row).filter(([column]) => columns.includes(column)));
}

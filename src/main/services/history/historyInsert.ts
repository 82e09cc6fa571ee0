/**
 * Adds an entry for every finished generation: first on the server, then on this computer. If the server fails, the
 * entry is sent again later.
 */
import type { HistoryPersistence, HistoryRemoteOutcome } from '../../../shared/channels/history.ts';
import { codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import type { HistoryEntryDraft } from '../../../shared/history/historyEntry.ts';
import { genId, sanitizeHistoryMediaUrl } from '../../../shared/history/historyFields.ts';
import type { HistoryOutbox } from './historyOutbox.ts';
import type { HistoryParts } from './historyParts.ts';

export type StoredHistoryEntry = HistoryEntryDraft & { id: string; persistence: HistoryPersistence };

const NOT_COMMITTED = {
  success: false,
  skipped: false,
  source: null,
  code: null,
  replayed: false,
  referenceChanges: 0,
};
/** The server rejects entries that are older than its retention period, so this computer does not store them either. */
const RETENTION_EXPIRED = 'history_retention_expired';
const OTHER_ACCOUNT = 'history_account_changed';

export function createHistoryInsert(
  { local, writes, runWrite, currentUserId, isDurableRemoteRequired }: HistoryParts,
  outbox: Pick<HistoryOutbox, 'add'>,
) {
  /**
   * Throws only if this computer can't write either. The caller saves the database afterwards. No transaction may be
   * open.
   */
  return async function insertHistoryEntry(given: HistoryEntryDraft): Promise<StoredHistoryEntry> {
    const userId = currentUserId();
    const entry = {
      ...given,
      // Create the id here, so that both copies of the entry have the same one.
      id: given.id || genId(),
      createdAt: given.createdAt || new Date().toISOString(),
      userId: given.userId || userId,
      thumbnailUrl: sanitizeHistoryMediaUrl(given.thumbnailUrl),
      sourceImageUrl: sanitizeHistoryMediaUrl(given.sourceImageUrl),
    };
    const remote = await insertRemotely(entry, userId);
    const isRefused = remote.code === RETENTION_EXPIRED || isOfOtherAccount(entry);
    if (!remote.success && !isRefused) local.insertLocalHistoryEntry(entry);
    if (!remote.success && remote.code !== RETENTION_EXPIRED) outbox.add(entry);
    const persistence = persistenceOf(remote, { isRefused, durableRemoteRequired: isDurableRemoteRequired(userId) });
    return { ...entry, persistence };
  };

  /** Call this again after waiting for the server, because the account may have changed. */
  function isOfOtherAccount(entry: HistoryEntryDraft): boolean {
    const userId = currentUserId();
    return userId !== null && entry.userId !== userId;
  }

  async function insertRemotely(entry: HistoryEntryDraft, userId: string | null): Promise<HistoryRemoteOutcome> {
    if (!userId) return { ...NOT_COMMITTED, skipped: true, reason: 'no-user', error: 'no-user' };
    if (isOfOtherAccount(entry)) {
      return { ...NOT_COMMITTED, reason: OTHER_ACCOUNT, error: OTHER_ACCOUNT, code: OTHER_ACCOUNT };
    }
    try {
      const write = async () => {
        const outcome = await writes.insertHistoryEntry(entry, userId);
        local.insertLocalHistoryEntry(entry);
        return outcome;
      };
      const { replayed, referenceChanges } = await runWrite({ userId, write });
      const committed = {
        success: true,
        skipped: false,
        source: 'kestrow',
        reason: null,
        error: null,
        code: null,
      } as const;
      return { ...committed, replayed, referenceChanges };
    } catch (error) {
      const reason = messageOf(error) || 'supabase-insert-failed';
      console.warn('[insertHistoryEntry]', reason);
      return { ...NOT_COMMITTED, reason, error: reason, code: codeOf(error) };
    }
  }
}

function persistenceOf(
  remote: HistoryRemoteOutcome,
  { isRefused, durableRemoteRequired }: { isRefused: boolean; durableRemoteRequired: boolean },
): HistoryPersistence {
  const { success: isCommitted, reason, referenceChanges } = remote;
  return {
    success: !isRefused && (isCommitted || !durableRemoteRequired),
    source: isCommitted ? 'kestrow' : 'sqlite-fallback',
    reason,
    fallbackReason: reason,
    remote,
    cache: { success: !isRefused, source: isCommitted ? 'sqlite-cache' : 'sqlite-fallback' },
    durableRemoteRequired,
    assetReferences: isCommitted
      ? { ok: true, atomic: true, source: 'kestrow-history-mutation', count: referenceChanges }
      : {
          ok: false,
          skipped: true,
          reason: durableRemoteRequired ? 'history_remote_durability_required' : 'history_remote_unavailable',
        },
  };
}

/**
 * Entries and deletions that the server has not received yet. They are sent again until it has them. Unlike the local
 * copy of the history, they survive a sign-out, because they exist nowhere else.
 */
import { createRetries } from '../../../shared/async/retries.ts';
import { codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import type { HistoryEntryDraft } from '../../../shared/history/historyEntry.ts';
import { parsedJson, recordOf, textOf } from '../../../shared/records/looseValues.ts';
import { getDb, type LocalDatabase } from '../../db/index.ts';
import { countRows, insertMissingRows } from '../../db/rows.ts';
import type { HistoryParts } from './historyParts.ts';

const TABLE = 'history_outbox';
const RETRY_DELAYS_MS = [5_000, 30_000, 120_000, 600_000];
/** With these answers, the same request will never succeed. */
const REFUSED_STATUSES: readonly unknown[] = [400, 409, 410, 413, 422];
const REFUSED_CODES: readonly unknown[] = ['history_retention_expired', 'history_mutation_client_input_invalid'];

interface OutboxRow {
  id: string;
  entry: string;
  [column: string]: string;
}

export type HistoryOutbox = ReturnType<typeof createHistoryOutbox>;

export function createHistoryOutbox(
  { writes, runWrite, currentUserId }: Pick<HistoryParts, 'writes' | 'runWrite' | 'currentUserId'>,
  openDb: () => LocalDatabase = getDb,
) {
  const retries = createRetries(() => void sendAll(), RETRY_DELAYS_MS);
  /** The entries that have failed, latest last. They are tried after the others, so that they don't hold them back. */
  const failed = new Set<string>();
  let isSending = false;
  /** The entry that is being sent. The promise never rejects. */
  let current: { row: OutboxRow; sent: Promise<unknown> } | null = null;

  /** The caller must save the database. */
  function add(entry: HistoryEntryDraft & { id: string }): void {
    if (!entry.userId) return;
    const row = {
      id: entry.id,
      user_id: entry.userId,
      entry: JSON.stringify(entry),
      created_at: String(entry.createdAt),
    };
    insertMissingRows(openDb(), TABLE, [row]);
    // A pass that is running or scheduled is followed by another one if this entry is left.
    if (!isSending && !retries.hasFailed) retries.later();
  }

  /**
   * Call it when the user has deleted unsent entries offline. The server may have received one of them although its
   * answer was lost, and the entry would come back. The caller must save the database.
   */
  function deleteLater(ids: readonly string[], { userId, purge }: { userId: string; purge: boolean }): void {
    const created_at = new Date().toISOString();
    const rows = ids.map((id) => ({
      id,
      user_id: userId,
      entry: JSON.stringify({ id, isDeleted: true, purge }),
      created_at,
    }));
    insertMissingRows(openDb(), TABLE, rows);
    if (rows.length > 0 && !isSending && !retries.hasFailed) retries.later();
  }

  /** Sends the entries of the signed-in account. Stops at the first failure and tries again later. */
  async function sendAll(): Promise<void> {
    if (isSending) return;
    isSending = true;
    retries.cancel();
    const userId = currentUserId() ?? '';
    let sent = 0;
    try {
      for (const { id } of waitingRows(userId)) {
        // The user may have deleted it since the pass began.
        const [row] = openDb().query<OutboxRow>(`SELECT id, entry FROM ${TABLE} WHERE id = ?`, [id]);
        if (!row) continue;
        failed.delete(id);
        const sending = send(row, userId);
        current = { row, sent: sending.catch(() => {}) };
        await sending.catch((error) => {
          failed.add(id);
          throw error;
        });
        openDb().run(`DELETE FROM ${TABLE} WHERE id = ?`, [id]);
        sent += 1;
      }
    } catch (error) {
      console.warn('[history] unsent entries remain:', codeOf(error) ?? messageOf(error));
    } finally {
      isSending = false;
      current = null;
      // Entries may have been added meanwhile, and another account may have signed in.
      const isDone = !hasUnsentHistory(currentUserId(), openDb);
      if (isDone || sent > 0) retries.forget();
      if (!isDone) retries.later();
    }
    if (sent > 0) await openDb().save();
  }

  /** Returns the oldest entries first, and those that have failed last. */
  function waitingRows(userId: string): OutboxRow[] {
    const rows = openDb().query<OutboxRow>(`SELECT id, entry FROM ${TABLE} WHERE user_id = ? ORDER BY created_at, id`, [
      userId,
    ]);
    const order = [...failed];
    return rows.sort((one, other) => order.indexOf(one.id) - order.indexOf(other.id));
  }

  /** Throws if the entry or deletion must be sent again later. */
  async function send({ id, entry: json }: OutboxRow, userId: string): Promise<void> {
    const entry = recordOf(parsedJson(json));
    const write = async () => {
      if (entry.isDeleted === true) await writes.deleteHistoryByIds([id], userId, entry.purge === true);
      else await writes.insertHistoryEntry(entry as unknown as HistoryEntryDraft, userId);
    };
    try {
      await runWrite({ userId, write });
    } catch (error) {
      const { status } = recordOf(error);
      if (!REFUSED_STATUSES.includes(status) && !REFUSED_CODES.includes(codeOf(error))) throw error;
      console.warn('[history] the server refuses an entry:', id, codeOf(error) ?? messageOf(error));
    }
  }

  return Object.freeze({
    add,
    deleteLater,
    sendAll,
    /**
     * Call it when the user deletes entries. A key is the id of an entry or of its node. An entry that is being sent
     * reaches the server first; otherwise it would come back after the deletion. Returns the ids of the entries that the
     * server never received.
     */
    async remove(keys: readonly string[]): Promise<readonly string[]> {
      const isDeleted = ({ id, entry }: OutboxRow) =>
        keys.includes(id) || keys.includes(textOf(recordOf(parsedJson(entry)).nodeId));
      const removed = openDb().query<OutboxRow>(`SELECT id, entry FROM ${TABLE}`).filter(isDeleted);
      for (const { id } of removed) openDb().run(`DELETE FROM ${TABLE} WHERE id = ?`, [id]);
      const sending = current;
      if (sending && isDeleted(sending.row)) await sending.sent;
      return removed.flatMap(({ id }) => (id === sending?.row.id ? [] : id));
    },
  });
}

/** Returns whether there is anything to send, so that the history needn't be loaded for it at every start. */
export function hasUnsentHistory(userId: string | null, openDb: () => LocalDatabase = getDb): boolean {
  return userId !== null && countRows(openDb(), TABLE, 'user_id = ?', [userId]) > 0;
}

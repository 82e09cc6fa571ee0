/**
 * The local copy of the history. It is updated after every answer of the server, and used alone if the server can't be
 * reached. It contains the rows of one account at a time, and they are deleted when the account signs out.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { HistoryStats } from '../../../../shared/channels/history.ts';
import { messageOf } from '../../../../shared/errors/codedError.ts';
import { withImpliedMetadata } from '../../../../shared/history/canonicalHistoryMetadata.ts';
import type { HistoryEntry, HistoryEntryDraft } from '../../../../shared/history/historyEntry.ts';
import {
  entryToHistoryRow,
  HISTORY_COLUMNS,
  JSON_COLUMNS,
  rowToEntry,
  USER_HIDDEN_HISTORY_COLUMNS,
  updatesToHistoryRow,
} from '../../../../shared/history/historyFields.ts';
import { textOf } from '../../../../shared/records/looseValues.ts';
import { slicesOf } from '../../../../shared/records/slices.ts';
import { getDb, type LocalDatabase, type SqlRow, type SqlValue } from '../../../db/index.ts';
import { countRows, insertMissingRows, upsertRows } from '../../../db/rows.ts';
import { authSessionProvider } from '../../../supabase/auth/authSessionProvider.ts';
import { buildHistoryStats, localMonthsOf } from '../historyStats.ts';

export interface LocalHistoryOptions {
  openDb?: () => LocalDatabase;
  now?: () => string;
  accounts?: Pick<typeof authSessionProvider, 'captureAccountScope' | 'isAccountScopeCurrent'>;
}

const KEYS_PER_STATEMENT = 400;
/** Complete entries are large, so reading more of them at once would block the event loop. */
const ENTRIES_PER_TURN = 25;
const OF_KEYS = 'id IN (SELECT value FROM json_each(?1)) OR node_id IN (SELECT value FROM json_each(?1))';
const NEWEST_FIRST = 'ORDER BY created_at DESC, id DESC';
const ENTRY = `SELECT ${HISTORY_COLUMNS} FROM history`;

export function createLocalHistory({
  openDb = getDb,
  now = () => new Date().toISOString(),
  accounts = authSessionProvider,
}: LocalHistoryOptions = {}) {
  const entryOf = (where: string, value: string): HistoryEntry | null => {
    const [row] = value ? openDb().query(`${ENTRY} WHERE ${where} ${NEWEST_FIRST} LIMIT 1`, [value]) : [];
    return row ? rowToEntry(row) : null;
  };
  const getLocalHistoryEntryById = (historyId: unknown) => entryOf('id = ?', textOf(historyId));
  const getLocalLatestHistoryEntryByNodeId = (nodeId: unknown) => entryOf('node_id = ?', textOf(nodeId));

  /**
   * Returns false for entries that are only known from a list. Their settings are missing, so they must not be restored
   * or sent to the server.
   */
  function isComplete(historyId: string): boolean {
    return countRows(openDb(), 'history', 'id = ? AND options IS NOT NULL', [historyId]) > 0;
  }

  /** Does nothing if the entry already exists. The caller must save the database. */
  function insertLocalHistoryEntry(entry: HistoryEntryDraft): void {
    insertMissingRows(openDb(), 'history', [completeRowOf(entry)]);
  }

  /** Accepts only complete entries, because missing fields are cleared in the copy. Returns how many were written. */
  async function saveEntriesToCache(entries: readonly HistoryEntryDraft[], context = 'history'): Promise<number> {
    if (entries.length === 0) return 0;
    const account = accounts.captureAccountScope();
    const db = openDb();
    try {
      for (const [index, slice] of slicesOf(entries, ENTRIES_PER_TURN).entries()) {
        if (index > 0) await nextTurn();
        if (!accounts.isAccountScopeCurrent(account)) return 0;
        db.transaction(() => {
          for (const entry of slice) upsertRows(db, 'history', [cacheRowOf(entry)]);
        });
      }
      await db.save();
      return entries.length;
    } catch (error) {
      console.warn(`[${context}] SQLite cache write failed:`, messageOf(error));
      return 0;
    }
  }

  /** Saves entries of a list, which contain only these columns. The other columns are not changed. */
  async function saveListedEntries(entries: readonly HistoryEntry[], columns: readonly string[]): Promise<void> {
    const { userId } = accounts.captureAccountScope();
    try {
      const db = openDb();
      const ids = JSON.stringify(entries.map(({ id }) => id));
      const stored = db.query<{ id: string; updated_at: string | null; is_partial: number }>(
        `SELECT id, updated_at, coalesce(source_asset_id, engine_id, engine_name) IS NULL AS is_partial
         FROM history WHERE id IN (SELECT value FROM json_each(?))`,
        [ids],
      );
      const known = new Map(stored.map((row) => [row.id, row]));
      // Skip unchanged entries: lists are read often, and every save writes the whole database file.
      const changed = entries.filter(({ id, updatedAt, sourceAssetId, engineId, engineName }) => {
        const copy = known.get(id);
        // The home screen saves entries without these columns. The history page loads them later.
        const hasMore = copy?.is_partial === 1 && Boolean(sourceAssetId || engineId || engineName);
        return !copy || hasMore || copy.updated_at !== (updatedAt ?? null);
      });
      if (!changed.length) return;
      const kept = columns.filter((column) => !USER_HIDDEN_HISTORY_COLUMNS.includes(column));
      const rows = changed.map((entry) => {
        const row = toSqlRow(entryToHistoryRow(entry, now()));
        return { ...Object.fromEntries(kept.map((column) => [column, row[column] ?? null])), user_id: userId };
      });
      db.transaction(() => upsertRows(db, 'history', rows));
      await db.save();
    } catch (error) {
      console.warn('[history:query] SQLite cache write failed:', messageOf(error));
    }
  }

  function cacheRowOf(entry: HistoryEntryDraft): SqlRow {
    const { source_image_url, ...row } = completeRowOf(entry);
    return 'sourceImageUrl' in entry ? { ...row, source_image_url: source_image_url ?? null } : row;
  }

  /** Always writes the options, because `isComplete` depends on them. */
  function completeRowOf(entry: HistoryEntryDraft): SqlRow {
    const row = toSqlRow(entryToHistoryRow(entry, now()));
    return { ...row, options: row.options ?? '{}' };
  }

  /** Returns how many entries were changed: 0 or 1. */
  async function applyLocalHistoryUpdateById(historyId: unknown, updates: object): Promise<number> {
    const db = openDb();
    const id = textOf(historyId);
    const [stored] = db.query<{ type: string }>('SELECT type FROM history WHERE id = ?', [id]);
    const changes = toSqlRow(updatesToHistoryRow(withImpliedMetadata({ ...updates }, stored?.type)));
    const columns = Object.keys(changes);
    if (!stored || columns.length === 0) return 0;
    const assignments = [...columns, 'updated_at'].map((column) => `${column} = ?`);
    db.run(`UPDATE history SET ${assignments} WHERE id = ?`, [...Object.values(changes), now(), id]);
    await db.save();
    return 1;
  }

  /**
   * Deletes every entry whose id or board node is among the keys. Without `purge`, they are only hidden. Returns how
   * many.
   */
  async function applyLocalHistoryDeleteByKeys(keys: readonly string[], purge: boolean): Promise<number> {
    const db = openDb();
    const time = now();
    let matched = 0;
    for (const slice of slicesOf(keys, KEYS_PER_STATEMENT)) {
      const list = JSON.stringify(slice);
      matched += countRows(db, 'history', OF_KEYS, [list]);
      if (purge) db.run(`DELETE FROM history WHERE ${OF_KEYS}`, [list]);
      else db.run(`UPDATE history SET has_local_history = 0, updated_at = ?2 WHERE ${OF_KEYS}`, [list, time]);
    }
    if (matched > 0) await db.save();
    return matched;
  }

  /** Returns how many entries were renamed. */
  async function renameEngine(from: string, to: string): Promise<number> {
    const db = openDb();
    const renamed = countRows(db, 'history', 'engine_name = ?', [from]);
    if (renamed === 0) return 0;
    db.run('UPDATE history SET engine_name = ?, updated_at = ? WHERE engine_name = ?', [to, now(), from]);
    await db.save();
    return renamed;
  }

  /** Includes entries that were removed from the lists. */
  function getLocalHistoryStats(source = 'sqlite-fallback', reason: string | null = null): HistoryStats {
    const groups = openDb().query<{ count: number }>(
      `SELECT status, engine_name, substr(created_at, 1, 7) AS created_at, count(*) AS count FROM history GROUP BY 1, 2, 3`,
    );
    const stats = buildHistoryStats(groups, source, reason);
    return { ...stats, localRowCount: stats.totalRenders };
  }

  function getLocalHistoryMonths(): string[] {
    // The times are in UTC. A month in UTC lies in at most two local months, those of its first and its last entry.
    const months = openDb().query<{ earliest: string; latest: string }>(
      'SELECT min(created_at) AS earliest, max(created_at) AS latest FROM history GROUP BY substr(created_at, 1, 7)',
    );
    return localMonthsOf(months.flatMap(({ earliest, latest }) => [earliest, latest]));
  }

  return Object.freeze({
    insertLocalHistoryEntry,
    saveEntriesToCache,
    saveListedEntries,
    isComplete,
    getLocalHistoryEntryById,
    getLocalLatestHistoryEntryByNodeId,
    getLocalHistoryEntryByKey: (key: unknown) =>
      getLocalHistoryEntryById(key) ?? getLocalLatestHistoryEntryByNodeId(key),
    applyLocalHistoryUpdateById,
    applyLocalHistoryDeleteByKeys,
    renameEngine,
    getLocalHistoryStats,
    getLocalHistoryMonths,
  });
}

export function toSqlRow(row: Record<string, unknown>): SqlRow {
  return Object.fromEntries(Object.entries(row).map(([column, value]) => [column, sqlValueOf(column, value)]));
}

function sqlValueOf(column: string, value: unknown): SqlValue {
  if (value === null) return null;
  if (JSON_COLUMNS.has(column)) return JSON.stringify(value);
  return typeof value === 'boolean' ? Number(value) : (value as SqlValue);
}

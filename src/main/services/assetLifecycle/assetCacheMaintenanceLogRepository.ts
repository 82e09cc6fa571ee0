/**
 * Logs the local maintenance for support. The program itself reads only the time of the last cleanup. Every save writes
 * the whole database, so the logs are kept small, and they are saved together with the next other change.
 */
import { randomInt } from 'node:crypto';
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { LocalCacheCleanupRow, LocalCacheCleanupSnapshot } from '../../../shared/channels/orphan.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { textOf } from '../../../shared/records/looseValues.ts';
import { slicesOf } from '../../../shared/records/slices.ts';
import { getDb, type LocalDatabase, type SqlRow } from '../../db/index.ts';
import { countRows, insertRows } from '../../db/rows.ts';

export const RETAINED_CLEANUP_RUNS = 30;
/**
 * Must not be larger than RETAINED_CLEANUP_RUNS, or items would stay whose run has been deleted.
 */
export const RETAINED_CLEANUP_RUNS_WITH_ITEMS = 5;
export const RETAINED_REPAIR_LOG_ROWS = 2_000;
export const RETAINED_REPAIR_LOG_DAYS = 30;
/**
 * Compared with the sum of the rows deleted from all three tables.
 */
export const VACUUM_MIN_DELETED_ROWS = 1_000;
const SAVE_DELAY_MS = 30_000;
/**
 * Rows per transaction: 450 rows are written as 200, 200 and 50, with a pause after each batch.
 */
const ITEMS_PER_TURN = 200;
const DAY_MS = 24 * 60 * 60 * 1000;

/**
 * SQL cannot bind table names as parameters, so the statements below insert these constants into
 * their text.
 */
const TABLES = {
  runs: 'local_cache_cleanup_runs',
  items: 'local_cache_cleanup_run_items',
  repairLogs: 'asset_cache_repair_logs',
} as const;

export interface LocalCacheCleanupRun {
  id?: string;
  mode?: string;
  triggerSource?: string;
  startedAt?: string;
  finishedAt?: string;
  snapshot: LocalCacheCleanupSnapshot;
  /** All rows, not only those in the snapshot. */
  rows: readonly LocalCacheCleanupRow[];
}

export interface AssetCacheRepairLogRecord {
  id?: string;
  createdAt?: string;
  source?: string | null;
  assetId?: string | null;
  historyId?: string | null;
  refTypes?: readonly string[];
  status?: string | null;
  repaired?: boolean;
  localExists?: boolean;
  remoteExists?: boolean;
  assetObjectId?: string | null;
  r2Key?: string | null;
  reason?: string | null;
  error?: string | null;
}

export type AssetCacheMaintenanceLogRepository = ReturnType<typeof createAssetCacheMaintenanceLogRepository>;

export function createAssetCacheMaintenanceLogRepository({
  database = getDb,
  now = Date.now,
}: {
  /**
   * A function, so that the shared instance below can be created on import without opening the
   * database. It is called again for each use.
   */
  database?: () => LocalDatabase;
  now?: () => number;
} = {}) {
  // The timer of the next save, or null if none is waiting. All methods of one repository share
  // it.
  let saving: NodeJS.Timeout | null = null;

  function saveSoon(): void {
    // A change during the delay joins the waiting save and does not postpone it, so a steady flow
    // of logs is still written.
    if (saving) return;
    // unref lets the process end while the timer is waiting. Entries that no other save has
    // written by then are lost, which is acceptable for logs.
    saving = setTimeout(() => {
      // Cleared before the save starts, so a change that arrives while it is running gets a timer
      // of its own.
      saving = null;
      database()
        .save()
        .catch((error: unknown) => console.warn('[asset-maintenance] log save failed:', messageOf(error)));
    }, SAVE_DELAY_MS).unref();
  }

  function countLogs(): Record<keyof typeof TABLES, number> {
    const countOf = (table: string) => countRows(database(), table);
    return { runs: countOf(TABLES.runs), items: countOf(TABLES.items), repairLogs: countOf(TABLES.repairLogs) };
  }

  // Removes what a failed recording has already written. It catches its own errors, so the caller
  // can still return the first one.
  function discardRun(runId: string): void {
    try {
      database().run(`DELETE FROM ${TABLES.items} WHERE run_id = ?`, [runId]);
      database().run(`DELETE FROM ${TABLES.runs} WHERE id = ?`, [runId]);
    } catch (error) {
      console.warn('[asset-maintenance] half a log stays until it is pruned:', messageOf(error));
    }
  }

  return Object.freeze({
    /**
     * Never throws, because the cleanup is valid without its log. There can be thousands of rows, so they are written
     * in batches.
     */
    async recordLocalCacheCleanupRun(
      run: LocalCacheCleanupRun,
    ): Promise<{ ok: true; runId: string } | { ok: false; error: string }> {
      const runId = run.id ?? newId('lccr', now());
      // The run and all its items get this one time, which also decides the order in which runs
      // are pruned.
      const finishedAt = run.finishedAt ?? run.snapshot.generatedAt ?? new Date(now()).toISOString();
      try {
        // The run is written first and outside the transactions of its items. If the third batch
        // fails, the run and two batches are already stored, hence discardRun below.
        insertRows(database(), TABLES.runs, [runRowOf(run, { runId, finishedAt })]);
        for (const rows of slicesOf(run.rows, ITEMS_PER_TURN)) {
          const items = rows.map((row) => ({ id: newId('lcci', now()), ...itemRowOf(row, { runId, finishedAt }) }));
          database().transaction(() => insertRows(database(), TABLES.items, items));
          // Waits between the transactions and never inside one, because other code that runs in
          // this pause could otherwise write into an open transaction.
          await nextTurn();
        }
        saveSoon();
        return { ok: true, runId };
      } catch (error) {
        discardRun(runId);
        return { ok: false, error: messageOf(error) || 'local_cache_cleanup_log_failed' };
      }
    },

    getLatestLocalCacheCleanupRun() {
      // The default makes row null when no run has been logged yet, which callers must expect.
      const [row = null] = database().query<{
        id: string;
        mode: string;
        triggerSource: string;
        status: string;
        finishedAt: string;
      }>(
        `SELECT id, mode, trigger_source AS triggerSource, status, finished_at AS finishedAt
          FROM ${TABLES.runs} ORDER BY finished_at DESC, id DESC LIMIT 1`,
      );
      return { ok: true as const, row };
    },

    // Unlike the recording of a run, this passes a database error on, so the caller has to catch
    // it.
    recordAssetCacheRepairLog(log: AssetCacheRepairLogRecord): { ok: true; id: string } {
      // An empty id counts as missing, so it cannot become the key of a row.
      const id = textOf(log.id) || newId('acrl', now());
      const row = {
        id,
        created_at: log.createdAt ?? new Date(now()).toISOString(),
        source: textOf(log.source) || 'asset_cache',
        asset_id: textOrNull(log.assetId),
        history_id: textOrNull(log.historyId),
        ref_types_json: JSON.stringify(log.refTypes ?? []),
        status: textOf(log.status) || 'unknown',
        repaired: Number(Boolean(log.repaired)),
        local_exists: Number(Boolean(log.localExists)),
        remote_exists: Number(Boolean(log.remoteExists)),
        asset_object_id: textOrNull(log.assetObjectId),
        r2_key: textOrNull(log.r2Key),
        reason: textOrNull(log.reason),
        error: textOrNull(log.error),
      };
      insertRows(database(), TABLES.repairLogs, [row]);
      saveSoon();
      return { ok: true, id };
    },

    /** Called once at each start. */
    pruneAssetCacheMaintenanceLogs({ nowMs = now() }: { nowMs?: number } = {}) {
      let before: ReturnType<typeof countLogs>;
      try {
        before = countLogs();
        // One transaction, so an error in one of the deletions undoes the others too.
        database().transaction(() => prune(database(), nowMs));
      } catch (error) {
        return { ok: false as const, error: messageOf(error) || 'asset_cache_maintenance_log_prune_failed' };
      }
      const after = countLogs();
      const deleted = {
        runs: before.runs - after.runs,
        items: before.items - after.items,
        repairLogs: before.repairLogs - after.repairLogs,
      };
      const total = deleted.runs + deleted.items + deleted.repairLogs;
      // Without a deletion there is nothing to write, so a start with small logs costs no save.
      if (total === 0) return { ok: true as const, deleted, vacuumed: false, saved: false };
      // Must stay after the transaction, because SQLite refuses VACUUM inside one.
      const vacuumed = total >= VACUUM_MIN_DELETED_ROWS && compact(database());
      saveSoon();
      return { ok: true as const, deleted, vacuumed, saved: true };
    },
  });
}

export const assetCacheMaintenanceLogRepository = createAssetCacheMaintenanceLogRepository();

function runRowOf(run: LocalCacheCleanupRun, { runId, finishedAt }: { runId: string; finishedAt: string }): SqlRow {
  const { snapshot } = run;
  // A snapshot that is not ok is stored as failed even if it was also skipped. A run without a
  // start time gets its finish time, and one without a reason of its own gets that of the remote
  // guard.
  return {
    id: runId,
    mode: run.mode || 'clean',
    trigger_source: run.triggerSource || 'manual',
    status: snapshot.ok ? (snapshot.skipped ? 'skipped' : 'completed') : 'failed',
    started_at: run.startedAt ?? finishedAt,
    finished_at: finishedAt,
    candidate_count: snapshot.candidateCount,
    deletable_count: snapshot.deletableCount,
    protected_count: snapshot.protectedCount,
    deleted_count: snapshot.deleted,
    failed_count: snapshot.failedCount,
    total_size: snapshot.totalSize,
    deleted_size: 0,
    skipped: Number(snapshot.skipped),
    reason: snapshot.reason ?? snapshot.remoteGuard.reason,
    remote_guard_json: JSON.stringify(snapshot.remoteGuard),
    summary_json: snapshot.localProtectionCounts && JSON.stringify(snapshot.localProtectionCounts),
  };
}

/**
 * Returns the row without an id, which the caller adds for each item.
 */
function itemRowOf(row: LocalCacheCleanupRow, { runId, finishedAt }: { runId: string; finishedAt: string }): SqlRow {
  return {
    run_id: runId,
    asset_id: textOrNull(row.assetId),
    file_name: textOrNull(row.fileName),
    status: row.status,
    action: row.action,
    reason: row.reason,
    size: row.size,
    mtime_ms: row.mtimeMs,
    active_reference_count: row.activeReferenceCount,
    asset_object_id: row.assetObjectId,
    r2_key: row.r2Key,
    error: null,
    created_at: finishedAt,
  };
}

function prune(database: LocalDatabase, nowMs: number): void {
  // The id decides between runs with the same time, so repeated calls keep the same ones. The
  // latest run is selected in the same order.
  const newestRuns = `SELECT id FROM ${TABLES.runs} ORDER BY finished_at DESC, id DESC LIMIT ?`;
  const newestRepairLogs = `SELECT id FROM ${TABLES.repairLogs} ORDER BY created_at DESC, id DESC LIMIT ?`;
  // The times are compared as text. That works because toISOString gives UTC in a fixed format, in
  // which alphabetical order is the order of time.
  const cutoff = new Date(nowMs - RETAINED_REPAIR_LOG_DAYS * DAY_MS).toISOString();
  // With 40 runs of one item each, this deletes 35 items and the next statement deletes 10 runs.
  // The 20 runs in between stay as totals without items.
  database.run(`DELETE FROM ${TABLES.items} WHERE run_id NOT IN (${newestRuns})`, [RETAINED_CLEANUP_RUNS_WITH_ITEMS]);
  database.run(`DELETE FROM ${TABLES.runs} WHERE id NOT IN (${newestRuns})`, [RETAINED_CLEANUP_RUNS]);
  database.run(`DELETE FROM ${TABLES.repairLogs} WHERE created_at < ?`, [cutoff]);
  // The age limit alone would not stop many repairs in a few days from filling the table, so the
  // number of rows is limited as well.
  database.run(`DELETE FROM ${TABLES.repairLogs} WHERE id NOT IN (${newestRepairLogs})`, [RETAINED_REPAIR_LOG_ROWS]);
}

function compact(database: LocalDatabase): boolean {
  try {
    database.exec('VACUUM');
    return true;
  } catch {
    return false; // The rows are deleted even if this fails; only their disk space is not freed.
  }
}

/**
 * Joins prefix, time in milliseconds and eight random characters, so that entries made in the same
 * millisecond differ.
 */
function newId(prefix: string, time: number): string {
  // 36 ** 8 is the number of texts with eight digits in base 36, and it is below the 2 ** 48 that
  // randomInt allows. A small number is padded: 35 gives "z" and then "0000000z".
  const random = randomInt(36 ** 8)
    .toString(36)
    .padStart(8, '0');
  return `${prefix}_${time}_${random}`;
}

/**
 * Stores a missing or empty text as NULL, so queries need to check for only one kind of absence.
 */
function textOrNull(value: unknown): string | null {
  return textOf(value) || null;
}

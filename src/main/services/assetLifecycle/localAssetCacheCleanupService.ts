/**
 * Finds files in the asset folder to which no local record refers. Only the server's records could tell whether such a
 * file may be deleted, and the desktop program can't read them, so all files are kept and the run is logged. Don't add
 * a deletion here: signing out removes the local rows that protect files, so images that are still in use would be
 * lost.
 */

import type {
  LocalCacheCleanupRow,
  LocalCacheCleanupSnapshot,
  LocalProtectionCounts,
} from '../../../shared/channels/orphan.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { textOf } from '../../../shared/records/looseValues.ts';
import { getDb, type LocalDatabase } from '../../db/index.ts';
import { authSessionProvider, userIdOf } from '../../supabase/auth/authSessionProvider.ts';
import { PATHS } from '../../utils/appPaths.ts';
import { localFileStorageService } from '../storage/localFileStorageService.ts';
import {
  type AssetCacheMaintenanceLogRepository,
  assetCacheMaintenanceLogRepository,
} from './assetCacheMaintenanceLogRepository.ts';
import { addLocalDbAssetIdsToUsedSet } from './assetGcProtectionService.ts';

/** A younger file may belong to a record that is not written yet. */
export const ORPHAN_MTIME_BUFFER_MS = 24 * 60 * 60 * 1000;
/**
 * Limits the rows in the snapshot kept in memory. The maintenance log is handed the full list.
 */
export const MAX_REPORT_ROWS = 50;

/**
 * What the file system alone can tell about a file. The remote guard later adds the action, status
 * and reason that make it a full row.
 */
type Candidate = Pick<LocalCacheCleanupRow, 'assetId' | 'fileName' | 'size' | 'mtimeMs'>;
type RemoteGuard = LocalCacheCleanupSnapshot['remoteGuard'];
type FileStatus = { size: number; mtimeMs: number };

interface Scan {
  snapshot: LocalCacheCleanupSnapshot;
  /** All rows, not only those in the snapshot. */
  rows: LocalCacheCleanupRow[];
}

/**
 * If both are given, triggerSource wins over trigger. If neither has text, the run is logged as
 * manual.
 */
interface RunOptions {
  triggerSource?: string;
  trigger?: string;
}

/**
 * Folder, database and user are functions, so they are looked up on each scan and follow a change
 * of account or path. Replacing them, the clock or the files allows a run without the real
 * environment.
 */
export interface LocalAssetCacheCleanupOptions {
  assetDir?: () => string;
  files?: Pick<typeof localFileStorageService, 'exists' | 'readDir' | 'stat' | 'join'>;
  database?: () => LocalDatabase;
  logs?: Pick<AssetCacheMaintenanceLogRepository, 'recordLocalCacheCleanupRun'>;
  currentUserId?: () => string | null;
  now?: () => number;
}

export function createLocalAssetCacheCleanupService({
  assetDir = PATHS.ASSET_DIR,
  files = localFileStorageService,
  database = getDb,
  logs = assetCacheMaintenanceLogRepository,
  currentUserId = () => userIdOf(authSessionProvider.getCurrentSession()),
  now = Date.now,
}: LocalAssetCacheCleanupOptions = {}) {
  // Held in memory and replaced after each run, whether it succeeded or failed. Until the first
  // run ends, readers get a snapshot with the reason not_scanned.
  let last = emptySnapshot('not_scanned');
  const isoNow = () => new Date(now()).toISOString();

  async function scan({ strict }: { strict: boolean }): Promise<Scan> {
    const folder = assetDir();
    // A missing folder is treated like an empty one: the scan succeeds with zero candidates.
    const names = (await files.exists(folder)) ? await files.readDir(folder) : [];
    let candidates: Candidate[] = [];
    let localProtectionCounts: LocalProtectionCounts | null = null;
    // Without files there is nothing to protect, so the database is not opened and the protection
    // counts stay null.
    if (names.length > 0) {
      const used = await collectLocalProtectedAssetIds({ strict, database: database() });
      // Reached in non-strict scans, since strict ones throw instead. Going on with an empty set
      // would make every old file look unreferenced.
      if (!used.ok) return { snapshot: failedSnapshot(used.error), rows: [] };
      localProtectionCounts = used.counts;
      candidates = await collectOrphanAssetCandidatesFromFiles({
        files: names,
        usedIds: used.usedIds,
        statFile: (name) => files.stat(files.join(folder, name)),
        now: now(),
        strict,
      });
    }
    const { rows, remoteGuard } = applyRemoteGuard(candidates, currentUserId());
    const totalSize = rows.reduce((sum, { size }) => sum + size, 0);
    // The guard keeps every candidate, so the three counts are equal. The deletable and deleted
    // numbers stay at the zeros of the empty snapshot.
    const found = { count: rows.length, candidateCount: rows.length, protectedCount: rows.length, totalSize };
    // Takes the reason out, so that a completed scan does not carry one. The rows stay empty here
    // and are filled in by run.
    const { reason: _none, ...empty } = emptySnapshot('');
    return {
      snapshot: { ...empty, ...found, generatedAt: isoNow(), assetDir: folder, localProtectionCounts, remoteGuard },
      rows,
    };
  }

  /** An error that ends the run is returned but not logged, so that the next scheduled run need not wait for a day. */
  async function run(
    build: () => Promise<Scan>,
    { mode, triggerSource, trigger }: RunOptions & { mode: string },
  ): Promise<LocalCacheCleanupSnapshot> {
    const startedAt = isoNow();
    try {
      const { snapshot, rows } = await build();
      // Must finish before the snapshot is stored, because it supplies the run id. If it throws,
      // the scan's findings are replaced by a failed snapshot; if it returns without ok, they are
      // kept and just lack a run id.
      const recorded = await logs.recordLocalCacheCleanupRun({
        mode,
        triggerSource: textOf(triggerSource) || textOf(trigger) || 'manual',
        startedAt,
        finishedAt: snapshot.generatedAt ?? isoNow(),
        snapshot,
        rows,
      });
      // With 120 rows, the log receives 120 while the snapshot holds the first 50, a count of 120
      // and rowsTruncated: true.
      last = {
        ...snapshot,
        rows: rows.slice(0, MAX_REPORT_ROWS),
        rowsTruncated: rows.length > MAX_REPORT_ROWS,
        ...(recorded.ok && { runId: recorded.runId }),
      };
    } catch (error) {
      // The error becomes a result with ok: false and the promise still resolves, so callers must
      // check ok and can't rely on a catch.
      last = failedSnapshot(messageOf(error));
    }
    return last;
  }

  return Object.freeze({
    getLocalCacheCleanupSnapshot: (): LocalCacheCleanupSnapshot => last,

    // Not strict by default: files whose status can't be read are left out, and a failed database
    // lookup gives a failed snapshot that is still logged.
    scanLocalAssetCacheCleanup({ strict = false, ...trigger }: RunOptions & { strict?: boolean } = {}) {
      return run(() => scan({ strict }), { ...trigger, mode: 'scan' });
    },

    cleanLocalAssetCache({ mode, ...trigger }: RunOptions & { mode?: string } = {}) {
      return run(
        async () => {
          // Strict, so a failed lookup or a single unreadable file ends the run with an error
          // instead of giving a partial list.
          const { snapshot, rows } = await scan({ strict: true });
          const { ok, reason } = snapshot.remoteGuard;
          // The guard is ok just when there are no candidates. Three candidates without a session
          // thus give skipped: true with the reason no_user_session, while an empty list gives
          // skipped: false with no_candidates.
          return { snapshot: { ...snapshot, skipped: ok !== true, reason }, rows };
        },
        { ...trigger, mode: textOf(mode) || 'clean' },
      );
    },
  });
}

export const localAssetCacheCleanupService = createLocalAssetCacheCleanupService();

export async function collectLocalProtectedAssetIds({
  strict = false,
  database = getDb(),
}: {
  strict?: boolean;
  database?: LocalDatabase;
}) {
  const usedIds = new Set<string>();
  try {
    // The helper fills the set in place and returns the counts. The result holds the same set, so
    // it is complete once the await ends.
    return { ok: true as const, usedIds, counts: await addLocalDbAssetIdsToUsedSet(usedIds, database) };
  } catch (error) {
    if (strict) throw new Error(`local_asset_reference_lookup_failed: ${messageOf(error)}`, { cause: error });
    console.warn('[orphan] local asset protection lookup failed:', messageOf(error));
    // Returns a new set, because the first one may be partly filled and would pass for a complete
    // list.
    return { ok: false as const, usedIds: new Set<string>(), counts: null, error: messageOf(error) };
  }
}

export async function collectOrphanAssetCandidatesFromFiles(scan: {
  files: readonly string[];
  usedIds: ReadonlySet<string>;
  statFile: (name: string) => Promise<FileStatus>;
  now: number;
  mtimeBufferMs?: number;
  strict?: boolean;
}): Promise<Candidate[]> {
  const { usedIds, statFile, now, mtimeBufferMs = ORPHAN_MTIME_BUFFER_MS, strict = false } = scan;
  const candidates: Candidate[] = [];
  for (const fileName of scan.files) {
    // Cuts at the last dot, so a.b.png has the id a.b and a name without a dot is its own id. The
    // ids from the database must have this same form, or a file in use would be listed.
    const assetId = fileName.includes('.') ? fileName.slice(0, fileName.lastIndexOf('.')) : fileName;
    // Tested before the status is read, which saves a disk access for each file in use.
    if (usedIds.has(assetId)) continue;
    // A file can disappear between the listing and this call. A normal scan then passes over it,
    // while a strict one stops.
    const status = await statFile(fileName).catch((error: unknown) => {
      if (strict) throw new Error(`asset_stat_failed: ${messageOf(error)}`, { cause: error });
      return null;
    });
    // With the default buffer, a file changed 23 hours ago is left out and one changed exactly 24
    // hours ago is listed. A change time in the future also counts as too young.
    if (!status || status.mtimeMs > now - mtimeBufferMs) continue;
    candidates.push({ assetId, fileName, size: status.size, mtimeMs: status.mtimeMs });
  }
  return candidates;
}

/** The only step that could allow deleting a file. It never does. */
export function applyRemoteGuard(
  candidates: readonly Candidate[],
  userId: string | null,
): { rows: LocalCacheCleanupRow[]; remoteGuard: RemoteGuard } {
  if (candidates.length === 0) return { rows: [], remoteGuard: { ok: true, reason: 'no_candidates' } };
  // The user id affects the reason alone: with or without a session, the rows are kept.
  const reason = userId ? 'supabase_admin_unavailable' : 'no_user_session';
  const kept = { action: 'keep_local_cache', status: 'remote_guard_unavailable', reason } as const;
  // Null means that these values are not known. A zero for the references would wrongly say that
  // nothing uses the asset.
  const unknown = { assetObjectId: null, r2Key: null, activeReferenceCount: null };
  return {
    rows: candidates.map((candidate) => ({ ...candidate, ...kept, ...unknown })),
    remoteGuard: { ok: false, reason },
  };
}

/**
 * Base for both finished and failed snapshots. The guard's ok is null here, which means that it
 * has not run, as opposed to true or false.
 */
function emptySnapshot(reason: string): LocalCacheCleanupSnapshot {
  return {
    ok: true,
    generatedAt: null,
    localProtectionCounts: null,
    remoteGuard: { ok: null, reason },
    count: 0,
    candidateCount: 0,
    totalSize: 0,
    deletableCount: 0,
    deletableSize: 0,
    protectedCount: 0,
    deleted: 0,
    failedCount: 0,
    skipped: false,
    reason,
    rows: [],
    rowLimit: MAX_REPORT_ROWS,
  };
}

/**
 * The error text becomes the reason, also inside the guard, with a fixed reason if the text is
 * empty. The overrides come after the spread because the base has ok: true.
 */
function failedSnapshot(error: string): LocalCacheCleanupSnapshot {
  return { ...emptySnapshot(error || 'local_protection_lookup_failed'), ok: false, skipped: true };
}

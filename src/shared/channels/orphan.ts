/** Files in the asset folder that no local record refers to. They are only counted and never deleted. */
import type { Call } from './form.ts';

export interface LocalCacheCleanupRow {
  assetId: string;
  fileName: string;
  size: number;
  /** Milliseconds since the epoch. */
  mtimeMs: number;
  action: 'keep_local_cache';
  status: 'remote_guard_unavailable';
  reason: 'no_user_session' | 'supabase_admin_unavailable';
  assetObjectId: null;
  r2Key: null;
  activeReferenceCount: null;
}

/** `scanned` is the number of rows, `added` the number of assets that weren't found in earlier sources. */
export interface ProtectionCount {
  scanned: number;
  added: number;
}

export interface LocalProtectionCounts {
  history: ProtectionCount;
  /** `unsynced` is the number of boards whose asset references the server doesn't know yet. */
  boards: ProtectionCount & { unsynced: number };
  projects: ProtectionCount;
  library: ProtectionCount;
}

export interface LocalCacheCleanupSnapshot {
  ok: boolean;
  /** Null if there hasn't been a scan yet. */
  generatedAt: string | null;
  assetDir?: string;
  localProtectionCounts: LocalProtectionCounts | null;
  remoteGuard: { ok: boolean | null; reason: string };
  count: number;
  candidateCount: number;
  totalSize: number;
  deletableCount: number;
  deletableSize: number;
  protectedCount: number;
  deleted: number;
  failedCount: number;
  skipped: boolean;
  reason?: string;
  /** The first of these files. */
  rows: LocalCacheCleanupRow[];
  rowLimit: number;
  rowsTruncated?: boolean;
  /** The id of the entry in the maintenance log. */
  runId?: string;
}

interface CleanupTrigger {
  triggerSource?: string;
  trigger?: string;
}

export interface OrphanCalls {
  'orphan:info': Call<void, LocalCacheCleanupSnapshot>;
  /** With `strict`, the scan fails if something can't be read. Otherwise that is skipped. */
  'orphan:scan': Call<(CleanupTrigger & { strict?: boolean }) | undefined, LocalCacheCleanupSnapshot>;
  'orphan:clean': Call<
    (CleanupTrigger & { mode?: string }) | undefined,
    LocalCacheCleanupSnapshot & { revalidated: true }
  >;
}

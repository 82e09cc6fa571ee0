/** Files of the asset folder that no local record names any more. They are counted and kept, never deleted. */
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

/** `scanned` counts rows, `added` the assets that no earlier source had named. */
export interface ProtectionCount {
  scanned: number;
  added: number;
}

export interface LocalProtectionCounts {
  history: ProtectionCount;
  /** `unsynced`: boards whose references the server does not know yet. */
  boards: ProtectionCount & { unsynced: number };
  projects: ProtectionCount;
  library: ProtectionCount;
}

export interface LocalCacheCleanupSnapshot {
  ok: boolean;
  /** Null while nothing was looked at. */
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
  /** The first of them. */
  rows: LocalCacheCleanupRow[];
  rowLimit: number;
  rowsTruncated?: boolean;
  /** Of its entry in the maintenance log. */
  runId?: string;
}

interface CleanupTrigger {
  triggerSource?: string;
  trigger?: string;
}

export interface OrphanCalls {
  'orphan:info': Call<void, LocalCacheCleanupSnapshot>;
  /** `strict`: fail rather than pass over what can't be read. */
  'orphan:scan': Call<(CleanupTrigger & { strict?: boolean }) | undefined, LocalCacheCleanupSnapshot>;
  'orphan:clean': Call<
    (CleanupTrigger & { mode?: string }) | undefined,
    LocalCacheCleanupSnapshot & { revalidated: true }
  >;
}

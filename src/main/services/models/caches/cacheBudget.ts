/**
 * Keeps the image caches within their disk limits. It runs shortly after a cache was used, and removes whole entries,
 * the least recently used first. An entry that was used within the last ten minutes is never removed.
 */
import { codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import { PATHS } from '../../../utils/appPaths.ts';
import { localFileStorageService } from '../../storage/localFileStorageService.ts';
import {
  CACHE_TYPES,
  type CacheType,
  measureEntry,
  SCAN_BOUNDS,
  type ScanBounds,
  type ScannedEntry,
  type SkippedEntry,
  scanCacheEntries,
  TYPE_CONFIGS,
} from './cacheScan.ts';
import { type GenerationStore, materialVisualizerLocalCacheStore } from './generationStore.ts';
import type { CacheFiles } from './paths.ts';

export interface BudgetOptions {
  getCacheRoot?: () => string;
  store?: GenerationStore;
  files?: CacheFiles;
  now?: () => number;
  globalLimitBytes?: number;
  typeLimits?: Partial<Record<CacheType, number>>;
  bounds?: ScanBounds;
  /** The maximum number of entries that can be in use at once. */
  maxProtectedEntries?: number;
  onEnforcementResult?: (result: BudgetEnforcementResult) => void;
}

export type BudgetEnforcementResult =
  | { ok: false; aborted: true; code: string; error: string; deleted: readonly [] }
  | {
      /** False if an entry could not be removed. */
      ok: boolean;
      aborted: false;
      deleted: readonly Pick<ScannedEntry, 'cacheType' | 'entryDir' | 'sizeBytes'>[];
      deletionErrors: readonly { code: string; entryDir: string; error: string }[];
      /** True if the caches are still too large, for example because all entries are in use. */
      needsRetry: boolean;
      remainingBytes: number;
      remainingByType: Readonly<Record<CacheType, number>>;
      scannedEntries: number;
      skipped: readonly SkippedEntry[];
    };

const GLOBAL_LIMIT_BYTES = 1024 * 1024 * 1024;
/**
 * When the limit is exceeded, entries are removed until this share of it is reached, so that not every save removes
 * something.
 */
const TARGET_RATIO = 0.9;
const RECENT_ENTRY_TTL_MS = 10 * 60_000;
const TOUCH_INTERVAL_MS = 60 * 60_000;
const SCHEDULE_DELAY_MS = 1500;
const MIN_ENFORCEMENT_INTERVAL_MS = 10 * 60_000;
const MAX_PROTECTED_ENTRIES = 4096;

export function getMaterialVisualizerCacheRoot(): string {
  return localFileStorageService.join(PATHS.USER_DATA_DIR(), 'app-cache', 'material-visualizer');
}

export function createCacheBudget({
  getCacheRoot = getMaterialVisualizerCacheRoot,
  store = materialVisualizerLocalCacheStore,
  files = localFileStorageService,
  now = Date.now,
  globalLimitBytes = GLOBAL_LIMIT_BYTES,
  typeLimits = {},
  bounds = SCAN_BOUNDS,
  maxProtectedEntries = MAX_PROTECTED_ENTRIES,
  onEnforcementResult,
}: BudgetOptions = {}) {
  /** Entries in use, with the time at which their protection ends. */
  const leases = new Map<string, number>();
  /** If there are more leases than can be stored, no entry is removed until this time. */
  let allProtectedUntil = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isRunning = false;
  let isRunRequested = false;
  let lastRunEndedAt = 0;

  function protect(entryDir: string): void {
    const key = keyOf(entryDir);
    const until = now() + RECENT_ENTRY_TTL_MS;
    if (!leases.has(key) && leases.size >= maxProtectedEntries) {
      for (const [held, end] of leases) if (end <= now()) leases.delete(held);
    }
    if (leases.has(key) || leases.size < maxProtectedEntries) leases.set(key, until);
    else allProtectedUntil = Math.max(allProtectedUntil, until);
  }

  function isProtected({ entryDir, lastUsedAt }: ScannedEntry, startedAt: number): boolean {
    if (startedAt - lastUsedAt < RECENT_ENTRY_TTL_MS || allProtectedUntil > now()) return true;
    return (leases.get(keyOf(entryDir)) ?? 0) > now();
  }

  function keyOf(path: string): string {
    const resolved = files.resolve(path);
    return files.sep === '\\' ? resolved.toLowerCase() : resolved;
  }

  /** The last check runs in the entry's queue, so that no load or save can start between the check and the removal. */
  async function remove(entry: ScannedEntry, startedAt: number): Promise<boolean> {
    if (isProtected(entry, startedAt)) return false;
    const { cleared, skipped } = await store.clearEntry(
      { entryDir: entry.entryDir },
      {
        allowedRootDir: entry.typeRoot,
        async shouldClearEntry() {
          const latest = await measureEntry(entry, { files, bounds });
          return latest.fingerprint === entry.fingerprint && !isProtected(latest, startedAt);
        },
      },
    );
    return cleared || !skipped;
  }

  async function enforceBudget(): Promise<BudgetEnforcementResult> {
    const startedAt = now();
    let scan: Awaited<ReturnType<typeof scanCacheEntries>>;
    try {
      scan = await scanCacheEntries(getCacheRoot(), { files, bounds });
    } catch (error) {
      const code = codeOf(error) ?? 'material_visualizer_local_cache_budget_scan_failed';
      return { ok: false, aborted: true, code, error: messageOf(error), deleted: [] };
    }
    const deleted = new Set<ScannedEntry>();
    const deletionErrors: { code: string; entryDir: string; error: string }[] = [];
    const sizes = { 'auto-analysis': 0, 'moge2-geometry': 0, 'mask-draft': 0 };
    for (const { cacheType, sizeBytes } of scan.entries) sizes[cacheType] += sizeBytes;
    const limitOf = (type: CacheType) => typeLimits[type] ?? TYPE_CONFIGS[type].limitBytes;
    const types = Object.values(CACHE_TYPES);
    const totalSize = () => types.reduce((sum, type) => sum + sizes[type], 0);

    async function shrink(candidates: readonly ScannedEntry[], limit: number, size: () => number): Promise<void> {
      if (size() <= limit) return;
      const target = Math.floor(limit * TARGET_RATIO);
      for (const entry of candidates) {
        if (size() <= target) return;
        try {
          if (!(await remove(entry, startedAt))) continue;
          deleted.add(entry);
          sizes[entry.cacheType] -= entry.sizeBytes;
        } catch (error) {
          const code = codeOf(error) ?? 'material_visualizer_local_cache_budget_delete_failed';
          deletionErrors.push({ code, entryDir: entry.entryDir, error: messageOf(error) });
        }
      }
    }

    const oldestFirst = scan.entries.sort(
      (one, other) => one.lastUsedAt - other.lastUsedAt || one.entryDir.localeCompare(other.entryDir),
    );
    for (const type of types) {
      const candidates = oldestFirst.filter(({ cacheType }) => cacheType === type);
      await shrink(candidates, limitOf(type), () => sizes[type]);
    }
    const remaining = oldestFirst.filter((entry) => !deleted.has(entry));
    // Selections that the user has drawn come last, because they can't be calculated again.
    const isDrawn = ({ cacheType }: ScannedEntry) => cacheType === CACHE_TYPES.MASK_DRAFT;
    const drawnLast = [...remaining.filter((entry) => !isDrawn(entry)), ...remaining.filter(isDrawn)];
    await shrink(drawnLast, globalLimitBytes, totalSize);

    const isTooLarge = totalSize() > globalLimitBytes || types.some((type) => sizes[type] > limitOf(type));
    return {
      ok: deletionErrors.length === 0,
      aborted: false,
      deleted: [...deleted].map(({ cacheType, entryDir, sizeBytes }) => ({ cacheType, entryDir, sizeBytes })),
      deletionErrors,
      needsRetry: isTooLarge || scan.skipped.some(({ retryable }) => retryable),
      remainingBytes: totalSize(),
      remainingByType: sizes,
      scannedEntries: scan.entries.length,
      skipped: scan.skipped,
    };
  }

  function schedule(): void {
    if (isRunning) isRunRequested = true;
    if (isRunning || timer) return;
    const delay = Math.max(SCHEDULE_DELAY_MS, lastRunEndedAt + MIN_ENFORCEMENT_INTERVAL_MS - now());
    timer = setTimeout(() => void run(), delay);
    timer.unref();
  }

  async function run(): Promise<void> {
    timer = undefined;
    isRunning = true;
    isRunRequested = false;
    try {
      const result = await enforceBudget();
      onEnforcementResult?.(result);
      if (result.aborted || result.needsRetry) isRunRequested = true;
    } catch (error) {
      console.warn('[caches] The disk limits could not be enforced:', error);
      isRunRequested = true;
    }
    isRunning = false;
    lastRunEndedAt = now();
    if (isRunRequested) schedule();
  }

  async function touch(cacheType: CacheType, entryDir: string): Promise<void> {
    const allowedRootDir = files.join(getCacheRoot(), TYPE_CONFIGS[cacheType].rootName);
    await store.touchEntry({ entryDir }, { allowedRootDir, minIntervalMs: TOUCH_INTERVAL_MS, at: now() });
  }

  return Object.freeze({
    /**
     * Call this before an entry is loaded or saved, and with `touch` after it was used. The entry is protected
     * immediately, before the operation on it is queued.
     */
    observeEntry({ cacheType, entryDir, touch: isUsed }: { cacheType: CacheType; entryDir: string; touch: boolean }) {
      protect(entryDir);
      // If this fails, the entry only counts as older than it is.
      if (isUsed) touch(cacheType, entryDir).catch(() => {});
      schedule();
    },
    enforceBudget,
  });
}

export const materialVisualizerLocalCacheBudget = createCacheBudget();

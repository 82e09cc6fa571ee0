/** Finds and measures the entries of the image caches that have a disk limit. Read-only. */
import { createHash } from 'node:crypto';
import { codedError, codeOf } from '../../../../shared/errors/codedError.ts';
import { localFileStorageService } from '../../storage/localFileStorageService.ts';
import { type CacheFiles, isBelow, statusOf } from './paths.ts';

export const CACHE_TYPES = {
  AUTO_ANALYSIS: 'auto-analysis',
  MOGE2_GEOMETRY: 'moge2-geometry',
  MASK_DRAFT: 'mask-draft',
} as const;
export type CacheType = (typeof CACHE_TYPES)[keyof typeof CACHE_TYPES];

const MIB = 1024 * 1024;
/**
 * Has to match the names that `entryNameOf` builds: up to 96 readable characters, a hyphen and 16
 * hex digits, such as `asset-0123456789abcdef`. A folder with another name is only reported as
 * skipped, so it would escape the limits.
 */
const ENTRY_NAME = /^[A-Za-z0-9_-]{1,96}-[a-f0-9]{16}$/;

/** `levels` are the names of the folders down to an entry, including the entry itself. */
export const TYPE_CONFIGS: Readonly<
  Record<CacheType, { rootName: string; limitBytes: number; levels: readonly RegExp[] }>
> = {
  'auto-analysis': { rootName: 'auto-analysis', limitBytes: 256 * MIB, levels: [ENTRY_NAME] },
  'moge2-geometry': { rootName: 'moge2-geometry', limitBytes: 768 * MIB, levels: [ENTRY_NAME] },
  'mask-draft': {
    rootName: 'mask-drafts',
    limitBytes: 256 * MIB,
    levels: [/^v1$/, /^account-[a-f0-9]{24}$/, ENTRY_NAME],
  },
};

export interface ScannedEntry {
  cacheType: CacheType;
  entryDir: string;
  typeRoot: string;
  sizeBytes: number;
  itemCount: number;
  /**
   * The newest modification time, in milliseconds, of the entry folder and everything in it. The
   * budget removes entries in this order.
   */
  lastUsedAt: number;
  /** Changes whenever anything in the entry changes. */
  fingerprint: string;
}

/** A folder that was not measured. It is not included in any total and is never removed. */
export interface SkippedEntry {
  entryDir: string;
  reason: string;
  /**
   * True unless this module itself refused the folder. The budget then runs again later, since a
   * file system error may come from an entry that was changing during the scan.
   */
  retryable: boolean;
}

export interface ScanBounds {
  maxEntries: number;
  /**
   * One scan may meet this many items inside entries, counted across all types. The folders down
   * to the entries have a separate count with the same maximum.
   */
  maxFiles: number;
  /** The maximum depth of folders below an entry. */
  maxDepth: number;
}

export const SCAN_BOUNDS: ScanBounds = { maxEntries: 10_000, maxFiles: 200_000, maxDepth: 8 };

const PREFIX = 'material_visualizer_local_cache_budget_';
const MESSAGES = {
  unsafe_directory: 'found an unsafe directory.',
  path_escape: 'directory escaped its root.',
  scan_limit: 'scan limit was exceeded.',
  symlink: 'refuses symbolic links.',
  depth_limit: 'depth limit was exceeded.',
  unsafe_file: 'found an unsafe file type.',
} as const;

function refusal(code: keyof typeof MESSAGES): Error {
  return codedError(PREFIX + code, { message: `Vozizora Vavedevodi local cache budget ${MESSAGES[code]}` });
}

function isScanLimit(error: unknown): boolean {
  return codeOf(error) === `${PREFIX}scan_limit`;
}

/** Throws only if there are too many entries to measure, or if the cache root itself is unsafe. */
export async function scanCacheEntries(
  cacheRoot: string,
  { files = localFileStorageService, bounds = SCAN_BOUNDS }: { files?: CacheFiles; bounds?: ScanBounds } = {},
): Promise<{ entries: ScannedEntry[]; skipped: SkippedEntry[] }> {
  const entries: ScannedEntry[] = [];
  const skipped: SkippedEntry[] = [];
  const status = await statusOf(cacheRoot, files);
  if (!status) return { entries, skipped };
  // Parent folders may be links, for example if the home folder is on another disk.
  if (!status.isDirectory()) throw refusal('unsafe_directory');
  const count = { folders: 0, items: 0 };

  // Records a failure and lets the scan go on, except when the scan limit was exceeded, because a
  // partial list must not pass for a complete one. An error without the prefix, such as `ENOENT`,
  // is retryable, and so is one without a code.
  const skip = (entryDir: string, error: unknown, fallback: string) => {
    if (isScanLimit(error)) throw error;
    const code = codeOf(error);
    skipped.push({ entryDir, reason: code ?? fallback, retryable: !code?.startsWith(PREFIX) });
  };

  async function listFolders(parent: string, typeRoot: string, name: RegExp): Promise<string[]> {
    const found: string[] = [];
    for (const item of await listSorted(parent, files)) {
      const path = files.join(parent, item.name);
      // A link to a folder also ends here, because a directory item describes the link and not its
      // target.
      if (!item.isDirectory() || !name.test(item.name)) {
        skipped.push({ entryDir: path, reason: 'unexpected_entry', retryable: false });
        continue;
      }
      try {
        await requireRealFolder(path, typeRoot, files);
      } catch (error) {
        skip(path, error, 'unsafe_directory');
        continue;
      }
      count.folders += 1;
      if (count.folders > bounds.maxFiles) throw refusal('scan_limit');
      found.push(path);
    }
    return found;
  }

  for (const cacheType of Object.values(CACHE_TYPES)) {
    const { rootName, levels } = TYPE_CONFIGS[cacheType];
    const typeRoot = files.join(cacheRoot, rootName);
    // Each pass of the loop over `levels` replaces these folders with the ones a level deeper. For
    // selections: `mask-drafts`, then `v1`, then the account folders, then the entries.
    let folders = [typeRoot];
    try {
      if (!(await statusOf(typeRoot, files))) continue;
      await requireRealFolder(typeRoot, cacheRoot, files);
      for (const name of levels) {
        const lists: string[][] = [];
        for (const parent of folders) lists.push(await listFolders(parent, typeRoot, name));
        folders = lists.flat();
      }
    } catch (error) {
      skip(typeRoot, error, 'type_scan_failed');
      continue;
    }
    for (const entryDir of folders) {
      // Checked before measuring, so exactly `maxEntries` entries pass and the next one ends the
      // scan. Entries that were skipped do not count.
      if (entries.length === bounds.maxEntries) throw refusal('scan_limit');
      try {
        entries.push(await measureEntry({ cacheType, entryDir, typeRoot }, { files, bounds, count }));
      } catch (error) {
        skip(entryDir, error, 'entry_scan_failed');
      }
    }
  }
  return { entries, skipped };
}

/** Measures one entry, or measures it again. */
export async function measureEntry(
  { cacheType, entryDir, typeRoot }: Pick<ScannedEntry, 'cacheType' | 'entryDir' | 'typeRoot'>,
  {
    files = localFileStorageService,
    bounds = SCAN_BOUNDS,
    count = { items: 0 },
  }: { files?: CacheFiles; bounds?: ScanBounds; count?: { items: number } } = {},
): Promise<ScannedEntry> {
  const realEntry = await requireRealFolder(entryDir, typeRoot, files);
  const fingerprint = createHash('sha256');
  // Starting with the folder itself gives an empty entry an age too.
  let lastUsedAt = (await files.lstat(entryDir)).mtimeMs;
  let [sizeBytes, itemCount] = [0, 0];
  const waiting = [{ folder: entryDir, depth: 0 }];

  for (let next = waiting.shift(); next; next = waiting.shift()) {
    for (const { name } of await listSorted(next.folder, files)) {
      const path = files.join(next.folder, name);
      // `lstat` describes a link itself, so a link is refused before `realpath` would follow it.
      const status = await files.lstat(path);
      if (status.isSymbolicLink()) throw refusal('symlink');
      if (!isBelow(realEntry, await files.realpath(path), files)) throw refusal('path_escape');
      // During a scan this counter is shared by all entries. When the budget measures one entry
      // again before removing it, the count starts at zero.
      count.items += 1;
      if (count.items > bounds.maxFiles) throw refusal('scan_limit');
      itemCount += 1;
      lastUsedAt = Math.max(lastUsedAt, status.mtimeMs);
      const relative = files.relative(entryDir, path).replaceAll(files.sep, '/');
      if (status.isDirectory()) {
        // `next.depth` belongs to the parent, and the entry has depth 0. With a maximum of 8,
        // folders at depth 8 are still read, but a folder inside them is refused.
        if (next.depth === bounds.maxDepth) throw refusal('depth_limit');
        fingerprint.update(`d\0${relative}\0${status.mtimeMs}\n`);
        waiting.push({ folder: path, depth: next.depth + 1 });
      } else if (status.isFile()) {
        // Size and time stand in for the content, which is not read.
        fingerprint.update(`f\0${relative}\0${status.size}\0${status.mtimeMs}\n`);
        sizeBytes += status.size;
      } else throw refusal('unsafe_file');
    }
  }
  return { cacheType, entryDir, typeRoot, sizeBytes, itemCount, lastUsedAt, fingerprint: fingerprint.digest('hex') };
}

/** Returns the path with all symbolic links resolved. */
async function requireRealFolder(folder: string, root: string, files: CacheFiles): Promise<string> {
  // Refuses a folder that is itself a link. The comparison below finds links higher up. It
  // resolves the root as well, so a home folder behind a link is still accepted.
  if (!(await files.lstat(folder)).isDirectory()) throw refusal('unsafe_directory');
  const [real, realRoot] = await Promise.all([files.realpath(folder), files.realpath(root)]);
  if (!isBelow(realRoot, real, files)) throw refusal('path_escape');
  return real;
}

async function listSorted(folder: string, files: CacheFiles) {
  const items = await files.readDir(folder, { withFileTypes: true });
  // The order of a directory listing is not guaranteed. Without sorting, an unchanged entry could
  // get another fingerprint, and the budget would then not remove it.
  return items.sort((one, other) => one.name.localeCompare(other.name));
}

/** Caches images of the catalog for all accounts on this computer. The least recently used ones are deleted first. */
import { randomUUID } from 'node:crypto';
import { extToMime } from '../../../../shared/assets/assetMimeUtils.ts';
import { createSingleFlight } from '../../../../shared/async/singleFlight.ts';
import type { CachedOnlineMedia, CacheOnlineMedia } from '../../../../shared/channels/onlineLibrary.ts';
import { codedError, messageOf } from '../../../../shared/errors/codedError.ts';
import { PATHS } from '../../../utils/appPaths.ts';
import { sha256Of } from '../../../utils/contentHash.ts';
import { localFileStorageService as files } from '../../storage/localFileStorageService.ts';
import { logLibraryPerf, now } from '../libraryPerf.ts';
import { isAllowedOnlineMediaKey, isVersionedOnlineLibraryMediaKey, storedUrlToR2Key } from './mediaKeys.ts';
import { fetchPublicOnlineLibraryMedia, mediaFailure } from './publicMediaFetch.ts';

/**
 * Keeps downloaded media in one folder, with the hash of the request as file name. A request is
 * reduced to a storage key and hashed; an in-memory index then tells whether a file exists. A hit
 * refreshes the file's time and is answered from disk, while a miss downloads the file, stores it
 * and adds it to the index. Only a miss can trigger pruning, which uses the file times to delete
 * the oldest files and removes them from the index.
 */
export const ONLINE_MEDIA_CACHE_MAX_FILES = 3_000;
export const ONLINE_MEDIA_CACHE_MAX_BYTES = 2 * 1024 ** 3;
const ONLINE_MEDIA_CACHE_PRUNE_INTERVAL_MS = 30_000;
/** A full cache is reduced to this share of its limit, so that the next file does not require pruning again. */
const PRUNED_SHARE = 0.85;

const EXT_BY_MIME: Readonly<Record<string, string>> = {
  'image/jpeg': '.jpg',
  'image/jpg': '.jpg',
  'image/png': '.png',
  'image/webp': '.webp',
  'image/gif': '.gif',
  'image/avif': '.avif',
};
/**
 * Accepts exactly one extension after the hash. A staging file, whose name continues with a UUID
 * and .tmp, does not match and so never enters the index.
 */
const CACHE_NAME = /^([0-9a-f]{64})\.[a-z0-9]+$/i;

interface FilledMedia {
  path: string;
  buffer: Uint8Array;
  contentType: string | null;
}

export interface OnlineMediaCacheParts {
  getFolder?: () => string;
  fetchMedia?: typeof fetchPublicOnlineLibraryMedia;
  limits?: { files: number; bytes: number };
}

export type OnlineMediaCache = ReturnType<typeof createOnlineMediaCache>;

export function createOnlineMediaCache({
  getFolder = onlineMediaCacheDir,
  fetchMedia = fetchPublicOnlineLibraryMedia,
  limits = { files: ONLINE_MEDIA_CACHE_MAX_FILES, bytes: ONLINE_MEDIA_CACHE_MAX_BYTES },
}: OnlineMediaCacheParts = {}) {
  const fills = createSingleFlight<FilledMedia>();
  let index: Promise<Map<string, string>> | null = null;
  // Lets the first miss prune, however early it comes.
  let prunedAt = Number.NEGATIVE_INFINITY;

  /** Maps the hash of each request to the path of its file. */
  function readIndex(): Promise<Map<string, string>> {
    // The folder is read once; after that, fills, lookups and pruning keep the map up to date. If
    // reading fails, the map starts empty and the media are downloaded again.
    index ??= files.readDir(getFolder()).then(
      (names) =>
        new Map(
          names.flatMap((name) => {
            const hash = CACHE_NAME.exec(name)?.[1]?.toLowerCase();
            return hash ? [[hash, files.join(getFolder(), name)] as const] : [];
          }),
        ),
      () => new Map<string, string>(),
    );
    return index;
  }

  async function findCachedMediaPath(hash: string): Promise<string | null> {
    const known = (await readIndex()).get(hash) ?? null;
    // The file may have been deleted since the folder was read. Its entry is then dropped, and the
    // caller downloads the file again.
    if (known === null || (await files.exists(known))) return known;
    (await readIndex()).delete(hash);
    return null;
  }

  async function fillMediaCache(hash: string, key: string, updatedAt: string | null): Promise<FilledMedia> {
    const fetched = await fetchMedia(key, { updatedAt });
    if (!fetched.ok) throw mediaFailure(fetched.error);
    const { buffer, contentType } = fetched;
    if (!buffer.length) throw mediaFailure('empty_buffer');
    const extension = getExtensionFromKey(key) || getExtensionFromContentType(contentType) || '.bin';
    const path = files.join(getFolder(), `${hash}${extension}`);
    // The file is written beside its target and then renamed, so that an interrupted write leaves
    // no partial file under the final name. The UUID keeps parallel writes apart.
    const staging = `${path}.${randomUUID()}.tmp`;
    try {
      await files.writeFile(staging, buffer);
      await files.rename(staging, path);
    } catch (error) {
      await files.removeFile(staging).catch(() => {}); // Throw the first error, not this one.
      throw error;
    }
    // Added only after the rename, so that the index does not point to a file that is not there
    // yet.
    (await readIndex()).set(hash, path);
    return { path, buffer, contentType };
  }

  async function pruneOnlineMediaCache(): Promise<void> {
    const folder = getFolder();
    const found = await Promise.all(
      (await files.readDir(folder)).map(async (name) => {
        const path = files.join(folder, name);
        const status = await files.lstat(path).catch(() => null); // Another pruning run may have deleted it.
        return status?.isFile() ? [{ path, name, size: status.size, time: status.mtimeMs }] : [];
      }),
    );
    // A hit sets the modification time to the present, so this order is that of last use.
    const oldestFirst = found.flat().sort((one, other) => one.time - other.time);
    let [count, bytes] = [oldestFirst.length, oldestFirst.reduce((sum, { size }) => sum + size, 0)];
    if (count <= limits.files && bytes <= limits.bytes) return;
    const known = await readIndex();
    for (const { path, name, size } of oldestFirst) {
      // Both limits must be met. With the default limits, pruning starts above 3,000 files and
      // stops at 2,550: of 3,001 files, 451 are deleted, or more if the bytes are still above 85
      // percent of their limit.
      if (count <= Math.floor(limits.files * PRUNED_SHARE) && bytes <= Math.floor(limits.bytes * PRUNED_SHARE)) return;
      const isRemoved = await files.removeFile(path).then(
        () => true,
        () => false,
      );
      // A file that could not be deleted still takes up space, so it stays in the totals and a
      // newer file is deleted instead.
      if (!isRemoved) continue;
      known.delete(name.slice(0, 64).toLowerCase());
      count -= 1;
      bytes -= size;
    }
  }

  async function maybePruneOnlineMediaCache(time: number): Promise<void> {
    if (time - prunedAt < ONLINE_MEDIA_CACHE_PRUNE_INTERVAL_MS) return;
    // Set before the first await, so that parallel misses do not start a second run. A failed run
    // also counts, and the next one waits 30 seconds.
    prunedAt = time;
    // A failure is only logged, because the requested file has already been stored and can be
    // returned.
    await pruneOnlineMediaCache().catch((error) =>
      console.warn('[onlineLibrary] media cache prune failed:', messageOf(error)),
    );
  }

  return {
    async cacheMedia({
      url,
      updatedAt = null,
      kind = 'media',
      returnBuffer = true,
    }: CacheOnlineMedia): Promise<CachedOnlineMedia> {
      const startedAt = now();
      if (typeof url !== 'string' || !url) throw codedError('url required');
      const key = storedUrlToR2Key(url);
      if (!key || !isAllowedOnlineMediaKey(key)) throw codedError('unsupported_media_cache_url');
      await files.ensureDir(getFolder());
      const hash = await mediaCacheIdentity({ kind, key, updatedAt });
      const cached = await findCachedMediaPath(hash);
      if (cached) {
        markAsUsed(cached);
        const buffer = returnBuffer ? await files.readFile(cached) : null;
        // Without a buffer, the size comes from the file system, which spares reading the whole
        // file.
        const size = buffer ? buffer.length : (await files.stat(cached)).size;
        logLibraryPerf('online-cache-media:hit', startedAt, { kind, returnBuffer, size });
        // The content type of the download is not stored, so a hit derives it from the extension
        // of the file.
        return answer('cache', cached, extToMime(files.extname(cached)), size, buffer);
      }
      const { path, buffer, contentType } = await fills.run(hash, () => fillMediaCache(hash, key, updatedAt));
      await maybePruneOnlineMediaCache(Date.now());
      logLibraryPerf('online-cache-media:miss', startedAt, { kind, returnBuffer, size: buffer.length });
      return answer('remote', path, contentType, buffer.length, returnBuffer ? buffer : null);
    },
  };
}

function markAsUsed(file: string): void {
  const time = new Date();
  try {
    files.updateTimesSync(file, time, time);
  } catch {
    // Ignore the error: the time only determines the order in which files are deleted.
  }
}

function answer(
  source: 'cache' | 'remote',
  filePath: string,
  contentType: string | null,
  size: number,
  buffer: Uint8Array | null,
): CachedOnlineMedia {
  const place = { url: files.toFileUrl(filePath), filePath };
  // Spreading null adds nothing, so without a buffer the answer has no buffer property at all.
  return { success: true, source, ...place, contentType, size, ...(buffer && { buffer }) };
}

export function onlineMediaCacheDir(): string {
  return files.join(PATHS.LIBRARY_DIR(), 'online-cache', 'media');
}

/** Includes the kind and the version, because the same image is stored separately for each. */
export function mediaCacheIdentity({ kind, key, updatedAt }: { kind: string; key: string; updatedAt: string | null }) {
  // A versioned key identifies its content by itself. Leaving out updatedAt keeps the file valid
  // when only the record of the item changes.
  const version = isVersionedOnlineLibraryMediaKey(key) ? '' : (updatedAt ?? '');
  return sha256Of(Buffer.from(`${kind}|${key}|${version}`));
}

/** Including the dot. Empty if there is no extension. */
export function getExtensionFromKey(key: string): string {
  // The query and the fragment are removed first: "a/photo.PNG?x=1" gives ".png", and "a/b.tar.gz"
  // gives ".gz".
  const extension = /\.[a-z0-9]+$/.exec((key.split(/[?#]/, 1)[0] ?? '').toLowerCase())?.[0] ?? '';
  // The limit of 12 includes the dot. A longer ending is treated as part of the name.
  return extension.length <= 12 ? extension : '';
}

export function getExtensionFromContentType(contentType: string | null): string {
  // "image/JPEG; q=1" is reduced to "image/jpeg" and gives ".jpg". An unlisted type gives an empty
  // string, and the caller chooses the fallback.
  const type = (contentType ?? '').toLowerCase().split(';', 1)[0]?.trim() ?? '';
  return EXT_BY_MIME[type] ?? '';
}

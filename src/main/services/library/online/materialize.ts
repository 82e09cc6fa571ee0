/**
 * Saves the image of an online item in the asset folder. The file is named after its content, so that there is only one
 * copy.
 */
import { extToMime } from '../../../../shared/assets/assetMimeUtils.ts';
import { createSingleFlight } from '../../../../shared/async/singleFlight.ts';
import type { MaterializedReference, OnlineItemForBoard } from '../../../../shared/channels/onlineLibrary.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { savedMaterialSize } from '../../../../shared/library/materialSize.ts';
import type { OnlineLibraryItem } from '../../../../shared/library/online/onlineRecords.ts';
import { textOf } from '../../../../shared/records/looseValues.ts';
import { sha256Of } from '../../../utils/contentHash.ts';
import { ensureAssetDir } from '../../file/assets/assetFolder.ts';
import { saveAssetOwner } from '../../file/assets/assetOwners.ts';
import { saveAtomically } from '../../file/saveAtomically.ts';
import { localFileStorageService as files } from '../../storage/localFileStorageService.ts';
import { getExtensionFromContentType, getExtensionFromKey, type OnlineMediaCache } from './mediaCache.ts';
import { storedUrlToR2Key } from './mediaKeys.ts';
import type { OnlineReads } from './onlineReads.ts';
import { type fetchPublicOnlineLibraryMedia, mediaFailure } from './publicMediaFetch.ts';

/**
 * Turns an online item into a local file and a description of it. The detail of the item decides
 * whether its file or its thumbnail is the source; the bytes are fetched, hashed and written
 * unless a file of the same name and size is already there. For references, a map of up to 200
 * earlier results is consulted first, and once more when the detail has arrived. The current user
 * is recorded as owner before a result is returned, also when the file is reused.
 */
export interface MaterializedOnlineAsset {
  /** SHA-256 of the bytes. */
  assetId: string;
  mimeType: string;
  fileExt: string;
  destPath: string;
  sizeBytes: number;
  itemId: string;
  name: string;
  updatedAt: string | null;
  assetType: OnlineItemForBoard['assetType'];
  materialSize: OnlineItemForBoard['materialSize'];
  sourceUrlKind: MaterializedReference['sourceUrlKind'];
  /** True if the server was not reached, so that its counters are not updated. */
  usedCacheFallback: boolean;
  reused: boolean;
}

export interface MaterializeParts {
  reads: Pick<OnlineReads, 'detail'>;
  media: OnlineMediaCache;
  fetchMedia: typeof fetchPublicOnlineLibraryMedia;
  currentUser: () => string | null;
  /** Returns the name in the user's language. */
  nameOf: (item: Detail['item']) => string;
}

type Detail = Awaited<ReturnType<OnlineReads['detail']>>;

const MAX_MATERIALIZED_REFERENCE_CACHE_ENTRIES = 200;

export function createMaterializer({ reads, media, fetchMedia, currentUser, nameOf }: MaterializeParts) {
  /** Ordered by last use, the oldest entry first. */
  const references = new Map<string, MaterializedOnlineAsset>();
  const flights = createSingleFlight<MaterializedOnlineAsset>();

  async function fetchBytes(key: string, updatedAt: string | null) {
    // Without a version, a cached copy could not be told from a newer image, so the bytes are then
    // fetched directly.
    if (updatedAt) return media.cacheMedia({ url: key, updatedAt, kind: 'materialized-reference' });
    const fetched = await fetchMedia(key);
    if (!fetched.ok) throw mediaFailure(fetched.error);
    return fetched;
  }

  async function materializeOnlineLibraryAsset(
    detail: Detail,
    { allowModelThumbnail }: { allowModelThumbnail: boolean },
  ) {
    const { item } = detail;
    const isModel = isModelItem(item);
    // A model passes only where its thumbnail is accepted. Anything that is neither a model nor an
    // image is refused.
    if (isModel ? !allowModelThumbnail : !isImageItem(item)) throw codedError('unsupported_online_library_item_type');
    // A model is represented by its thumbnail even if it has a file. An image uses its file and
    // falls back to the thumbnail if fileUrl is empty.
    const sourceUrlKind = !isModel && item.fileUrl ? 'file' : 'thumbnail';
    const key = storedUrlToR2Key(sourceUrlKind === 'file' ? item.fileUrl : item.thumbnailUrl);
    if (!key) throw codedError('no_source_to_copy');
    const updatedAt = textOf(item.updatedAt) || null;
    const { buffer, contentType } = await fetchBytes(key, updatedAt);
    if (!buffer?.length) throw mediaFailure('empty_buffer');

    const assetId = await sha256Of(buffer);
    // Parameters are cut off: "image/png; charset=utf-8" becomes "image/png". Without a content
    // type, the extension of the key decides.
    const mimeType = contentType?.split(';', 1)[0]?.trim() || extToMime(getExtensionFromKey(key));
    const fileExt = getExtensionFromKey(key) || getExtensionFromContentType(mimeType) || '.png';
    const destPath = files.join(await ensureAssetDir(), `${assetId}${fileExt}`);
    // The name already contains the hash, so the size is enough to notice a truncated copy, which
    // is then written again.
    const isThere = await files.stat(destPath).then(
      ({ size }) => size === buffer.length,
      () => false,
    );
    if (!isThere) await saveAtomically(destPath, { buffer });
    // Recorded even if the file was already there, because another account may have saved it.
    await saveAssetOwner(currentUser(), assetId);
    return {
      assetId,
      mimeType,
      fileExt,
      destPath,
      sizeBytes: buffer.length,
      itemId: item.id,
      name: nameOf(item),
      updatedAt,
      assetType: isModel ? 'model_3d' : 'image',
      materialSize: savedMaterialSize(item),
      sourceUrlKind,
      usedCacheFallback: detail.source === 'cache',
      reused: false,
    } satisfies MaterializedOnlineAsset;
  }

  /** Returns null if the file no longer exists. */
  async function readMaterializedReferenceCache(key: string | null): Promise<MaterializedOnlineAsset | null> {
    const known = key === null ? undefined : references.get(key);
    if (!known || key === null) return null;
    // lstat does not follow links, so a symbolic link in place of the file counts as missing. So
    // does a file whose size has changed.
    const isThere = await files.lstat(known.destPath).then(
      (status) => status.isFile() && status.size === known.sizeBytes,
      () => false,
    );
    // Removing the entry and setting it again moves it to the end, as the most recently used one.
    // If the file is gone, the entry stays removed.
    references.delete(key);
    if (!isThere) return null;
    references.set(key, known);
    await saveAssetOwner(currentUser(), known.assetId);
    // The stored entry keeps reused as false; only the copy handed out says true.
    return { ...known, reused: true };
  }

  async function resolveMaterializedReference(itemId: string): Promise<MaterializedOnlineAsset> {
    const detail = await reads.detail({ id: itemId });
    const { item } = detail;
    if (!isImageItem(item)) throw codedError('unsupported_online_library_item_type');
    if (!item.fileUrl) throw codedError('no_full_source_to_copy');
    // The version comes from the detail, because the one the caller gave may be outdated or
    // absent. The image may therefore already be known under this key.
    const key = materializedReferenceCacheKey(itemId, item.updatedAt);
    const known = await readMaterializedReferenceCache(key);
    if (known) return { ...known, name: nameOf(item), usedCacheFallback: detail.source === 'cache' };
    const made = await materializeOnlineLibraryAsset(detail, { allowModelThumbnail: false });
    if (key !== null) {
      // Room is needed only for a new key: at 200 entries the oldest one is dropped before the new
      // one is added. A run for another requested version may have stored the same key in the
      // meantime.
      const [oldest] = references.size >= MAX_MATERIALIZED_REFERENCE_CACHE_ENTRIES ? references.keys() : [];
      if (oldest !== undefined && !references.has(key)) references.delete(oldest);
      references.set(key, made);
    }
    return made;
  }

  return {
    async materializeItem(itemId: string): Promise<MaterializedOnlineAsset> {
      if (!itemId) throw codedError('itemId required');
      return materializeOnlineLibraryAsset(await reads.detail({ id: itemId }), { allowModelThumbnail: true });
    },

    async findReference(itemId: string, updatedAt: unknown): Promise<MaterializedOnlineAsset> {
      if (!itemId) throw codedError('itemId required');
      const known = await readMaterializedReferenceCache(materializedReferenceCacheKey(itemId, updatedAt));
      if (known) return known;
      // The key contains the requested version, so that requests for different versions of an item
      // are kept apart.
      const flight = JSON.stringify([itemId, textOf(updatedAt) || '__unversioned__']);
      return flights.run(flight, () => resolveMaterializedReference(itemId));
    },
  };
}

/**
 * Returns null without a version. Such items stay out of the map, because a change to them could
 * not be detected. JSON keeps the two parts apart whatever characters they contain.
 */
function materializedReferenceCacheKey(itemId: string, updatedAt: unknown): string | null {
  const version = textOf(updatedAt);
  return itemId && version ? JSON.stringify([itemId, version]) : null;
}

/**
 * Matches "3D" as well as types such as "model/gltf-binary", in upper or lower case.
 */
function isModelItem({ fileType }: Pick<OnlineLibraryItem, 'fileType'>): boolean {
  const type = (fileType ?? '').toLowerCase();
  return type === '3d' || type.includes('model');
}

/**
 * Accepts "image" and "image/png", but not "imagery".
 */
function isImageItem({ fileType }: Pick<OnlineLibraryItem, 'fileType'>): boolean {
  const type = (fileType ?? '').toLowerCase();
  return type === 'image' || type.startsWith('image/');
}

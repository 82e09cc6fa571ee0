/**
 * Stores the library items of all accounts on this computer, with their files. Each row belongs to one user. Users who
 * saved the same asset share its file, which is deleted with the last row that refers to it.
 */

import { createKeyedQueue } from '../../../shared/async/keyedQueue.ts';
import type { LibraryFile, NewLibraryItem, SaveLibraryItemAnswer } from '../../../shared/channels/library.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import { isSupportedLibraryItem } from '../../../shared/library/libraryTypePolicy.ts';
import { errorTextForPage } from '../../bridge/channelFailures.ts';
import type { LocalDatabase, SqlRow, SqlValue } from '../../db/index.ts';
import { isAssetOwner } from '../file/assets/assetOwners.ts';
import { isChosenFile } from '../file/localFileAccess.ts';
import { downloadToFile } from '../file/webDownload.ts';
import { localFileStorageService as files } from '../storage/localFileStorageService.ts';
import {
  assetFile,
  copyFileIfMissing,
  extToMime,
  isAlreadyStored,
  isLibraryExt,
  type LibraryAssetLocation,
  removeQuietly,
  resolveAssetPath,
  thumbFile,
} from './libraryFiles.ts';
import { createLibraryRows, type ItemFileInfo } from './libraryRows.ts';

export interface LibraryAddition {
  item: NewLibraryItem;
  thumbnailBuffer?: Uint8Array | null;
}

type StoreAnswer = { success: true } | Exclude<SaveLibraryItemAnswer, { success: true }>;
/**
 * `error` is absent when the user owns the item but its file can't be found.
 */
type Missing = { success: false; error?: 'not_found' | 'not_authorized' };
type AssetRequest = { assetId: string; fileExt?: string | null };

/** The types of items that are useless without their file. */
const FILE_BACKED_ASSET_TYPES: readonly unknown[] = ['image', 'video'];
const MOST_DOWNLOADED_BYTES = 2 * 1024 ** 3;

export type LibraryRepository = ReturnType<typeof createLibraryRepository>;

/**
 * The asset locks and the set of cleaned users live in this closure, so requests must share one
 * repository: two of them would not wait for each other's file changes. A caller can pass its own
 * `download`.
 */
export function createLibraryRepository(db: LocalDatabase, { download = downloadToFile } = {}) {
  const rows = createLibraryRows(db);
  /** Locks each asset, because its file and the rows that refer to it must change together. */
  const assets = createKeyedQueue();
  // A user is added only after the cleanup has succeeded, so a failed one runs again with the next
  // call.
  const cleanedUsers = new Set<string>();

  // Plans a local item for `add`, which holds the lock while the plan is made. An asset that this
  // user already saved leads to `restoreFile` and no second row. An item without `assetId` has no
  // such check and is stored as a row without an asset file.
  async function saveItem(
    userId: string,
    { item: given, thumbnailBuffer, srcAssetPath }: LibraryAddition & { srcAssetPath?: string | null },
  ): Promise<StoreAnswer> {
    const { assetId } = given;
    return add(given, thumbnailBuffer, async () => {
      const kept = assetId ? rows.findLocalFile(userId, assetId) : null;
      if (assetId && kept) return restoreFile(assetId, kept, srcAssetPath);
      // Must come before the checks below, since it finds the source file and corrects `fileExt`,
      // from which both the target name and the row are made.
      const { item, source, isForeign } = await withFileFacts(userId, given, srcAssetPath);
      if (isForeign) return { success: false, reason: 'asset_unavailable' };
      if (!source && assetId && FILE_BACKED_ASSET_TYPES.includes(item.assetType)) {
        return { success: false, reason: 'asset_unavailable' };
      }
      // If the source already is the library's own file, target and source are the same path and
      // `copyFileIfMissing` returns false. So `add` doesn't count that file as written and won't
      // delete it after an error.
      return {
        fill: source && assetId && item.fileExt ? (target) => copyFileIfMissing(target, source) : null,
        row: {
          ...rowOf(userId, item),
          asset_type: item.assetType || 'image',
          source: 'local',
          is_downloaded: 0,
          node_type: item.nodeType || null,
          folder_id: item.folderId || null,
          node_data: item.nodeData ? JSON.stringify(item.nodeData) : null,
          created_at: item.createdAt || new Date().toISOString(),
        },
      };
    });
  }

  /** The user may have deleted the file of an item that is still in the library. Adding it again brings it back. */
  async function restoreFile(
    assetId: string,
    { file_ext: ext, asset_type: type }: { file_ext: string | null; asset_type: string },
    given: string | null | undefined,
  ): Promise<Exclude<StoreAnswer, { success: true }>> {
    if (!(await resolveAssetPath(assetId, ext))) {
      const source = given ? await keepable(given) : null;
      const target = assetFile(assetId, ext);
      if (source && target) await copyFileIfMissing(target, source);
      else if (FILE_BACKED_ASSET_TYPES.includes(type)) return { success: false, reason: 'asset_unavailable' };
    }
    // Reported as a duplicate even if the file has just been copied back, so that `add` inserts no
    // second row. The thumbnail isn't written on this path either.
    return { success: false, duplicate: true };
  }

  async function downloadOnlineItem(userId: string, { item, thumbnailBuffer }: LibraryAddition): Promise<StoreAnswer> {
    const { downloadUrl, onlineId, assetType } = item;
    if (!downloadUrl) return { success: false };
    return add(item, thumbnailBuffer, async () => {
      // A repeated request for the same asset waits for the lock and then ends here, without a
      // second download.
      if (onlineId && rows.hasOwned(userId, 'online_id', onlineId)) return { success: false, error: 'already_exists' };
      if (!onlineId || !assetType || !item.assetId || !item.fileExt) throw codedError('library_online_item_invalid');
      return {
        fill: (target) => fetchFile(downloadUrl, target),
        row: {
          ...rowOf(userId, item),
          asset_type: assetType,
          source: 'online',
          is_downloaded: 1,
          online_id: onlineId,
          download_url: downloadUrl,
          cdn_thumb_url: item.cdnThumbUrl || null,
          brand: item.brand || null,
          created_at: new Date().toISOString(),
        },
      };
    });
  }

  // `fill` creates the file at the target and resolves to true only if it was not there before.
  // Null means that the row is stored without touching an asset file.
  type Plan = { row: SqlRow; fill: ((target: string) => Promise<boolean>) | null };

  /** Writes the files first and then the row. If a step fails, nothing is left behind. */
  async function add(
    { id, assetId }: NewLibraryItem,
    thumbnail: Uint8Array | null | undefined,
    plan: () => Promise<Plan | Exclude<StoreAnswer, { success: true }>>,
  ): Promise<StoreAnswer> {
    // Without an asset there is no shared file, so the item's own id is enough as the key.
    // `removeItems` locks by asset id too, so a save and a deletion of the same asset take turns.
    return assets.run(assetId ?? id, async () => {
      // Holds only files that this call creates. A shared file that was already there stays out,
      // or a failed save would delete it from under other accounts.
      const written: string[] = [];
      try {
        const planned = await plan();
        if ('success' in planned) return planned;
        const { row, fill } = planned;
        const picture = thumbFile(id);
        // With asset `a1` and `.png` this is `a1.png` in the assets folder. The extension comes
        // from the row, so that `removeItems` later derives the same path from the stored columns.
        const target = fill && assetFile(assetId, row.file_ext);
        if (!picture || (fill && !(target && isLibraryExt(row.file_ext))))
          throw codedError('library_file_name_invalid');
        // Must precede the writes: the thumbnail is named after the id, so an existing item's
        // picture would be overwritten, and deleted if the insert then failed.
        if (rows.getItemFileInfo(id)) throw codedError('library_item_exists');
        if (fill && target && (await fill(target))) written.push(target);
        if (thumbnail?.length) {
          // Noted before the write, so that a half-written picture is removed as well.
          written.push(picture);
          await files.writeFile(picture, thumbnail);
        }
        rows.insertItem(row);
      } catch (error) {
        for (const file of written) await removeQuietly(file);
        return { success: false, error: errorTextForPage(error, 'library_item_save_failed') };
      }
      // Outside the `try`, because from here on the row refers to the files and they must not be
      // removed.
      await rows.save();
      return { success: true };
    });
  }

  /** Downloads to a temporary file, so that an interrupted download leaves no partial file. */
  async function fetchFile(url: string, target: string): Promise<boolean> {
    // In the same folder as the target, so the rename stays on one volume. The lock in `add` keeps
    // two downloads of one asset from writing the same `.part`.
    const part = `${target}.part`;
    try {
      await download(url, part, { maxBytes: MOST_DOWNLOADED_BYTES });
      if (await isAlreadyStored(target, part)) return false;
      await files.rename(part, target);
      return true;
    } finally {
      await removeQuietly(part);
    }
  }

  /** Deletes the rows first, because an item without its file would be worse than a file without an item. */
  async function removeItems(userId: string, items: readonly (ItemFileInfo & { id: string })[]): Promise<void> {
    rows.deleteItems(
      userId,
      items.map(({ id }) => id),
    );
    await rows.save();
    for (const { id, asset_id: assetId, file_ext: ext } of items) {
      await removeQuietly(thumbFile(id));
      if (!assetId || !ext) continue;
      // The count must happen under the lock, or another account could save the asset between the
      // count and the removal. If two accounts hold `a1.png`, the first deletion counts one
      // remaining row and keeps the file; the second counts none and removes it.
      await assets.run(assetId, async () => {
        if (!rows.isFileNamed(assetId, ext)) await removeQuietly(assetFile(assetId, ext));
      });
    }
  }

  async function resolveOwnedAsset(
    userId: string,
    { assetId, fileExt }: AssetRequest,
  ): Promise<({ success: true } & LibraryAssetLocation) | Missing> {
    if (!rows.hasOwned(userId, 'asset_id', assetId)) return { success: false, error: 'not_authorized' };
    const found = await resolveAssetPath(assetId, fileExt);
    return found ? { success: true, ...found } : { success: false };
  }

  return {
    ...rows,
    saveItem,
    downloadOnlineItem,
    resolveOwnedAsset,

    deleteItem: (userId: string, id: string, info: ItemFileInfo) => removeItems(userId, [{ ...info, id }]),

    /** Deletes the library of a deleted account. */
    async deleteAll(userId: string): Promise<void> {
      // `getAll` also returns online items and kinds that the lists hide, so their rows and files
      // go as well.
      const items = rows.getAll(userId).items.map(({ id, assetId, fileExt }) => {
        return { id, asset_id: assetId ?? null, file_ext: fileExt ?? null, user_id: userId };
      });
      await removeItems(userId, items);
      rows.deleteFolders(userId);
      await rows.save();
    },

    /** Runs once per user and run of the program. */
    async cleanupUnsupportedLocalItems(userId: string): Promise<{ deleted: number }> {
      if (cleanedUsers.has(userId)) return { deleted: 0 };
      const refused = rows.listOwnLocalRows(userId).filter((row) => !isSupportedLibraryItem(row));
      if (refused.length) {
        await removeItems(userId, refused as unknown as (ItemFileInfo & { id: string })[]);
        const { length } = refused;
        console.log('[libraryService.cleanupUnsupportedLocalItems] deleted %d legacy local items', length);
      }
      cleanedUsers.add(userId);
      return { deleted: refused.length };
    },

    async readThumb(userId: string, itemId: string, withBytes: boolean): Promise<LibraryFile | Missing> {
      const item = rows.getItemFileInfo(itemId);
      if (!item) return { success: false, error: 'not_found' };
      if (item.user_id !== userId) return { success: false, error: 'not_authorized' };
      const file = thumbFile(itemId);
      return file && (await files.exists(file)) ? payloadOf(file, '.png', withBytes) : { success: false };
    },
    async readAsset(userId: string, asset: AssetRequest, withBytes: boolean): Promise<LibraryFile | Missing> {
      const found = await resolveOwnedAsset(userId, asset);
      return found.success ? payloadOf(found.filePath, found.ext, withBytes) : found;
    },

    // Looks only at local items with an asset. Of 10 items, 7 of them such and 2 of those without
    // a file in the searched folders, `count` is 2 and `totalCount` 7.
    async scanBrokenItems(userId: string): Promise<{ brokenIds: string[]; count: number; totalCount: number }> {
      const items = rows.getAll(userId).items.filter(({ source, assetId }) => source === 'local' && assetId);
      const brokenIds: string[] = [];
      for (const { id, assetId, fileExt } of items) if (!(await resolveAssetPath(assetId, fileExt))) brokenIds.push(id);
      return { brokenIds, count: brokenIds.length, totalCount: items.length };
    },
  };
}

/** Reads missing details from the file itself. `isForeign` means that the file belongs only to other accounts. */
async function withFileFacts(
  userId: string,
  item: NewLibraryItem,
  given: string | null | undefined,
): Promise<{ item: NewLibraryItem; source: string | null; isForeign?: boolean }> {
  if (!item.assetId) return { item, source: null };
  const own = given ? await keepable(given) : null;
  // The folders are searched only if the user gave no usable file. A hit there doesn't show whose
  // file it is, so the owner is checked next.
  const found = own ? null : await resolveAssetPath(item.assetId, item.fileExt);
  if (found && !(await isAssetOwner(userId, item.assetId))) return { item, source: null, isForeign: true };
  const source = own ?? found?.filePath ?? null;
  // The extension of a file that was found wins, because the search may hit `a1.webp` although the
  // item says `.png`, and the copy must keep the extension of its source.
  const fileExt = found?.ext || item.fileExt || (own && files.extname(own)) || null;
  const mimeType = item.mimeType || (fileExt && extToMime(fileExt));
  const fileName = item.fileName || (fileExt && `${item.assetId}${fileExt}`);
  return { item: { ...item, fileExt, mimeType, fileName }, source };
}

/** A window can name any path. Otherwise it could have any file of this computer copied, and then read the copy. */
async function keepable(path: string): Promise<string | null> {
  const isAllowed = isChosenFile(path) && isSupportedLibraryItem({ fileExt: files.extname(path) });
  // `lstat` doesn't follow symbolic links, so a link isn't a regular file and is refused, as are
  // folders. A path that can't be read gives null.
  const status = isAllowed ? await files.lstat(path).catch(() => null) : null;
  return status?.isFile() ? path : null;
}

/** The columns that both ways of adding an item fill in. */
function rowOf(userId: string, item: NewLibraryItem): SqlRow {
  if (!item.name) throw codedError('library_item_name_required');
  // Also turns 0 and empty text into null, so a width of 0 is stored as unknown.
  const filled = (value: SqlValue | undefined) => value || null;
  return {
    id: item.id,
    name: item.name.normalize('NFC'),
    user_id: userId,
    asset_id: filled(item.assetId),
    file_name: filled(item.fileName),
    file_ext: filled(item.fileExt),
    mime_type: filled(item.mimeType),
    file_size: filled(item.fileSize),
    category: filled(item.category),
    width: filled(item.width),
    height: filled(item.height),
    tags: JSON.stringify(item.tags ?? []),
  };
}

async function payloadOf(filePath: string, ext: string, withBytes: boolean): Promise<LibraryFile> {
  const buffer = withBytes ? new Uint8Array(await files.readFile(filePath)) : undefined;
  const mimeType = extToMime(ext);
  // `??` keeps the 0 of an empty file that was read. Without bytes the size comes from `stat`, and
  // the answer has no `buffer` key.
  const size = buffer?.length ?? (await files.stat(filePath)).size;
  const url = files.toFileUrl(filePath);
  return { success: true, filePath, url, ext, mimeType, contentType: mimeType, size, ...(buffer && { buffer }) };
}

/**
 * The library operations for windows. Every request belongs to the signed-in account, and every row to its owner.
 * Errors that a screen shows are returned as answers; those about accounts and owners are thrown.
 */
import { privateTempFolder } from '../../../desktop/application/privateFolder.ts';
import type { AppWindow, ChannelEvent } from '../../../desktop/contract.ts';
import type { LibraryCalls, LibraryEvents } from '../../../shared/channels/library.ts';
import { codedError, messageOf } from '../../../shared/errors/codedError.ts';
import { isSupportedLibraryItem, normalizeLibraryItemForSave } from '../../../shared/library/libraryTypePolicy.ts';
import { sendEvent } from '../../bridge/channels.ts';
import { durableFiles } from '../../utils/durableFiles.ts';
import {
  softDeleteLocalLibraryItemAssetReference,
  syncLocalLibraryAssetReferences,
  upsertLocalLibraryItemAssetReference,
} from '../assetLifecycle/libraryAssetReferenceService.ts';
import type { DialogHost } from '../file/downloadSaveService.ts';
import { localFileStorageService as files } from '../storage/localFileStorageService.ts';
import { type BoardCanvasTransferRelay, normalizeBoardCanvasTransferRequestId } from './boardCanvasTransferRelay.ts';
import { importLibraryAsset } from './libraryAssetImport.ts';
import { exportLibraryFile } from './libraryExport.ts';
import { isSafeName } from './libraryFiles.ts';
import { logLibraryPerf, now } from './libraryPerf.ts';
import { withReferences } from './libraryReferences.ts';
import type { LibraryAddition, LibraryRepository } from './libraryRepository.ts';

/**
 * The user and the main window are passed as functions and asked for during each request, so a new
 * sign-in or a reopened window takes effect without building the operations again.
 */
export interface LibraryCoordinatorParts {
  repository: LibraryRepository;
  currentUser: () => string | null;
  getMainWindow: () => AppWindow | null;
  notifyLibraryWindow: (change?: LibraryEvents['library:data-changed']) => void;
  relay: BoardCanvasTransferRelay;
  host: DialogHost;
}

/**
 * These channels have no handler in this object. A new channel in LibraryCalls must either get a
 * handler below or be listed here, otherwise the returned object no longer fits LibraryOperations
 * and the type check fails.
 */
type ItemChannel = Exclude<
  keyof LibraryCalls,
  | 'open-library-window'
  | 'library:take-pending-tab'
  | 'library:open-project'
  | 'library:project-catalog'
  | 'library:open-page-document'
  | 'library:page-document-ready'
  | 'library:open-slide-document'
  | 'library:close-document'
  | 'library:keep-document-open'
>;

export type LibraryOperations = {
  [Name in ItemChannel]: (
    argument: LibraryCalls[Name]['argument'],
    event: ChannelEvent,
  ) => Promise<LibraryCalls[Name]['answer']>;
};

/** The folder from which SketchUp imports models. */
const HAND_OFF_FOLDER = 'tarvexboard_lib';

/**
 * Handlers that change an existing row follow one order: find the user, check the owner of each
 * row named in the request, change the data, then tell the library window. The owner checks throw,
 * so a refused request changes nothing.
 */
export function createLibraryCoordinator(parts: LibraryCoordinatorParts): LibraryOperations {
  const { repository: library, getMainWindow, notifyLibraryWindow, relay, host } = parts;

  function requireUser(): string {
    const userId = parts.currentUser();
    if (!userId) throw codedError('not_authenticated');
    return userId;
  }

  /** Removes unsupported items first, so that lists never contain any. */
  async function requireUserAfterCleanup(): Promise<string> {
    // The id is taken before the wait and returned after it, so the cleanup and the list that
    // follows concern the same user even if the account changes in between.
    const userId = requireUser();
    await library.cleanupUnsupportedLocalItems(userId);
    return userId;
  }

  // A row whose user_id is null belongs to nobody here and is refused like a row of another user.
  // The row is returned without null in its type, so callers can use it directly.
  function assertOwner<Row extends { user_id: string | null }>(row: Row | null, userId: string): Row {
    if (!row) throw codedError('not_found');
    if (row.user_id !== userId) throw codedError('not_authorized');
    return row;
  }

  // No folder id means "not in a folder", which needs no check and gives null.
  const assertFolder = (folderId: string | null | undefined, userId: string) =>
    folderId ? assertOwner(library.getFolderOwner(folderId), userId) : null;

  // Saving comes before the notice, so a failed save rejects the request and the window is not
  // told of a change that was not stored.
  async function written(): Promise<{ success: true }> {
    await library.save();
    notifyLibraryWindow();
    return { success: true };
  }

  // Saving an item and downloading one share these steps and differ just in the store function and
  // the fallback path.
  async function add(
    context: string,
    userId: string,
    addition: LibraryAddition,
    path: string | null | undefined,
    store: (addition: LibraryAddition) => ReturnType<LibraryRepository['saveItem']>,
  ): Promise<LibraryCalls['library:save-item']['answer']> {
    // The item's own path wins over the fallback, and an empty one counts as missing: with
    // item.path "" and the fallback "/a/chair.fbx", the item gets "/a/chair.fbx". This must happen
    // before the type check, which judges the completed item.
    const item = normalizeLibraryItemForSave({ ...addition.item, path: addition.item.path || path || null });
    if (!isSupportedLibraryItem(item)) {
      return { success: false, reason: 'unsupported_type', error: 'unsupported_library_item_type' };
    }
    // The store function receives the normalized item, not the one from the request. If it
    // refuses, for example because of a duplicate, its answer is passed on with no notice and no
    // asset reference.
    const stored = await store({ ...addition, item });
    if (!stored.success) return stored;
    notifyLibraryWindow();
    return {
      success: true,
      ...(await withReferences(context, upsertLocalLibraryItemAssetReference({ userId, item }))),
    };
  }

  return {
    async 'library:get-all'() {
      const startedAt = now();
      const userId = await requireUserAfterCleanup();
      const { folders, items } = library.getAll(userId);
      // The references are synced from the full list of the user's items, which the paged list
      // below could not provide.
      const references = await withReferences('local-get-all', syncLocalLibraryAssetReferences({ userId, items }));
      logLibraryPerf('local-get-all', startedAt, { folders: folders.length, items: items.length });
      return { folders, items, ...references };
    },
    async 'library:list-folders'() {
      return { folders: library.listFolders(await requireUserAfterCleanup()) };
    },
    async 'library:item-counts'() {
      return library.getItemCounts(await requireUserAfterCleanup());
    },
    async 'library:list-items'(request) {
      const startedAt = now();
      const page = library.listItems(await requireUserAfterCleanup(), request);
      const { items, total, limit, offset, hasMore } = page;
      logLibraryPerf('local-list-items', startedAt, { offset, limit, items: items.length, total, hasMore });
      return page;
    },

    async 'library:save-item'(request, { sender }) {
      const userId = requireUser();
      const { item, thumbnailBuffer, srcAssetPath } = request;
      // If the window states an expected user, even null, it must be the signed-in one.
      if (Object.hasOwn(request, 'expectedUserId') && request.expectedUserId !== userId) {
        throw codedError('library_account_scope_changed');
      }
      // The target folder is checked before anything is stored, so an item cannot end up in a
      // folder of another user.
      assertFolder(item.folderId, userId);
      const answer = await add('local-save-item', userId, { item, thumbnailBuffer }, srcAssetPath, (addition) =>
        library.saveItem(userId, { ...addition, srcAssetPath }),
      );
      // The library window may be about to delete this item. It handles its own additions itself.
      const isAddedAgain = !answer.success && answer.duplicate && sender === getMainWindow()?.page;
      // A duplicate is not stored, so the shared steps sent no notice for it, and this is the one
      // the library window gets.
      if (isAddedAgain && item.assetId) notifyLibraryWindow({ addedAgain: item.assetId });
      return answer;
    },
    async 'library:download-online-item'({ item, thumbnailBuffer }) {
      const userId = requireUser();
      // The download address serves as the path when the item has none, so the type check still
      // has something to judge.
      return add('local-download-online-item', userId, { item, thumbnailBuffer }, item.downloadUrl, (addition) =>
        library.downloadOnlineItem(userId, addition),
      );
    },

    async 'library:add-folder'(folder) {
      library.addFolder(requireUser(), folder);
      return written();
    },
    async 'library:rename-folder'({ id, name }) {
      const userId = requireUser();
      assertFolder(id, userId);
      library.rename('library_folders', userId, id, name);
      return written();
    },
    async 'library:delete-folder'(folderId) {
      const userId = requireUser();
      // Unlike the optional folder of an item, this id is required, so even an empty one goes
      // through the lookup instead of being skipped.
      assertOwner(library.getFolderOwner(folderId), userId);
      library.deleteFolder(userId, folderId);
      return written();
    },
    async 'library:rename-item'({ id, name }) {
      const userId = requireUser();
      assertOwner(library.getItemOwner(id), userId);
      library.rename('library_items', userId, id, name);
      return written();
    },
    async 'library:move-item'({ itemId, folderId }) {
      const userId = requireUser();
      assertOwner(library.getItemOwner(itemId), userId);
      // An item can be moved out of its folder with an empty folder id, which passes this check.
      assertFolder(folderId, userId);
      library.moveItem(userId, itemId, folderId);
      return written();
    },
    async 'library:set-favorite'({ itemId, value }) {
      const userId = requireUser();
      assertOwner(library.getItemOwner(itemId), userId);
      library.setFavorite(userId, itemId, Boolean(value));
      return written();
    },
    async 'library:delete-item'(itemId) {
      const userId = requireUser();
      // The arguments are evaluated first, so the owner is checked before the deletion starts. The
      // same row also gives the deletion its file details.
      await library.deleteItem(userId, itemId, assertOwner(library.getItemFileInfo(itemId), userId));
      notifyLibraryWindow();
      // The reference is released after the deletion has succeeded; if that throws, the reference
      // stays with the item.
      const released = softDeleteLocalLibraryItemAssetReference({ userId, itemId });
      return { success: true, ...(await withReferences('local-delete-item', released)) };
    },

    async 'library:read-thumb'(request) {
      // A plain string is the item id alone. It leaves returnBuffer undefined, which counts as a
      // wish for the bytes, as does any value but false.
      const { itemId, returnBuffer } = typeof request === 'string' ? { itemId: request } : request;
      return library.readThumb(requireUser(), itemId, returnBuffer !== false);
    },
    async 'library:get-asset-path'(assetId) {
      const found = await library.resolveOwnedAsset(requireUser(), { assetId });
      return found.success ? { success: true, filePath: found.filePath, ext: found.ext } : found;
    },
    async 'library:read-asset'(request) {
      const startedAt = now();
      const userId = requireUser();
      const { importToBoard, returnBuffer } = request;
      const read = (withBytes: boolean) => library.readAsset(userId, request, withBytes);
      // The import needs the bytes to find the real format, so it reads them even if the request
      // has returnBuffer set to false.
      if (importToBoard === true) return importLibraryAsset(request, userId, () => read(true));
      const file = await read(returnBuffer !== false);
      logLibraryPerf('local-read-asset', startedAt, { returnBuffer, success: file.success });
      return file;
    },
    async 'library:export-item'(request, event) {
      // The location comes from the lookup for this user, so the export gets a path that was
      // resolved here and not one from the window.
      const found = await library.resolveOwnedAsset(requireUser(), request);
      return found.success ? exportLibraryFile(found, request, event, host) : found;
    },
    async 'library:scan-broken-items'() {
      return library.scanBrokenItems(requireUser());
    },
    async 'library:write-temp-glb'({ assetId, buffer }) {
      requireUser();
      // The id becomes a file name, so it is checked before a path is built from it.
      if (!isSafeName(assetId)) return null;
      try {
        const file = files.join(privateTempFolder(HAND_OFF_FOLDER), `${assetId}.glb`);
        // The name depends on the id alone: "chair" gives "chair.glb", and passing on the same
        // model again replaces the earlier file.
        await durableFiles.replace(file, buffer);
        return file;
      } catch {
        return null; // The window then says that the model could not be passed on.
      }
    },

    /** Sends the stored record to the board, never the one from the window. */
    async 'library:send-to-board'(request, { sender }) {
      const userId = requireUser();
      // This check tells a missing item from one of another user; the full record is loaded
      // afterwards.
      assertOwner(library.getItemOwner(request.id), userId);
      const item = library.getOwnedItem(userId, request.id);
      if (!item) throw codedError('not_found');
      const requestId = normalizeBoardCanvasTransferRequestId(request.boardTransferRequestId);
      const main = getMainWindow();
      if (!main) return { success: false, error: 'Main window not found' };
      // The timeout ends with the start message, because a video is uploaded before it is placed, which can take
      // minutes.
      const transfer = { source: sender, target: main.page, handoffStartGuard: true };
      // The transfer is registered before the event goes out, so the relay already knows the id
      // when the board responds. Without a request id the relay is left out and the item is still
      // sent. A rejected id stops here, before the board hears of it.
      if (requestId && !relay.registerPendingBoardCanvasTransfer(requestId, transfer)) {
        return { success: false, error: 'board_import_request_rejected' };
      }
      try {
        sendEvent(main.page, 'library:add-to-canvas', {
          ...item,
          ...(request._openInThreeDGenerator === true && { _openInThreeDGenerator: true }),
          ...(request._suppressSystemToast === true && { _suppressSystemToast: true }),
          ...(requestId && { boardTransferRequestId: requestId }),
        });
      } catch (error) {
        // The board never got the event, so the registered transfer is withdrawn instead of
        // staying pending.
        if (requestId) relay.cancelPendingBoardCanvasTransfer(requestId);
        return { success: false, error: messageOf(error) || 'board_import_dispatch_failed' };
      }
      // Success means that the event was sent, not that the board has placed the item.
      main.focus();
      return { success: true, ...(requestId && { requestId }) };
    },
  };
}

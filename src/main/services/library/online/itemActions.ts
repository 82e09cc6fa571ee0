/** Actions for an online item: place it on a board, use it as a reference, or save its file. */
import type { AppWindow, ChannelEvent } from '../../../../desktop/contract.ts';
import type { OnlineItemForBoard, OnlineLibraryCalls } from '../../../../shared/channels/onlineLibrary.ts';
import { codedError, messageOf } from '../../../../shared/errors/codedError.ts';
import { cleanFileStem } from '../../../../shared/files/fileNames.ts';
import { isRecord, textOf } from '../../../../shared/records/looseValues.ts';
import { sendEvent } from '../../../bridge/channels.ts';
import { prepareImageDownload } from '../../file/downloadImageFormat.ts';
import type { DialogHost } from '../../file/downloadSaveService.ts';
import { rememberChosenFiles } from '../../file/localFileAccess.ts';
import { saveAtomically } from '../../file/saveAtomically.ts';
import { localFileStorageService as files } from '../../storage/localFileStorageService.ts';
import { type BoardCanvasTransferRelay, normalizeBoardCanvasTransferRequestId } from '../boardCanvasTransferRelay.ts';
import type { requireBoardImportTarget } from './boardImportTarget.ts';
import { createMaterializer, type MaterializeParts } from './materialize.ts';
import { getExtensionFromKey } from './mediaCache.ts';
import { isAllowedOnlineMediaKey, storedUrlToR2Key } from './mediaKeys.ts';
import type { OnlineCounter, OnlineLibraryServerClient } from './onlineLibraryServerClient.ts';
import { mediaFailure } from './publicMediaFetch.ts';

type Call<Name extends keyof OnlineLibraryCalls> = OnlineLibraryCalls[Name];

export interface OnlineItemActionsParts extends MaterializeParts {
  client: Pick<OnlineLibraryServerClient, 'incrementItemCounter'>;
  relay: BoardCanvasTransferRelay;
  getMainWindow: () => AppWindow | null;
  host: DialogHost;
  requireTarget: typeof requireBoardImportTarget;
}

export function createOnlineItemActions(parts: OnlineItemActionsParts) {
  const { reads, fetchMedia, client, relay, getMainWindow, host, requireTarget, currentUser } = parts;
  // The materializer receives the same parts, so it shares the reads and the media fetcher with
  // the download below.
  const materializer = createMaterializer(parts);

  /** Ignores errors, because the counters only help to sort the catalog. */
  async function incrementItemCounterBestEffort(itemId: string, counterName: OnlineCounter): Promise<void> {
    // The promise resolves even if the request fails, so callers can await it without handling
    // errors. They still wait until the request has settled.
    await client
      .incrementItemCounter({ itemId, counterName })
      .catch((error) => console.warn(`[onlineLibrary] ${counterName} increment failed:`, messageOf(error)));
  }

  return {
    // Checks the board, materializes the item and hands it to the main window. A refused board
    // rejects the call, while problems with the main window or the relay are returned as `success:
    // false`.
    async copyItemToBoard(
      request: Call<'online-library:copy-to-board'>['argument'],
      { sender }: Pick<ChannelEvent, 'sender'>,
    ): Promise<Call<'online-library:copy-to-board'>['answer']> {
      // This comes first, so that nothing is materialized for a board that is refused.
      const target = await requireTarget(request, currentUser());
      const requestId = normalizeBoardCanvasTransferRequestId(request.boardTransferRequestId);
      const made = await materializer.materializeItem(textOf(request.itemId));
      const { itemId, assetId, mimeType, fileExt, name, assetType, materialSize, usedCacheFallback } = made;
      // An item that came from the cache fallback is not counted. Both ways of sending below use
      // this function, so the rule holds for each of them.
      const countCopy = () => (usedCacheFallback ? undefined : incrementItemCounterBestEffort(itemId, 'copy_count'));
      // The board and user ids come from the checked target, not from the raw request. A drop
      // position is passed on only if both coordinates are finite numbers, and only `x` and `y`
      // are copied from it.
      const record: OnlineItemForBoard = {
        itemId,
        assetId,
        mimeType,
        fileExt,
        name,
        assetType,
        materialSize,
        ...(isPoint(request.dropPos) && { dropPos: { x: request.dropPos.x, y: request.dropPos.y } }),
        expectedBoardId: target.boardId,
        expectedUserId: target.userId,
        ...(request.suppressSystemToast === true && { _suppressSystemToast: true }),
        ...(requestId && { boardTransferRequestId: requestId }),
      };
      // Looked up only after the waits above, because the main window may have closed in the
      // meantime.
      const main = getMainWindow();
      if (!main) return { success: false, error: 'Main window not found' };
      // Without a request id, no result can be matched to this copy. It is therefore counted as
      // soon as the event is sent.
      if (!requestId) {
        sendEvent(main.page, 'online-library:add-to-canvas', record);
        await countCopy();
        return { success: true, assetId, mimeType, fileExt };
      }
      const transfer = {
        source: sender,
        target: main.page,
        // Don't count a copy that the board refused.
        onResult: ({ success }: { success: boolean }) => (success ? countCopy() : undefined),
      };
      // Register before sending. Otherwise the board's result could arrive while the relay doesn't
      // know the id yet. If the relay refuses the registration, nothing is sent.
      if (!relay.registerPendingBoardCanvasTransfer(requestId, transfer)) {
        return { success: false, error: 'board_import_request_rejected' };
      }
      try {
        sendEvent(main.page, 'online-library:add-to-canvas', record);
      } catch (error) {
        // The main window never got the event, so no result will come for this id and the
        // registration has to go.
        relay.cancelPendingBoardCanvasTransfer(requestId);
        return { success: false, error: messageOf(error) || 'board_import_dispatch_failed' };
      }
      // Success means here that the item was sent. Whether the board accepted it is reported later
      // through the relay.
      return { success: true, assetId, mimeType, fileExt, requestId };
    },

    async materializeReference({
      itemId,
      updatedAt,
      incrementCopyCount,
    }: Call<'online-library:materialize-reference'>['argument']): Promise<
      Call<'online-library:materialize-reference'>['answer']
    > {
      const made = await materializer.findReference(textOf(itemId), updatedAt);
      // Only an explicit `false` turns the counter off. A request that leaves the option out is
      // counted.
      if (incrementCopyCount !== false && !made.usedCacheFallback)
        await incrementItemCounterBestEffort(made.itemId, 'copy_count');
      const { assetId, mimeType, fileExt, sourceUrlKind, reused } = made;
      return {
        success: true,
        assetId,
        mimeType,
        fileExt,
        itemId: made.itemId,
        sourceUrlKind,
        reused,
        ...(made.updatedAt && { updatedAt: made.updatedAt }),
      };
    },

    // Fetches the file first and asks for the location afterwards, because the suggested name
    // depends on the fetched data. A missing file, a refused key and a canceled dialog return
    // `saved: false`, whereas a failed fetch throws.
    async downloadFile(
      { itemId }: Call<'online-library:download-file'>['argument'],
      { sender }: Pick<ChannelEvent, 'sender'>,
    ): Promise<Call<'online-library:download-file'>['answer']> {
      const id = textOf(itemId);
      if (!id) throw codedError('itemId required');
      const { item, source } = await reads.detail({ id });
      if (!item.fileUrl) return { saved: false, reason: 'no_file' };
      const key = storedUrlToR2Key(item.fileUrl);
      // Both checks come before the fetch, so an address that gives no key or a key that isn't
      // allowed is never requested.
      if (!key || !isAllowedOnlineMediaKey(key)) return { saved: false, reason: 'invalid_key' };
      const fetched = await fetchMedia(key, { updatedAt: item.updatedAt });
      if (!fetched.ok) throw mediaFailure(fetched.error);

      const name = offeredName(parts.nameOf(item), key);
      // The preparation returns both the bytes and the name. Use these two together from here on,
      // because the dialog's extension is taken from `defaultName` and has to fit the bytes that
      // are written.
      const { resolved, defaultName } = await prepareImageDownload({ buffer: fetched.buffer }, name);
      // Drops the dot, since the dialog filter gets `png` and not `.png`. A name without an
      // extension gives an empty text, which selects the filter for all files.
      const extension = files.extname(defaultName).slice(1);
      const target = await host.dialogs.save({
        window: host.windows.fromPage(sender),
        defaultPath: defaultName,
        filters: [extension ? { name: 'File', extensions: [extension] } : { name: 'All Files', extensions: ['*'] }],
      });
      if (!target) return { saved: false };
      await saveAtomically(target, resolved);
      // Reached only after the file is written: if saving throws, the path is not remembered and
      // the download is not counted.
      rememberChosenFiles(target);
      // Details from any other source than `remote` don't raise the counter.
      if (source === 'remote') await incrementItemCounterBestEffort(id, 'download_count');
      return { saved: true, filePath: target };
    },
  };
}

/** Uses the name of the item, because keys often contain only an id. */
function offeredName(name: string, key: string): string {
  // If cleaning leaves nothing of the name, the last part of the key is offered instead, for
  // example `7.png` for `items/7.png`.
  const plain = cleanFileStem(name);
  return plain ? `${plain}${getExtensionFromKey(key)}` : files.basename(key);
}

function isPoint(value: unknown): value is { x: number; y: number } {
  // `Number.isFinite` doesn't convert, so numeric strings such as `"12"` are refused along with
  // NaN and infinity.
  return isRecord(value) && Number.isFinite(value.x) && Number.isFinite(value.y);
}

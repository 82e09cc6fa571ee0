/** The channels for the account's assets. The account scope always comes from this process, never from a window. */
import type { AppWindow, Desktop } from '../../../desktop/contract.ts';
import type { AssetSaveRequest } from '../../../shared/channels/asset.ts';
import type { AssetLocalFirstStartResult } from '../../../shared/channels/assetLocalFirst.ts';
import { IPC_CHANNELS } from '../../../shared/constants/ipcChannels.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import { MAX_ASSET_BYTES } from '../../../shared/limits.ts';
import type { AppChannels } from '../../bridge/channels.ts';
import { registerTeamAssetHandlers } from '../teamAssets/index.ts';
import { assetStorePorts } from './assets/assetStorePorts.ts';
import { materializeSharedAssetsToBoard } from './assets/boards/boardAssetMaterializeMainService.ts';
import { getBoardThumbnailStore } from './assets/boards/boardThumbnailStore.ts';
import { createAssetDownloads } from './assets/read/assetDownloads.ts';
import { repairAssetCache } from './assets/read/assetHealthRepairService.ts';
import { loadAssetTimed } from './assets/read/assetLoad.ts';
import { repairHistoryAssetCache } from './assets/read/historyAssetRepair.ts';
import { createMediaStreams } from './assets/read/mediaStreams.ts';
import { assetExists, copyExternalImage, deleteLocalAssetCache } from './assets/save/assetMirror.ts';
import { getAssetReferenceUsage } from './assets/save/assetReferenceUsageServerClient.ts';
import { saveAsset } from './assets/save/assetSave.ts';
import { captureRequiredAssetIpcAccountScope } from './assets/save/assetWriteAccountGuard.ts';
import { scheduleAbortedBoardImportAssetsForCurrentAccount } from './assets/save/createdAssetCleanup.ts';
import { releaseDraftNormalizedReferences } from './assets/save/draftReferences.ts';
import { cloneSharedAssetToAccount } from './assets/save/sharedAssetClone.ts';
import { awaitUpload } from './assets/upload/assetBackgroundUploads.ts';
import { readChosenFile } from './localFileAccess.ts';
import type { AssetLocalFirstUploadCoordinator } from './localFirst/assetLocalFirstUploadCoordinator.ts';
import { captureAssetLocalFirstRoute, createLocalFirstPageWatch } from './localFirst/localFirstRoutes.ts';

const { ASSET } = IPC_CHANNELS;

export interface AssetHandlerOptions {
  coordinator: AssetLocalFirstUploadCoordinator;
  /**
   * This is a function and not a window, so the code that needs the window asks at that moment and
   * has to handle null.
   */
  getMainWindow: () => AppWindow | null;
  schemes: Desktop['schemes'];
  env?: NodeJS.ProcessEnv;
}

/**
 * Connects the asset channels to the modules that do their work. The coordinator goes only to the
 * local-first handlers, and env only to the team handlers. Requests that act for an account mostly
 * pass through ofAccount first, so the module behind the channel receives a scope captured here
 * together with a trimmed user id.
 */
export function registerAssetHandlers(
  channels: AppChannels,
  { coordinator, getMainWindow, schemes, env = process.env }: AssetHandlerOptions,
): void {
  registerTeamAssetHandlers(channels, { getMainWindow, env });
  registerLocalFirstHandlers(channels, coordinator);

  channels.handle(ASSET.SAVE, save);
  channels.handle(ASSET.AWAIT_BACKGROUND_UPLOAD, async ({ expectedUserId: userId, assetId }) => {
    // Missing ids and ids of only spaces are refused here, so the trimmed values below can't be
    // empty.
    if (!userId?.trim() || !assetId?.trim()) throw codedError('asset_background_upload_input_invalid');
    // The returned scope is not used. The call comes before the wait, so if it throws, the wait
    // never starts.
    captureRequiredAssetIpcAccountScope(userId);
    await awaitUpload(userId.trim(), assetId.trim());
    return { ok: true };
  });
  channels.handle(ASSET.COPY_EXTERNAL_IMAGE, (request) => copyExternalImage(ofAccount(request)));
  channels.handle(ASSET.CLONE_SHARED_TO_ACCOUNT, (request) => cloneSharedAssetToAccount(ofAccount(request)));
  channels.handle(ASSET.MATERIALIZE_SHARED_TO_BOARD, (request) => materializeSharedAssetsToBoard(ofAccount(request)));

  // Created once for each registration, so all load requests offer their downloads through the
  // same object.
  const downloads = createAssetDownloads({ schemes });
  channels.handle(ASSET.LOAD, (request) => loadAssetTimed(request, downloads.offer));
  const thumbnails = getBoardThumbnailStore();
  channels.handle(ASSET.THUMBNAIL_READ, thumbnails.read);
  channels.handle(ASSET.THUMBNAIL_WRITE, thumbnails.write);
  channels.handle(ASSET.THUMBNAIL_DISCARD, thumbnails.discard);
  channels.handle(ASSET.EXISTS, assetExists);
  const media = createMediaStreams({ schemes });
  // The async wrapper turns an error that addressOf throws at once into a rejected promise.
  channels.handle(ASSET.MEDIA_ADDRESS, async (request) => media.addressOf(request));
  channels.handle(ASSET.DELETE, deleteLocalAssetCache);
  channels.handle(ASSET.GET_REFERENCE_USAGE, getAssetReferenceUsage);
  // A handler also receives the event as its second argument. The arrow function passes on the
  // request alone.
  channels.handle(ASSET.REPAIR_CACHE, (request) => repairAssetCache(request));
  channels.handle(ASSET.REPAIR_HISTORY_CACHE, (request) => repairHistoryAssetCache(request));
  channels.handle(ASSET.SCHEDULE_ABORTED_BOARD_IMPORT_ASSETS, scheduleAbortedBoardImportAssetsForCurrentAccount);
  channels.handle(ASSET.RELEASE_DRAFT_NORMALIZED_REFERENCES, releaseDraftNormalizedReferences);
}

/** Copies only the fields that a window may set, so not the raw bytes or the size limit. */
async function save(request: AssetSaveRequest) {
  const startedAt = performance.now();
  const { base64Data, mimeType, storageFormatRole, remoteUpload, includeRemoteMetadata, returnResult } = request;
  // A missing id and an id of only spaces both become null, which selects the save without an
  // account scope below.
  const expectedUserId = request.expectedUserId?.trim() || null;
  const saved = await saveAsset({
    base64Data,
    mimeType,
    storageFormatRole,
    remoteUpload,
    includeRemoteMetadata,
    returnResult,
    expectedUserId,
    draftReferenceMarker: request.draftReferenceMarker,
    // A save while nobody is signed in belongs to no account and has no user id.
    expectedAccountScope: expectedUserId ? captureRequiredAssetIpcAccountScope(expectedUserId) : null,
  });
  // A save that throws leaves no timing record. The size is counted in base64 characters, not
  // bytes: 4 characters stand for 3 bytes. Until the ports are bound at startup, note does
  // nothing.
  assetStorePorts.imageEditorTiming.note({
    kind: 'asset.save',
    ms: performance.now() - startedAt,
    base64Chars: base64Data?.length ?? 0,
    timingsMs: saved.timingsMs,
  });
  return saved;
}

/**
 * Registers the channels for uploads that the coordinator manages. Start, resume and retry share
 * one page watch and pass the sender of their event to it, before the coordinator takes the
 * operation on.
 */
function registerLocalFirstHandlers(channels: AppChannels, coordinator: AssetLocalFirstUploadCoordinator): void {
  const watch = createLocalFirstPageWatch(coordinator);

  channels.handle(ASSET.SAVE_LOCAL_FIRST_START, async (request, event) => {
    // The account scope and the route are captured before the first await. Reading a large file
    // takes time, and the operation must belong to the account and page that asked for it, not to
    // those present when the file has been read.
    const start = ofAccount(request);
    const route = captureAssetLocalFirstRoute(event);
    watch(event.sender);
    const bytes = 'filePath' in start ? await readChosenFile(start.filePath, MAX_ASSET_BYTES) : start.bytes;
    // Bytes from a file and bytes sent by the window go through the same check, so the coordinator
    // never starts with an empty or oversized asset.
    if (!isAssetSized(bytes)) throw codedError('asset_local_first_bytes_invalid');
    return coordinator.start({ ...start, bytes }, route);
  });
  channels.handle(ASSET.LOCAL_FIRST_LIST, (request) => coordinator.listRecoverable(ofAccount(request)));
  // Resume and retry differ only in the coordinator method. The methods are taken from their
  // object here and called without it, so they must not rely on "this".
  for (const [channel, takeOver] of [
    [ASSET.LOCAL_FIRST_RESUME, coordinator.resume],
    [ASSET.LOCAL_FIRST_RETRY, coordinator.retry],
  ] as const) {
    channels.handle(channel, async (request, event) => {
      const operation = ofAccount(request);
      const route = captureAssetLocalFirstRoute(event);
      watch(event.sender);
      const answer = await takeOver(operation, route);
      // A window that sets withoutBytes accepts an answer without bytes or a final result, so the
      // check is skipped for it.
      return request.withoutBytes ? answer : requireRecovered(answer);
    });
  }
  channels.handle(ASSET.LOCAL_FIRST_UPDATE_GEOMETRY, (request) => coordinator.updateGeometry(ofAccount(request)));
  channels.handle(ASSET.LOCAL_FIRST_PROMOTION_INTENT, (request) => coordinator.markPromotionIntent(ofAccount(request)));
  channels.handle(ASSET.LOCAL_FIRST_REMOVE, (request) => coordinator.tombstone(ofAccount(request)));
  channels.handle(ASSET.LOCAL_FIRST_ACK, (request, event) =>
    coordinator.acknowledge(request, captureAssetLocalFirstRoute(event)),
  );
}

/**
 * Adds the account scope to a request. The new fields come after the spread, so they replace
 * fields of the same name that a window has sent. Changing this order would let the window choose
 * its own scope.
 */
function ofAccount<Request extends { expectedUserId: string }>(request: Request) {
  const expectedAccountScope = captureRequiredAssetIpcAccountScope(request.expectedUserId);
  return { ...request, expectedUserId: request.expectedUserId.trim(), expectedAccountScope };
}

/**
 * Accepts 1 to MAX_ASSET_BYTES bytes, both included. A Buffer passes because it is a Uint8Array,
 * but a plain array or an ArrayBuffer doesn't.
 */
function isAssetSized(bytes: unknown): boolean {
  return bytes instanceof Uint8Array && bytes.length >= 1 && bytes.length <= MAX_ASSET_BYTES;
}

/** The window needs either the bytes or the result of the upload. Throws if the answer contains neither. */
function requireRecovered(answer: AssetLocalFirstStartResult): AssetLocalFirstStartResult {
  if (!answer.bytes && !answer.terminal) throw codedError('asset_local_first_recovery_bytes_invalid');
  return answer;
}

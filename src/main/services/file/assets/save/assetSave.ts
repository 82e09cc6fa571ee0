/** Saves bytes as an asset: first the local file, then the copy in the object store. */
import { randomUUID } from 'node:crypto';
import { codedError, codeOf, messageOf } from '../../../../../shared/errors/codedError.ts';
import { localFileStorageService as files } from '../../../storage/localFileStorageService.ts';
import { dataUrlOf, ensureAssetDir, findAssetFile } from '../assetFolder.ts';
import { assetStorePorts, type DraftReferenceMarker } from '../assetStorePorts.ts';
import * as backgroundUploads from '../upload/assetBackgroundUploads.ts';
import { uploadAssetThroughServer } from '../upload/assetServerUpload.ts';
import type { AssetUploadRemoteResult, AssetUploadTimings } from '../upload/assetUploadContract.ts';
import { keepRefusedUpload, uploadNeededImage } from '../upload/interruptedUploads.ts';
import { prepareAssetLocally } from './assetPreparation.ts';
import { resolveCreatedRemoteAssetExact, scheduleUnreturnedCreatedAsset } from './createdAssetCleanup.ts';
import { type MarkerAnswer, maybeMarkDraftNormalizedReference } from './draftReferences.ts';
import type { PreparedLocalAsset, PrepareLocalAssetOptions } from './preparedAsset.ts';

export interface PublishAssetOptions {
  /** Also returns the ids of the object in the account's storage. */
  includeRemoteMetadata?: boolean;
  /**
   * A marker forces the caller to wait for the upload, even if "background" is requested.
   */
  draftReferenceMarker?: DraftReferenceMarker | null;
  /** Also returns the stored bytes. */
  returnResult?: boolean;
  /** "background" returns as soon as the local file exists. */
  remoteUpload?: 'background' | null;
}

/**
 * `sourceFileExt` and `beforeLocalPublish` are left out, so only code that calls
 * `prepareAssetLocally` itself can set them.
 */
export type SaveAssetOptions = PublishAssetOptions &
  Omit<PrepareLocalAssetOptions, 'sourceFileExt' | 'beforeLocalPublish'>;

export interface AssetSaveResult {
  assetId: string;
  mimeType: string;
  dataUrl?: string;
  width?: number;
  height?: number;
  /** Not set for images of a team. */
  timingsMs?: AssetSaveTimings;
  /**
   * Set only when the upload continues in the background. The remote ids are not known yet at that
   * point.
   */
  remotePending?: true;
  draftReferenceMarker?: MarkerAnswer | null;
  /**
   * This field and the next three are filled in if `includeRemoteMetadata` is set. A save for a
   * team returns only `assetObjectId` of them, and does so regardless of that option.
   */
  remote?: AssetUploadRemoteResult | null;
  assetObjectId?: string | null;
  r2Key?: string | null;
  createdRemoteAsset?: boolean;
}

export type AssetSaveTimings = { localPrepare: number } & Pick<
  AssetUploadTimings,
  'leaseSession' | 'r2Put' | 'finalize'
>;

export async function saveAsset(options: SaveAssetOptions): Promise<AssetSaveResult> {
  return publishPreparedAsset(await prepareAssetLocally(options), options);
}

/**
 * Chooses one of three ways. A marker owned by an organization goes to the team's storage, a
 * background request with a user and no marker returns at once, and everything else waits for the
 * upload to the account.
 */
export async function publishPreparedAsset(
  prepared: PreparedLocalAsset,
  options: PublishAssetOptions = {},
): Promise<AssetSaveResult> {
  // Time may have passed since the preparation, so the account is checked again before anything is
  // sent.
  prepared.accountGuard.assertCurrent();
  const { draftReferenceMarker: marker, remoteUpload } = options;
  if (marker?.ownerScope === 'organization') return publishToTeam(prepared, marker, options);
  // Marking a draft needs the object id that the upload returns, so a save with a marker can't
  // take this path. Without a user there is nobody to upload for.
  if (remoteUpload === 'background' && prepared.userId && !marker) {
    startBackgroundUpload(prepared, prepared.userId);
    return { ...saveResult(prepared, null, options), remotePending: true };
  }
  return publishToAccount(prepared, options);
}

async function publishToAccount(prepared: PreparedLocalAsset, options: PublishAssetOptions): Promise<AssetSaveResult> {
  const { userId, assetId, accountGuard } = prepared;
  // Without a user the save stays local and `remote` is null. The upload is outside the `try`
  // because a failed upload returns no object that could be cleaned up.
  const remote = userId ? await uploadNow(prepared, userId) : null;
  try {
    accountGuard.assertCurrent();
    const draftReferenceMarker = options.draftReferenceMarker ?? null;
    // A failed marker comes back as an answer and does not end the save. The errors that the
    // `catch` below expects come mainly from the account checks before and after this line.
    const marked = await maybeMarkDraftNormalizedReference({ draftReferenceMarker, userId, remote });
    accountGuard.assertCurrent();
    return { ...saveResult(prepared, remote, options), ...(marked && { draftReferenceMarker: marked }) };
  } catch (error) {
    // The caller will never learn of the object, so its deletion is requested, but only if this
    // upload created it. The cleanup does not throw, so the caller still gets the original error.
    const exactAsset = resolveCreatedRemoteAssetExact({ remote, assetId });
    await scheduleUnreturnedCreatedAsset({ userId, exactAsset });
    throw error;
  }
}

async function uploadNow(prepared: PreparedLocalAsset, userId: string): Promise<AssetUploadRemoteResult> {
  const { assetId, ext, buffer, mimeType, expectedAccountScope } = prepared;
  // Wait for the background upload of the same asset first, so that the two don't run side by
  // side.
  await backgroundUploads.idle(userId, assetId);
  const remote = await uploadNeededImage({ userId, hash: assetId, ext, buffer, mimeType, expectedAccountScope });
  // Reached only if the upload succeeded. After an error the background entry is left as it is.
  backgroundUploads.done(userId, assetId);
  return remote;
}

function startBackgroundUpload(prepared: PreparedLocalAsset, userId: string): void {
  const { assetId, ext, mimeType } = prepared;
  // Release the bytes after the first attempt, because a failed upload may wait for a long time.
  let held: PreparedLocalAsset | null = prepared;
  backgroundUploads.start({
    userId,
    assetId,
    async upload({ retry }) {
      // The first attempt takes the bytes from memory and clears `held` at once. A retry, or any
      // later call, finds nothing there and reads the local file instead.
      const first = retry ? null : held;
      held = null;
      const buffer = first ? first.buffer : await readLocalFile(assetId);
      // The account scope is released together with the bytes, so a retry passes null and relies
      // on `userId` alone.
      const expectedAccountScope = first?.expectedAccountScope ?? null;
      try {
        return await uploadAssetThroughServer({ userId, hash: assetId, ext, mimeType, buffer, expectedAccountScope });
      } catch (error) {
        // Runs before the error is thrown again, so the refusal is handled first and the
        // background queue still sees the attempt as failed.
        await keepRefusedUpload({ userId, assetId, mimeType, fileExt: ext, sizeBytes: buffer.length }, error);
        throw error;
      }
    },
  });
}

/**
 * Searches by id because the file's extension is not passed along. Throws if the file no longer
 * exists, since there is then nothing to upload.
 */
async function readLocalFile(assetId: string): Promise<Uint8Array> {
  const file = await findAssetFile(await ensureAssetDir(), assetId);
  if (!file) throw new Error('local_asset_missing');
  return files.readFile(file);
}

function saveResult(
  prepared: PreparedLocalAsset,
  remote: AssetUploadRemoteResult | null,
  { includeRemoteMetadata, returnResult }: PublishAssetOptions,
): AssetSaveResult {
  const { assetId, mimeType, buffer, width, height, imageDimensionsDataUrl, localPrepareMs } = prepared;
  // Without a remote result the three upload timings are 0, so the object has the same shape for a
  // local save.
  const { leaseSession = 0, r2Put = 0, finalize = 0 } = remote?.timingsMs ?? {};
  // An image that could not be measured here always brings its data URL, even if `returnResult` is
  // false, because the window needs it to measure the image.
  const dataUrl = imageDimensionsDataUrl ?? (returnResult ? dataUrlOf(buffer, mimeType) : undefined);
  return {
    assetId,
    mimeType,
    timingsMs: { localPrepare: localPrepareMs, leaseSession, r2Put, finalize },
    ...(dataUrl && { dataUrl }),
    ...(width && height && { width, height }),
    ...(includeRemoteMetadata && {
      remote,
      assetObjectId: remote?.assetObjectId ?? null,
      r2Key: remote?.r2Key ?? null,
      createdRemoteAsset: resolveCreatedRemoteAssetExact({ remote, assetId }) !== null,
    }),
  };
}

/**
 * The marker must name both a board and a draft, and the save needs a user and an account scope.
 * The upload runs in the foreground, and its receipt must confirm the result.
 */
async function publishToTeam(
  prepared: PreparedLocalAsset,
  { boardId, draftId, feature }: DraftReferenceMarker,
  { returnResult }: PublishAssetOptions,
): Promise<AssetSaveResult> {
  const { assetId, buffer, mimeType, ext, expectedAccountScope } = prepared;
  if (!boardId || !draftId || !prepared.userId || !expectedAccountScope)
    throw new Error('team_prepared_scope_required');
  const receipt = await assetStorePorts.teamAssets
    .startPrepared({
      bytes: buffer,
      mimeType,
      fileExt: ext,
      boardId,
      feature: feature ?? '',
      marker: draftId,
      operationId: randomUUID(),
      finalizeRequestId: randomUUID(),
      expectedAccountScope,
    })
    .catch((error: unknown) => {
      // An upload that is already in progress gets its code into the message. Other errors pass
      // through unchanged.
      throw withCodeInMessage(error, 'team_asset_upload_in_progress');
    });
  const { state, assetObjectId } = receipt;
  // The receipt must be final and name the same content hash as the local file. Otherwise the
  // caller could store a reference to a different or incomplete object.
  if (state !== 'finalized' || receipt.assetId !== assetId || !assetObjectId) {
    throw new Error('team_prepared_receipt_invalid');
  }
  prepared.accountGuard.assertCurrent();
  return { assetId, assetObjectId, mimeType, ...(returnResult && { dataUrl: dataUrlOf(buffer, mimeType) }) };
}

/** A window receives only the message, so the code must be in it for errors that the window distinguishes. */
export function withCodeInMessage(error: unknown, code: string): unknown {
  // For the code `busy`, the message "try later" becomes "busy: try later", while a message that
  // already starts with `busy` stays the same. An error with another code is returned as the same
  // object.
  if (codeOf(error) !== code) return error;
  const message = messageOf(error);
  const { status = null } = error as { status?: unknown };
  return codedError(code, {
    message: message.startsWith(code) ? message : `${code}: ${message}`,
    status,
    cause: error,
  });
}

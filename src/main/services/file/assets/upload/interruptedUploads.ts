/** Completes interrupted uploads in the background, including those of images that are never saved again. */
import { randomUUID } from 'node:crypto';
import { codeOf } from '../../../../../shared/errors/codedError.ts';
import { isUncertain } from '../../../../../shared/errors/uncertainFailure.ts';
import type { AccountScope } from '../../../../supabase/auth/authSessionProvider.ts';
import { isNetworkFailure } from '../../../../utils/http.ts';
import { type ServerUpload, uploadAssetThroughServer } from './assetServerUpload.ts';
import type { AssetUploadInput, AssetUploadRemoteResult } from './assetUploadContract.ts';
import { preparedUpload } from './assetUploadRecords.ts';
import {
  type AssetUploadRecoveryJournal,
  type AssetUploadRecoveryRecord,
  openAssetUploadRecoveryJournal,
} from './assetUploadRecoveryJournal.ts';
import * as execution from './assetUploadServerExecution.ts';

/** These errors occur on this computer, and a later attempt can succeed. */
const TEMPORARY_CODES: readonly (string | null)[] = [
  'asset_upload_server_already_running',
  'asset_upload_server_cutover_disabled',
  'asset_upload_server_account_changed',
  'asset_upload_server_recovery_buffer_unavailable',
  'asset_write_account_changed',
];
/** The local file is missing, damaged or empty, so the image can never be uploaded. */
const UNUSABLE_FILE_CODES: readonly (string | null)[] = [
  'asset_upload_server_checksum_mismatch',
  'asset_upload_server_input_invalid',
  'ENOENT',
];

type Journal = Pick<AssetUploadRecoveryJournal, 'list' | 'createPrepared'>;
type UnsentImage = Pick<AssetUploadRecoveryRecord, 'userId' | 'assetId' | 'sizeBytes' | 'mimeType' | 'fileExt'>;

export interface InterruptedUploadsOptions {
  journal?: Journal;
  settle?: typeof execution.settle;
  upload?: typeof execution.upload;
  loadBuffer?: typeof execution.readLocalAsset;
  /** Returns true for uploads that another service continues with the same ids, when their board is opened. */
  isResumedElsewhere?: (writeId: string) => boolean;
}

/**
 * Processes one upload at a time, so that new saves can run in between. The caller retries those that are pending.
 * `refused` counts those that failed although the server was reachable.
 */
export async function finishInterruptedUploads(
  scope: AccountScope,
  {
    journal = openAssetUploadRecoveryJournal(),
    settle = execution.settle,
    upload = uploadAfterOthers,
    loadBuffer = execution.readLocalAsset,
    isResumedElsewhere = () => false,
  }: InterruptedUploadsOptions = {},
): Promise<{ finished: number; pending: number; refused: number }> {
  const { userId } = scope;
  const counts = { finished: 0, pending: 0, refused: 0 };
  if (!userId) return counts;
  for (const record of await journal.list(userId)) {
    const { writeId, beginRequestId, finalizeRequestId, assetId, sizeBytes, mimeType, fileExt } = record;
    if (isResumedElsewhere(writeId)) continue;
    try {
      const asset = { expectedUserId: userId, expectedAccountScope: scope, assetId, mimeType, fileExt };
      const recoveryIdentity = { writeId, beginRequestId, finalizeRequestId };
      const { result, alreadyReleased } = await settle({ ...asset, sizeBytes, recoveryIdentity });
      // If the lease had expired, for example overnight, it was only released, and the image was never sent.
      if (result === null && !isStored(record) && !alreadyReleased)
        await upload({ ...asset, buffer: await loadBuffer(record) });
      counts.finished += 1;
    } catch (error) {
      const code = codeOf(error);
      counts.pending += 1;
      if (code === 'asset_upload_server_already_running') continue;
      if (isRefusal(error)) counts.refused += 1;
      if (!isStored(record)) await keepInterruptedUpload(record, error, journal);
      console.warn('[asset_upload:write-lease] interrupted upload deferred:', code, writeId);
    }
  }
  return counts;
}

/**
 * Records an image again if the server has refused it, because a refusal ends the record of its upload. Otherwise, the image
 * would never be uploaded, not even after the user has freed storage.
 */
export async function keepRefusedUpload(
  image: UnsentImage,
  error: unknown,
  journal: Journal = openAssetUploadRecoveryJournal(),
): Promise<void> {
  if (isRefusal(error)) await recordAgain(image, journal);
}

/**
 * An attempt can end the old record of the image and fail before it creates a new one, for example if the account changes in
 * between. Without a record, the image would never be uploaded.
 */
async function keepInterruptedUpload(record: AssetUploadRecoveryRecord, error: unknown, journal: Journal) {
  if (UNUSABLE_FILE_CODES.includes(codeOf(error))) return;
  await recordAgain(record, journal);
}

async function recordAgain(image: UnsentImage, journal: Journal): Promise<void> {
  const { userId, assetId } = image;
  if ((await journal.list(userId)).some((record) => record.assetId === assetId)) return;
  const ids = { writeId: randomUUID(), beginRequestId: randomUUID(), finalizeRequestId: randomUUID() };
  await journal.createPrepared(preparedUpload({ ...image, scope: { userId } }, ids, Date.now()));
}

/**
 * Uploads an image for a caller who waits for it. This continues interrupted uploads of the same image, and a failure can
 * end their records. Records the image again in that case, so that it is uploaded later.
 */
export async function uploadNeededImage(
  image: ServerUpload,
  journal: Journal = openAssetUploadRecoveryJournal(),
  upload = uploadAssetThroughServer,
): Promise<AssetUploadRemoteResult> {
  const records = await journal.list(image.userId);
  const interrupted = records.find((record) => record.assetId === image.hash && !isStored(record));
  try {
    return await upload(image);
  } catch (error) {
    if (interrupted) await keepInterruptedUpload(interrupted, error, journal);
    throw error;
  }
}

function isRefusal(error: unknown): boolean {
  return (
    !isUncertain(error) &&
    !isNetworkFailure(error) &&
    ![...TEMPORARY_CODES, ...UNUSABLE_FILE_CODES].includes(codeOf(error))
  );
}

/** The service refuses a second upload of an asset, so an AI request that needs the image at the same time would fail. */
function uploadAfterOthers(asset: AssetUploadInput): Promise<AssetUploadRemoteResult> {
  const { expectedUserId: userId, assetId: hash, fileExt: ext, mimeType, buffer, expectedAccountScope } = asset;
  return uploadAssetThroughServer({ userId, hash, ext, mimeType, buffer, expectedAccountScope });
}

function isStored(record: AssetUploadRecoveryRecord): boolean {
  return record.state === 'releasing' && record.releaseReason === 'completed';
}

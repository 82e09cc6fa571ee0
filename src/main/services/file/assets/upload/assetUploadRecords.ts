/** Creates the records of an upload for each state, and its final result. */
import { r2KeyForAsset } from '../../../../../shared/assets/assetReadPhysicalKey.ts';
import { codedError } from '../../../../../shared/errors/codedError.ts';
import { canonicalTime, isUuid } from '../../../../../shared/records/shapes.ts';
import type { WriteLeaseGrant } from '../../../account/accountWriteLeaseClient.ts';
import type {
  AssetUploadRecoveryIdentity,
  AssetUploadRemoteResult,
  AssetUploadTimings,
} from './assetUploadContract.ts';
import { type AcquiredUpload, JOURNAL_VERSION, type PreparedUpload } from './assetUploadRecoveryJournal.ts';
import type { UploadRequest } from './assetUploadRequest.ts';

type UploadedImage = Pick<UploadRequest, 'assetId' | 'sizeBytes' | 'mimeType' | 'fileExt'>;

/**
 * The asset id also serves as the checksum, because it is the SHA-256 of the bytes. `time` is in
 * milliseconds since the epoch.
 */
export function preparedUpload(
  { scope, assetId, sizeBytes, mimeType, fileExt }: UploadedImage & { scope: Pick<UploadRequest['scope'], 'userId'> },
  { writeId, beginRequestId, finalizeRequestId }: AssetUploadRecoveryIdentity,
  time: number,
): PreparedUpload {
  // Picks the three ids, so that other properties of the identity don't get into the record.
  const ids = { writeId, beginRequestId, finalizeRequestId };
  if (!Object.values(ids).every(isUuid)) throw codedError('asset_upload_server_idempotency_invalid');
  const createdAt = new Date(time);
  // Must precede `toISOString`, which would throw a plain RangeError for an invalid date.
  if (Number.isNaN(createdAt.getTime())) throw codedError('asset_upload_server_clock_invalid');
  return {
    version: JOURNAL_VERSION,
    state: 'prepared',
    userId: scope.userId,
    ...ids,
    assetId,
    checksumSha256: assetId,
    sizeBytes,
    mimeType,
    fileExt,
    createdAt: createdAt.toISOString(),
  };
}

/**
 * Keeps the ids and image facts of the prepared record, and adds what is needed to release the
 * lease and to notice its expiry.
 */
export function acquiredUpload(prepared: PreparedUpload, grant: WriteLeaseGrant): AcquiredUpload {
  const { operation, releaseCapability, expiresAt } = grant;
  // The expiry is checked before the record is journaled, because `isLeaseExpired` has to parse it
  // later, possibly after a restart.
  if (operation !== 'asset_upload' || !canonicalTime.safeParse(expiresAt).success) {
    throw codedError('asset_upload_server_lease_invalid');
  }
  return { ...prepared, state: 'acquired', releaseCapability, expiresAt };
}

/**
 * The lease has expired from the exact time of `expiresAt`: with an expiry at 12:00:00.000,
 * 11:59:59.999 is still valid and 12:00:00.000 is not.
 */
export function isLeaseExpired({ expiresAt }: Pick<AcquiredUpload, 'expiresAt'>, time: number): boolean {
  const expiry = Date.parse(expiresAt);
  // Comparisons with NaN are false, so without this check an unreadable time would pass as a valid
  // lease.
  if (!Number.isFinite(time) || !Number.isFinite(expiry))
    throw codedError('asset_upload_server_recovery_state_invalid');
  return time >= expiry;
}

export interface StoredUpload {
  existingAsset: boolean;
  assetObjectId: string;
  idempotent: boolean;
}

export function uploadResult(
  { userId, assetId, fileExt }: AcquiredUpload,
  { existingAsset, assetObjectId, idempotent }: StoredUpload,
  timingsMs: AssetUploadTimings,
): AssetUploadRemoteResult {
  // `Object.freeze` is shallow, so the nested objects are frozen separately. The timings are
  // copied first, which leaves the caller's object unfrozen.
  return Object.freeze({
    ok: true,
    existingAsset,
    r2Key: r2KeyForAsset(userId, assetId, fileExt),
    assetObjectId,
    assetObject: Object.freeze({ id: assetObjectId, asset_id: assetId }),
    upload: Object.freeze({ ok: true, serverSession: true, idempotent }),
    timingsMs: Object.freeze({ ...timingsMs }),
  });
}

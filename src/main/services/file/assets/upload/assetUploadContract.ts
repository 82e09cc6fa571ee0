/**
 * The input and the result of an asset upload.
 *
 * If an error has `mutationUncertain`, the object may have been stored anyway. A later upload of the same asset, or one
 * with the same recovery identity, completes it.
 */
import type { CodedError } from '../../../../../shared/errors/codedError.ts';
import type { AccountScope } from '../../../../supabase/auth/authSessionProvider.ts';

/** With these three ids, a caller can continue an upload, even after a restart. */
export interface AssetUploadRecoveryIdentity {
  writeId: string;
  beginRequestId: string;
  finalizeRequestId: string;
}

export interface AssetUploadInput {
  expectedUserId: string;
  /** The scope that the caller captured before its work began. */
  expectedAccountScope: AccountScope;
  /** The SHA-256 of the bytes. */
  assetId: string;
  buffer: Uint8Array;
  mimeType: string;
  fileExt: string;
  recoveryIdentity?: AssetUploadRecoveryIdentity;
  /** Awaited. If it throws, the upload stops with an uncertain error. */
  onProgress?: AssetUploadProgressHandler;
}

export interface AssetUploadSettleInput extends Omit<AssetUploadInput, 'buffer'> {
  recoveryIdentity: AssetUploadRecoveryIdentity;
  sizeBytes: number;
  /** Without them, the local file is used. */
  buffer?: Uint8Array;
}

export type AssetUploadProgressHandler = (progress: AssetUploadProgress) => unknown;

/**
 * "admitted" is reported before any byte is sent, and "terminal" after the object is stored but before the lease is
 * released.
 */
export type AssetUploadProgress =
  | {
      readonly phase: 'admitted';
      readonly existingAsset: boolean;
      readonly uploadId: string;
      /** The id of the object if the account already has it. */
      readonly assetObjectId: string | null;
    }
  | { readonly phase: 'terminal'; readonly result: AssetUploadRemoteResult };

export interface AssetUploadRemoteResult {
  readonly ok: true;
  /** True if the account already had the object, so that no bytes were sent. */
  readonly existingAsset: boolean;
  readonly r2Key: string | null;
  readonly assetObjectId: string;
  readonly assetObject: { readonly id: string; readonly asset_id: string };
  readonly upload: { readonly ok: true; readonly serverSession: true; readonly idempotent: boolean };
  readonly timingsMs: AssetUploadTimings;
}

/** In milliseconds; 0 for a phase that was skipped. */
export interface AssetUploadTimings {
  readonly queueAdmission: number;
  readonly executeRelease: number;
  readonly leaseSession: number;
  readonly r2Put: number;
  readonly finalize: number;
}

export interface AssetUploadSettlement {
  readonly settled: true;
  /** True if the journal contained no record of that write. */
  readonly alreadyReleased: boolean;
  /** Null if there was nothing left to upload. */
  readonly result: AssetUploadRemoteResult | null;
}

export interface AssetUploadFailure extends CodedError {
  mutationUncertain?: true;
  recoveryOperation?: 'acquire' | 'upload' | 'release';
  retryWithSameRequestId?: true;
  /** The time from which the conflicting upload can be abandoned. */
  retryAt?: string;
}

/**
 * What callers of an asset upload hand over and get back.
 *
 * A failure with `mutationUncertain` may have stored the object all the same: a later upload of the same asset, or one
 * with the same recovery identity, finishes it.
 */
import type { CodedError } from '../../../../../shared/errors/codedError.ts';
import type { AccountScope } from '../../../../supabase/auth/authSessionProvider.ts';

/** More than this is refused by the server. */
export const MAX_ASSET_UPLOAD_BYTES = 20 * 1024 * 1024;

/** Whoever keeps these three ids can take an upload up again, also after a restart. */
export interface AssetUploadRecoveryIdentity {
  writeId: string;
  beginRequestId: string;
  finalizeRequestId: string;
}

export interface AssetUploadInput {
  expectedUserId: string;
  /** As the caller captured it before its work began. */
  expectedAccountScope: AccountScope;
  /** The SHA-256 of the bytes. */
  assetId: string;
  buffer: Uint8Array;
  mimeType: string;
  fileExt: string;
  recoveryIdentity?: AssetUploadRecoveryIdentity;
  /** Awaited; a failure of it stops the upload as an uncertain one. */
  onProgress?: AssetUploadProgressHandler;
}

export interface AssetUploadSettleInput extends Omit<AssetUploadInput, 'buffer'> {
  recoveryIdentity: AssetUploadRecoveryIdentity;
  sizeBytes: number;
  /** The local file stands in for them. */
  buffer?: Uint8Array;
}

export type AssetUploadProgressHandler = (progress: AssetUploadProgress) => unknown;

/** "admitted" before any byte is sent, "terminal" once the object stands and before the lease is handed back. */
export type AssetUploadProgress =
  | {
      readonly phase: 'admitted';
      readonly existingAsset: boolean;
      readonly uploadId: string;
      /** Of the object that the account holds already. */
      readonly assetObjectId: string | null;
    }
  | { readonly phase: 'terminal'; readonly result: AssetUploadRemoteResult };

export interface AssetUploadRemoteResult {
  readonly ok: true;
  /** The account held the object already, and no byte was sent. */
  readonly existingAsset: boolean;
  readonly r2Key: string | null;
  readonly assetObjectId: string;
  readonly assetObject: { readonly id: string; readonly asset_id: string };
  readonly upload: { readonly ok: true; readonly serverSession: true; readonly idempotent: boolean };
  readonly timingsMs: AssetUploadTimings;
}

/** Milliseconds; 0 for a phase that did not run. */
export interface AssetUploadTimings {
  readonly queueAdmission: number;
  readonly executeRelease: number;
  readonly leaseSession: number;
  readonly r2Put: number;
  readonly finalize: number;
}

export interface AssetUploadSettlement {
  readonly settled: true;
  /** The journal held no record of that write. */
  readonly alreadyReleased: boolean;
  /** Null when there was nothing left to upload. */
  readonly result: AssetUploadRemoteResult | null;
}

export interface AssetUploadFailure extends CodedError {
  mutationUncertain?: true;
  recoveryOperation?: 'acquire' | 'upload' | 'release';
  retryWithSameRequestId?: true;
  /** From then on the upload that stands in the way can be given up. */
  retryAt?: string;
}

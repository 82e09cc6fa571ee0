/** Uploads one asset, with the arguments that saves use. */
import { createKeyedQueue } from '../../../../../shared/async/keyedQueue.ts';
import type { AccountScope } from '../../../../supabase/auth/authSessionProvider.ts';
import { captureRequiredAssetIpcAccountScope } from '../save/assetWriteAccountGuard.ts';
import type {
  AssetUploadProgressHandler,
  AssetUploadRecoveryIdentity,
  AssetUploadRemoteResult,
  AssetUploadSettlement,
} from './assetUploadContract.ts';
import * as execution from './assetUploadServerExecution.ts';

export interface ServerUpload {
  userId: string;
  /** The asset id. */
  hash: string;
  ext: string;
  buffer: Uint8Array;
  mimeType: string;
  /** The default is the current scope. */
  expectedAccountScope?: AccountScope | null;
  recoveryIdentity?: AssetUploadRecoveryIdentity;
  onProgress?: AssetUploadProgressHandler;
}

export interface ServerSettlement extends Omit<ServerUpload, 'buffer' | 'onProgress'> {
  expectedAccountScope: AccountScope;
  recoveryIdentity: AssetUploadRecoveryIdentity;
  sizeBytes: number;
  buffer?: Uint8Array | null;
}

/**
 * The upload service refuses a second upload of an asset while the first one is running. Two AI requests with the same
 * source image are common, so the second one waits here. The server then has the asset, and no bytes are sent again.
 */
const uploadsByAsset = createKeyedQueue();

export async function uploadAssetThroughServer(upload: ServerUpload): Promise<AssetUploadRemoteResult> {
  const { buffer, recoveryIdentity, onProgress } = upload;
  // Capture the scope before waiting, because the account may change meanwhile.
  const asset = uploadedAsset(upload);
  return uploadsByAsset.run(`${upload.userId}/${upload.hash}`, () =>
    execution.upload({
      ...asset,
      buffer,
      ...(recoveryIdentity && { recoveryIdentity }),
      ...(onProgress && { onProgress }),
    }),
  );
}

export async function settleAssetUploadThroughServer(settlement: ServerSettlement): Promise<AssetUploadSettlement> {
  const { buffer, sizeBytes, recoveryIdentity } = settlement;
  return execution.settle({ ...uploadedAsset(settlement), sizeBytes, recoveryIdentity, ...(buffer && { buffer }) });
}

function uploadedAsset({ userId, hash, ext, mimeType, expectedAccountScope }: Omit<ServerUpload, 'buffer'>) {
  return {
    expectedUserId: userId,
    expectedAccountScope: expectedAccountScope ?? captureRequiredAssetIpcAccountScope(userId),
    assetId: hash,
    mimeType,
    fileExt: ext,
  };
}

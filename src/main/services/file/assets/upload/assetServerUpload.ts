/** The upload of one asset in the words of a save. */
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
  /** Captured now unless given. */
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
 * The execution refuses a second upload of an asset while the first one runs. Two AI requests with the same source picture
 * are common, so the second waits here. The server then has the asset, and no bytes are sent again.
 */
const uploadsByAsset = createKeyedQueue();

export async function uploadAssetThroughServer(upload: ServerUpload): Promise<AssetUploadRemoteResult> {
  const { buffer, recoveryIdentity, onProgress } = upload;
  // Captured before waiting: the account may change meanwhile.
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

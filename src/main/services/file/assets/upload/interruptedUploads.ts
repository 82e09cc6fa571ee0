/**
 * Completes the uploads of earlier runs in the background after a sign-in, including those of images that are never
 * saved again.
 */
import { codeOf } from '../../../../../shared/errors/codedError.ts';
import { isUncertain } from '../../../../../shared/errors/uncertainFailure.ts';
import type { AccountScope } from '../../../../supabase/auth/authSessionProvider.ts';
import { isNetworkFailure } from '../../../../utils/http.ts';
import {
  type AssetUploadRecoveryJournal,
  type AssetUploadRecoveryRecord,
  openAssetUploadRecoveryJournal,
} from './assetUploadRecoveryJournal.ts';
import * as execution from './assetUploadServerExecution.ts';

export interface InterruptedUploadsOptions {
  journal?: Pick<AssetUploadRecoveryJournal, 'list'>;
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
    upload = execution.upload,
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
      counts.pending += 1;
      if (!isUncertain(error) && !isNetworkFailure(error)) counts.refused += 1;
      console.warn('[asset_upload:write-lease] interrupted upload deferred:', codeOf(error), writeId);
    }
  }
  return counts;
}

/** Returns whether images of the account exist only on this computer, because their upload runs or was interrupted. */
export async function hasInterruptedUploads(
  userId: string,
  journal = openAssetUploadRecoveryJournal(),
): Promise<boolean> {
  return (await journal.list(userId)).some((record) => !isStored(record));
}

function isStored(record: AssetUploadRecoveryRecord): boolean {
  return record.state === 'releasing' && record.releaseReason === 'completed';
}

/** Behind a sign-in: brings the uploads that an earlier run left open to their end, also of pictures never saved again. */
import { codeOf } from '../../../../../shared/errors/codedError.ts';
import type { AccountScope } from '../../../../supabase/auth/authSessionProvider.ts';
import { type AssetUploadRecoveryJournal, openAssetUploadRecoveryJournal } from './assetUploadRecoveryJournal.ts';
import * as execution from './assetUploadServerExecution.ts';

export interface InterruptedUploadsOptions {
  journal?: Pick<AssetUploadRecoveryJournal, 'list'>;
  settle?: typeof execution.settle;
  /** Uploads that somebody else takes up under the same ids, when their board is opened. */
  isResumedElsewhere?: (writeId: string) => boolean;
}

/** One at a time, so that new saves get their turn in between. What fails stays for the next start. */
export async function finishInterruptedUploads(
  scope: AccountScope,
  {
    journal = openAssetUploadRecoveryJournal(),
    settle = execution.settle,
    isResumedElsewhere = () => false,
  }: InterruptedUploadsOptions = {},
): Promise<{ finished: number; pending: number }> {
  const { userId } = scope;
  const counts = { finished: 0, pending: 0 };
  if (!userId) return counts;
  for (const record of await journal.list(userId)) {
    const { writeId, beginRequestId, finalizeRequestId, assetId, sizeBytes, mimeType, fileExt } = record;
    if (isResumedElsewhere(writeId)) continue;
    try {
      await settle({
        expectedUserId: userId,
        expectedAccountScope: scope,
        assetId,
        sizeBytes,
        mimeType,
        fileExt,
        recoveryIdentity: { writeId, beginRequestId, finalizeRequestId },
      });
      counts.finished += 1;
    } catch (error) {
      counts.pending += 1;
      console.warn('[asset_upload:write-lease] interrupted upload deferred:', codeOf(error), writeId);
    }
  }
  return counts;
}

/**
 * Ends uploads to boards that the account can no longer open. No page will continue them, and each one would keep its
 * image on this computer and count towards the limit of unfinished uploads.
 */
import { messageOf } from '../../../shared/errors/codedError.ts';
import { isTerminalAnswer } from '../../../shared/teamAssets/uploadV2HttpContract.ts';
import type { AccountGuard } from '../../supabase/auth/accountGuard.ts';
import { type DriverParts, driveTeamAssetV2Operation, transportInput } from './teamAssetV2Driver.ts';
import type {
  TeamAssetUploadV2OperationRecord as OperationRecord,
  TeamAssetUploadV2OperationStore,
} from './uploadStore/teamAssetUploadV2OperationStore.ts';

interface Parts extends DriverParts {
  store: Pick<TeamAssetUploadV2OperationStore, 'transition' | 'readSource' | 'unfinished' | 'acknowledge'>;
}

/** Newer uploads may belong to a board that is open right now. */
const MIN_AGE_MS = 24 * 60 * 60 * 1000;

export function createLostBoardUploads({ store, client, now = Date.now }: Parts & { now?: () => number }) {
  const checked = new Set<string | null>();

  async function isLost(record: OperationRecord, account: AccountGuard): Promise<boolean> {
    const upload = { ...transportInput(record), expectedAccountScope: account.scope };
    const { uploadId } = record;
    const answer = uploadId ? await client.statusV2({ ...upload, uploadId }) : await client.beginV2(upload);
    return answer.success && isTerminalAnswer(answer) && answer.terminal.reasonCode === 'access_revoked';
  }

  async function end(record: OperationRecord, account: AccountGuard): Promise<void> {
    const { accountId, boardId, nodeId, operationId, finalizeRequestId, assetId, uploadId, terminal } =
      await driveTeamAssetV2Operation({ store, client }, record, account);
    if (!uploadId || terminal?.reasonCode !== 'access_revoked') return;
    const ids = { accountId, boardId, nodeId, operationId, finalizeRequestId, assetId, uploadId };
    await store.acknowledge({ ...ids, terminal, rendererResult: 'abandoned_pending_removed', wireProtocolVersion: 2 });
  }

  return {
    /** Runs once per account and run of the program. After an error, the next run tries again. */
    async clean(account: AccountGuard): Promise<void> {
      const { userId } = account.scope;
      if (!userId || checked.has(userId)) return;
      checked.add(userId);
      try {
        for (const record of await store.unfinished(userId)) {
          account.assertCurrent();
          const isOld = now() - Date.parse(record.updatedAt) >= MIN_AGE_MS;
          if (isOld && (await isLost(record, account))) await end(record, account);
        }
      } catch (error) {
        console.warn('[team-assets] Uploads to lost boards could not be ended:', messageOf(error));
      }
    },
  };
}

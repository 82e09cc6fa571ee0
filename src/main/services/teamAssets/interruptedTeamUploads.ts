/**
 * Sends the images whose upload to a team board was interrupted by a lost connection, a sign-out or a crash. Otherwise,
 * colleagues would not see them until the account opens that board on this computer again.
 */
import type { KeyedQueue } from '../../../shared/async/keyedQueue.ts';
import { codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import type { AccountGuard } from '../../supabase/auth/accountGuard.ts';
import { type DriverParts, driveTeamAssetV2Operation } from './teamAssetV2Driver.ts';
import type { TeamAssetUploadV2OperationStore } from './uploadStore/teamAssetUploadV2OperationStore.ts';

interface Parts extends DriverParts {
  store: Pick<TeamAssetUploadV2OperationStore, 'transition' | 'readSource' | 'unsent'>;
  /** Runs the steps of each upload one after another, because its board may be opened in the meantime. */
  steps: KeyedQueue;
  retryMs?: number;
}

export function createInterruptedTeamUploads({ store, client, steps, retryMs = 60_000 }: Parts) {
  let retry: NodeJS.Timeout | undefined;

  /** Does nothing if the page of the board has sent the image meanwhile. */
  async function send(operationId: string, account: AccountGuard): Promise<void> {
    account.assertCurrent();
    const unsent = await store.unsent(account.scope.userId ?? '');
    const record = unsent.find((one) => one.operationId === operationId);
    // The page of the board ends the upload when it has seen the result.
    if (record) await driveTeamAssetV2Operation({ store, client }, record, account);
  }

  /** Call it after each sign-in. It tries again until the server has all images. */
  async function resume(account: AccountGuard): Promise<void> {
    clearTimeout(retry);
    let hasFailed = false;
    for (const { operationId } of await store.unsent(account.scope.userId ?? '')) {
      try {
        await steps.run(operationId, () => send(operationId, account));
      } catch (error) {
        if (!account.isCurrent()) return;
        hasFailed = true;
        console.warn('[team-assets] An interrupted upload waits:', codeOf(error) ?? messageOf(error));
      }
    }
    if (hasFailed) retry = setTimeout(() => resumeSafely(account), retryMs).unref();
  }

  function resumeSafely(account: AccountGuard): void {
    resume(account).catch((error) => console.warn('[team-assets] Interrupted uploads stay:', messageOf(error)));
  }

  return { resume: resumeSafely };
}

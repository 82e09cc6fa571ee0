/**
 * Sends the images whose upload to a team board was interrupted by a lost connection, a sign-out or a crash. Otherwise,
 * colleagues would not see them until the account opens that board on this computer again.
 */
import type { KeyedQueue } from '../../../shared/async/keyedQueue.ts';
import { codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import { type AccountGuard, createAccountGuard } from '../../supabase/auth/accountGuard.ts';
import { authSessionProvider } from '../../supabase/auth/authSessionProvider.ts';

/** An upload that the server refuses, for example for a lost board, would otherwise be sent every minute forever. */
const MAX_RETRY_MS = 30 * 60_000;

interface InterruptedUploadsOptions<Upload> {
  /** Returns the uploads whose images the server doesn't have yet. */
  listUnsent: (userId: string) => Promise<readonly Upload[]>;
  /** The page of the board ends the upload when it has seen the result. */
  send: (upload: Upload, account: AccountGuard) => Promise<unknown>;
  /** Runs the steps of each upload one after another, because its board may be opened in the meantime. */
  steps: KeyedQueue;
  retryMs?: number;
}

/** Returns the function to call after each sign-in. It tries again until the server has all images. */
export function createInterruptedUploads<Upload extends { operationId: string }>(
  options: InterruptedUploadsOptions<Upload>,
): (account: AccountGuard) => void {
  const { listUnsent, send, steps, retryMs = 60_000 } = options;
  let retry: NodeJS.Timeout | undefined;
  /** In the first protocol, an upload is listed until its board is opened, although the server has the image. */
  const sent = new Set<string>();

  /** Does nothing if the page of the board has sent the image meanwhile. */
  async function sendIfUnsent(operationId: string, account: AccountGuard): Promise<void> {
    account.assertCurrent();
    const unsent = await listUnsent(account.scope.userId ?? '');
    const upload = unsent.find((one) => one.operationId === operationId);
    if (!upload || sent.has(operationId)) return;
    await send(upload, account);
    sent.add(operationId);
  }

  async function sendAll(account: AccountGuard, delayMs: number): Promise<void> {
    clearTimeout(retry);
    let hasFailed = false;
    for (const { operationId } of await listUnsent(account.scope.userId ?? '')) {
      try {
        await steps.run(operationId, () => sendIfUnsent(operationId, account));
      } catch (error) {
        if (!account.isCurrent()) return;
        hasFailed = true;
        console.warn('[team-assets] An interrupted upload waits:', codeOf(error) ?? messageOf(error));
      }
    }
    if (!hasFailed) return;
    clearTimeout(retry);
    retry = setTimeout(() => resume(account, Math.min(2 * delayMs, MAX_RETRY_MS)), delayMs).unref();
  }

  function resume(account: AccountGuard, delayMs = retryMs): void {
    sendAll(account, delayMs).catch((error) =>
      console.warn('[team-assets] Interrupted uploads stay:', messageOf(error)),
    );
  }

  return resume;
}

/** Runs the task now, if somebody is signed in, and after every sign-in. */
export function afterEachSignIn(task: (account: AccountGuard) => void): void {
  authSessionProvider.subscribeSessionChanges(({ usable }) => usable && task(createAccountGuard()));
  if (authSessionProvider.isCurrentSessionUsable()) task(createAccountGuard());
}

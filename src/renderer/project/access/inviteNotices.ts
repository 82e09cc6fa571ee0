/**
 * Subscribes this window to notices from the server: new invitations, shared boards that appear or disappear, and
 * changed members.
 */
import { createRetries } from '../../../shared/async/retries.ts';
import { createThrottle } from '../../../shared/async/throttle.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { currentAccount, type InvokeMain, invokeMain, type OnMainEvent, onMainEvent } from '../../bridge/index.ts';

const RETRY_DELAYS_MS = [2_000, 10_000, 30_000, 60_000] as const;

/** The server sends a notice for every saved board of a team. */
const CHECK_INTERVAL_MS = 2_000;

/** Runs `check` when the rights of the account may have changed. Returns the function that ends this. */
export function followRights(check: () => void): () => void {
  const checks = createThrottle(check, CHECK_INTERVAL_MS);
  const release = onMainEvent('board-share:invites-changed', checks.run);
  const unfollow = followInvites({ onMissed: checks.run });
  return () => {
    release();
    unfollow();
    checks.cancel();
  };
}

/** Returns the function that unsubscribes. `onMissed` runs whenever notices may have been missed. */
export function followInvites({
  onMissed,
  invoke = invokeMain,
  onEvent = onMainEvent,
}: {
  onMissed: () => void;
  invoke?: InvokeMain;
  onEvent?: OnMainEvent;
}): () => void {
  const { userId: expectedUserId } = currentAccount();
  if (!expectedUserId) return () => {};
  let subscriptionId = '';
  const retries = createRetries(() => void subscribe(), RETRY_DELAYS_MS);
  let isOver = false;

  async function subscribe(): Promise<void> {
    retries.cancel();
    const id = crypto.randomUUID();
    subscriptionId = id;
    const request = { expectedUserId: expectedUserId ?? '', subscriptionId: id };
    const answer = await invoke('board-share:subscribe-invites', request).catch((error) => ({
      success: false as const,
      error: messageOf(error),
    }));
    if (isOver || id !== subscriptionId) return;
    if (!answer.success) return retries.later();
    // Also after the first subscription, because earlier changes caused no notice.
    onMissed();
    retries.forget();
  }

  const release = onEvent('board-share:invites-changed', (_event, { reason, subscriptionId: id }) => {
    if (id === subscriptionId && reason === 'resubscribe_required') retries.later();
  });
  const subscribeNow = () => void (retries.hasFailed && subscribe());
  addEventListener('online', subscribeNow);
  void subscribe();
  return () => {
    isOver = true;
    retries.cancel();
    release();
    removeEventListener('online', subscribeNow);
    invoke('board-share:unsubscribe-invites', { expectedUserId, subscriptionId }).catch(() => {
      // The window closes or the account signs out, which ends the subscription anyway.
    });
  };
}

/**
 * Notifies a window when one of the account's lists on the server has changed: invitations, folders or boards. The
 * notification only names the list. The window is also notified when its subscription ends, and must then subscribe
 * again.
 */
import type { SupabaseClient } from '@supabase/supabase-js';
import type { Page } from '../../../../desktop/contract.ts';
import { createThrottle, type Throttle } from '../../../../shared/async/throttle.ts';
import type { BoardInvitesChangedEvent, RealtimeSubscribeResult } from '../../../../shared/channels/boardShare.ts';
import { codeOf } from '../../../../shared/errors/codedError.ts';
import { type LooseRecord, recordOf, textOf } from '../../../../shared/records/looseValues.ts';
import { anyCaseUuid } from '../../../../shared/records/shapes.ts';
import { sendEvent } from '../../../bridge/channels.ts';
import {
  type AccountScope,
  type AuthSessionProvider,
  authSessionProvider,
  userIdOf,
} from '../../../supabase/auth/authSessionProvider.ts';
import { forwardRefreshedTokens } from '../../../supabase/realtimeSignIn.ts';
import { createRealtimeClient } from '../../../supabase/userDataClient.ts';

/**
 * Keeps one private realtime channel per window and turns its broadcasts into numbered events for
 * that window. `subscribe` checks the input and the session, registers a subscription and returns
 * a promise, while `join` connects in the background. The promise is settled by the first of
 * several outcomes: joined, failed, timed out or cancelled. After joining, a lost connection or a
 * changed account is reported as an event instead, since the promise is already used up. All these
 * paths finish in `close`, which runs once per subscription and releases its timer, listeners,
 * throttles and channels.
 */
type Reason = BoardInvitesChangedEvent['reason'];
type Failure = Extract<RealtimeSubscribeResult, { success: false }>;

const SUBSCRIBE_TIMEOUT_MS = 10_000;
/** A window reads its lists again after each notification, and deleting forty projects causes forty of them. */
const NOTICE_INTERVAL_MS = 1_000;
/**
 * Before the join, the status becomes part of the error code: `TIMED_OUT` gives
 * `board_invite_realtime_timed_out`. A status that is neither in this list nor `SUBSCRIBED` is
 * ignored.
 */
const FAILURE_STATUSES = ['CHANNEL_ERROR', 'TIMED_OUT', 'CLOSED'];
/**
 * The keys are typed as unknown so that a field of an unchecked payload can be looked up directly.
 * A kind that is not listed gives undefined, and the broadcast is dropped without an event.
 */
const REASONS: ReadonlyMap<unknown, Reason> = new Map([
  ['board_invite_inbox_changed', 'changed'],
  ['team_folder_catalog_changed', 'team_catalog_changed'],
  ['personal_board_catalog_changed', 'personal_catalog_changed'],
  ['team_board_name_changed', 'team_board_name_changed'],
]);

interface Subscription {
  sender: Page;
  subscriptionId: string;
  userId: string;
  scope: AccountScope;
  client: SupabaseClient;
  /**
   * The number of the last event sent. It rises only when an event really goes out, so the first
   * event carries 1, and broadcasts that the throttle merges leave no gap.
   */
  sequence: number;
  /**
   * A throttle for each reason, created when first needed, so that a burst of folder changes does
   * not hold back a notice about invitations.
   */
  notices: Map<Reason, Throttle>;
  joined: boolean;
  closed: boolean;
  /** Only the first call has an effect. */
  answer(result: RealtimeSubscribeResult): void;
  release(): void;
}

export interface InviteNoticesOptions {
  session?: AuthSessionProvider;
  openClient?: (scope: AccountScope) => SupabaseClient;
  timeoutMs?: number;
}

export type InviteNotices = ReturnType<typeof createInviteNotices>;

export function createInviteNotices({
  session = authSessionProvider,
  openClient = createRealtimeClient,
  timeoutMs = SUBSCRIBE_TIMEOUT_MS,
}: InviteNoticesOptions = {}) {
  /** Each window has one subscription. A new one replaces it. */
  const ofWindow = new Map<number, Subscription>();

  // Invalid input is refused before the existing subscription is touched. From then on the old one
  // is closed first, so a missing session or a different account leaves the window with no
  // subscription at all.
  async function subscribe(input: LooseRecord, sender: Page): Promise<RealtimeSubscribeResult> {
    const { expectedUserId } = input;
    if (sender.destroyed) return failure('invalid', 'board_invite_realtime_sender_invalid');
    const [userId, subscriptionId] = [expectedUserId, input.subscriptionId].map(idOf);
    if (!userId || !subscriptionId) return failure('invalid', 'board_invite_realtime_input_invalid');
    const held = ofWindow.get(sender.id);
    // If the old subscription is still connecting, closing it settles its promise with
    // `cancelled`, so the earlier caller is not left waiting.
    if (held) close(held);
    const current = session.getCurrentSession();
    const accessToken = textOf(current?.access_token);
    if (!session.isCurrentSessionUsable() || !accessToken) {
      return failure('auth_unavailable', 'board_invite_auth_unavailable');
    }
    if (userIdOf(current) !== expectedUserId) return failure('account_mismatch', 'project_write_account_changed');

    const scope = session.captureAccountScope();
    const { promise, resolve } = Promise.withResolvers<RealtimeSubscribeResult>();
    // This callback and the two below use `subscription`, which is declared further down. That
    // works because they run later; one that ran before the declaration was reached would throw.
    const giveUp = () => refuse(subscription, failure('timed_out', 'board_invite_realtime_subscribe_timed_out'));
    // `unref` keeps a pending timer from holding the process open.
    const timer = setTimeout(giveUp, timeoutMs).unref();
    const forgetWindow = sender.once('destroyed', () => close(subscription));
    const client = openClient(scope);
    const forgetSession = forwardRefreshedTokens({
      session,
      scope,
      client,
      accessToken,
      onLost: () => end(subscription),
    });
    const subscription: Subscription = {
      sender,
      subscriptionId,
      userId,
      scope,
      client,
      sequence: 0,
      notices: new Map(),
      joined: false,
      closed: false,
      // A promise ignores every resolve after the first, which is why later outcomes may call this
      // freely.
      answer(result) {
        clearTimeout(timer);
        resolve(result);
      },
      release() {
        forgetWindow();
        forgetSession();
      },
    };
    // Registered before connecting starts, so that an unsubscribe or a new subscription can find
    // and cancel a join that is still under way.
    ofWindow.set(sender.id, subscription);
    void join(subscription, accessToken);
    return promise;
  }

  async function join(subscription: Subscription, accessToken: string): Promise<void> {
    const { client, userId, subscriptionId } = subscription;
    try {
      await client.realtime.setAuth(accessToken);
    } catch {
      refuse(subscription, failure('channel_error', 'board_invite_realtime_auth_failed'));
    }
    // The window may have closed, unsubscribed or timed out during the await, and a failed sign-in
    // has just closed the subscription. Without this check a channel would be opened that `close`
    // has no further chance to remove.
    if (subscription.closed) return;
    client
      .channel(`board-invites:${userId}`, { config: { private: true } })
      .on('broadcast', { event: 'changed' }, ({ payload }) => {
        const reason = REASONS.get(recordOf(payload).kind);
        // The account is checked again at each broadcast, because the session can change while the
        // channel stays open. In that case the window is told to subscribe again and does not get
        // the notice.
        if (!isCurrent(subscription)) end(subscription);
        else if (reason) notify(subscription, reason);
      })
      .subscribe((status) => {
        // Removing the channels in `close` can itself report `CLOSED`. The flag is set by then, so
        // that report is not taken for a new failure.
        if (subscription.closed) return;
        if (status === 'SUBSCRIBED') {
          subscription.joined = true;
          subscription.answer({ success: true, status: 'subscribed', error: null, subscriptionId });
        } else if (FAILURE_STATUSES.includes(status)) {
          if (subscription.joined) end(subscription);
          else refuse(subscription, failure('channel_error', `board_invite_realtime_${status.toLowerCase()}`));
        }
      });
  }

  function refuse(subscription: Subscription, result: Failure): void {
    // Must come before `close`, which answers `cancelled`; in the other order the real reason
    // would be lost.
    subscription.answer(result);
    close(subscription);
  }

  function isCurrent({ closed, scope }: Subscription): boolean {
    return !closed && session.isCurrentSessionUsable() && session.isAccountScopeCurrent(scope);
  }

  /** There is no automatic reconnect. */
  function end(subscription: Subscription): void {
    // Sent before closing, because `send` drops events of a closed subscription.
    send(subscription, 'resubscribe_required');
    close(subscription);
  }

  function notify(subscription: Subscription, reason: Reason): void {
    const { notices } = subscription;
    const notice = notices.get(reason) ?? createThrottle(() => send(subscription, reason), NOTICE_INTERVAL_MS);
    notices.set(reason, notice);
    notice.run();
  }

  function send(subscription: Subscription, reason: Reason): void {
    const { sender, subscriptionId, closed } = subscription;
    if (closed || sender.destroyed) return;
    subscription.sequence += 1;
    sendEvent(sender, 'board-share:invites-changed', { reason, sequence: subscription.sequence, subscriptionId });
  }

  function close(subscription: Subscription): void {
    if (subscription.closed) return;
    // Set before the cleanup, so that callbacks set off by it find the subscription closed and
    // return.
    subscription.closed = true;
    subscription.answer(failure('cancelled', 'board_invite_realtime_cancelled'));
    subscription.release();
    for (const notice of subscription.notices.values()) notice.cancel();
    // Removes the entry only if it is still this subscription, so that closing an old one cannot
    // drop its successor.
    if (ofWindow.get(subscription.sender.id) === subscription) ofWindow.delete(subscription.sender.id);
    subscription.client.removeAllChannels().catch((error) => {
      console.warn('[board-invite:realtime] cleanup failed:', { code: codeOf(error) ?? 'channel_cleanup_failed' });
    });
  }

  function unsubscribe(input: LooseRecord, sender: Page): RealtimeSubscribeResult {
    if (sender.destroyed) return failure('invalid', 'board_invite_realtime_sender_invalid');
    const held = ofWindow.get(sender.id);
    const [userId, subscriptionId] = [input.expectedUserId, input.subscriptionId].map(idOf);
    // An unsubscribe that names another subscription counts as success and changes nothing. If a
    // window subscribes as A, then as B, a late unsubscribe for A leaves B running.
    if (!held || held.userId !== userId || held.subscriptionId !== subscriptionId)
      return { success: true, status: 'not_subscribed', error: null };
    close(held);
    return { success: true, status: 'unsubscribed', error: null };
  }

  return { subscribe, unsubscribe };
}

function idOf(value: unknown): string | undefined {
  return anyCaseUuid.safeParse(value).data;
}

function failure(status: Failure['status'], error: string): Failure {
  return { success: false, status, error };
}

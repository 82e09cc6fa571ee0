/** Shows the pointers of users who view the same review at the same time. Their access is checked again regularly. */

import { REALTIME_LISTEN_TYPES, type RealtimeChannel, type SupabaseClient } from '@supabase/supabase-js';
import type { Page } from '../../../../desktop/contract.ts';
import { consumeRate } from '../../../../shared/async/consumeRate.ts';
import type {
  BoardLiveReviewResult,
  LiveReviewRole,
  LiveReviewStatus,
  LiveReviewUpdate,
} from '../../../../shared/channels/boardLiveReview.ts';
import { codedError, codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { isRecord, type LooseRecord } from '../../../../shared/records/looseValues.ts';
import { sendEvent } from '../../../bridge/channels.ts';
import { accountClient } from '../../../supabase/userDataClient.ts';
import { type CursorMessage, participantsIn, readCursorMessage } from './liveReviewRules.ts';
import { createReviewSubscriptions, type Subscription, type SubscriptionDependencies } from './reviewSubscriptions.ts';

/**
 * Exchanges pointer positions and the list of present users between windows that have the same
 * board open, over a private realtime channel. The shared subscription code controls access,
 * joining and closing; this code adds the channel's listeners and keeps the counters of each
 * subscription beside it. Incoming presence and pointers are filtered and sent to the window as
 * numbered events, while publish takes the opposite way. After a successful join, a repeating
 * access check runs until the subscription closes.
 */
const ACCESS_REVALIDATE_MS = 15_000;
/**
 * Limits what a window may publish and also sets the minimum gap for remote pointers: 1,000 / 20 =
 * 50 ms.
 */
const CURSOR_RATE_LIMIT = 20;
/**
 * One budget for all remote users of a subscription together, not for each of them.
 */
const INCOMING_CURSOR_RATE_LIMIT = 80;
/** The minimum time between two positions of one user's pointer. */
const CURSOR_GAP_MS = 1_000 / CURSOR_RATE_LIMIT;

interface LiveAccess {
  accessRole: LiveReviewRole;
}

type LiveSubscription = Subscription<LiveAccess>;

/** The state of a subscription. */
interface Exchange {
  channel: RealtimeChannel;
  /**
   * The number of the last pointer this window tried to publish. Receivers drop numbers that don't
   * rise, so it must not be reset while the subscription lives.
   */
  ownSequence: number;
  ownTimes: number[];
  remoteTimes: number[];
  /** Connected users by session id; null until the first pointer arrives. */
  remote: Map<string, { sequence: number; at: number } | null>;
}

export interface LiveReviewOptions extends SubscriptionDependencies {
  clock?: () => number;
  revalidateMs?: number;
}

export function createLiveReview({
  clock = Date.now,
  revalidateMs = ACCESS_REVALIDATE_MS,
  ...surroundings
}: LiveReviewOptions = {}) {
  // Keyed weakly by the subscription, so the counters need no cleanup when it closes.
  const exchanges = new WeakMap<LiveSubscription, Exchange>();
  const dataClient = surroundings.dataClient ?? accountClient;

  const subscriptions = createReviewSubscriptions<LiveAccess>(
    {
      area: 'board_live_review',
      channelArea: 'board_live_review',
      tag: '[board-live-review]',
      readAccess: readLiveAccess,
      openChannel(subscription) {
        const { client, boardId, subscriptionId } = subscription;
        // The presence key is the subscription id, so two windows of one user count as two
        // participants. With "self" off, a window doesn't get its own pointer back. With "ack" on,
        // sending waits for the server's answer, which publish needs to report a failure.
        const channel = client.channel(`board-presence:${boardId}`, {
          config: { private: true, broadcast: { ack: true, self: false }, presence: { key: subscriptionId } },
        });
        const exchange: Exchange = { channel, ownSequence: 0, ownTimes: [], remoteTimes: [], remote: new Map() };
        exchanges.set(subscription, exchange);
        // Events can still arrive after the account has changed. Each one is therefore checked
        // first, and the subscription ends instead of passing data to the wrong account.
        const whileCurrent = (act: () => void) => {
          if (subscriptions.isCurrent(subscription)) act();
          else subscriptions.end(subscription, 'account_changed');
        };
        return channel
          .on(REALTIME_LISTEN_TYPES.PRESENCE, { event: 'sync' }, () =>
            whileCurrent(() => sendParticipants(subscription, exchange)),
          )
          .on(REALTIME_LISTEN_TYPES.BROADCAST, { event: 'cursor' }, (message) =>
            whileCurrent(() =>
              forwardCursor(subscription, exchange, isRecord(message.payload) ? message.payload : message),
            ),
          );
      },
      async enter(subscription, channel) {
        // A rejected call is treated like an answer other than "ok". The error thrown next makes
        // the join fail, and its code reaches the window as the answer to subscribe.
        const result = await channel.track({ sessionId: subscription.subscriptionId }).catch(() => 'error');
        if (result !== 'ok') throw codedError('board_live_review_presence_track_failed');
        // Starts only once the user is present, so a failed join leaves no check behind.
        scheduleRevalidation(subscription);
      },
      tellEnd: (subscription, reason) => sendStatus(subscription, { status: 'resubscribe_required', reason }),
    },
    surroundings,
  );

  function sendParticipants(subscription: LiveSubscription, exchange: Exchange): void {
    const participants = participantsIn(exchange.channel.presenceState(), subscription.subscriptionId);
    // Rebuilds the map from the current participants. Users who left disappear, so their late
    // pointers are dropped; users who stayed keep their last sequence and time; new ones start
    // with null.
    exchange.remote = new Map(participants.map(({ sessionId }) => [sessionId, exchange.remote.get(sessionId) ?? null]));
    send(subscription, { type: 'presence', participants });
  }

  // Passes a remote pointer on only if it is valid, comes from a present user, is newer than the
  // last one and fits the rate limits. A dropped pointer leaves the stored state of its sender
  // unchanged.
  function forwardCursor(subscription: LiveSubscription, { remote, remoteTimes }: Exchange, payload: unknown): void {
    let cursor: CursorMessage;
    try {
      cursor = readCursorMessage(payload);
    } catch {
      // Ignore invalid messages from other users.
      return;
    }
    const { sessionId: actorSessionId, sequence: remoteSequence, x, y, visible } = cursor;
    const last = remote.get(actorSessionId);
    // Undefined means that the sender isn't in the presence list; null means that no pointer has
    // come yet, so any sequence is accepted. After sequence 7, a message with 6 or 7 is dropped
    // and 8 goes on.
    if (last === undefined || (last && remoteSequence <= last.sequence)) return;
    const now = clock();
    // Always pass on that a pointer has left. Otherwise it would remain on the board.
    if (visible && last && now - last.at < CURSOR_GAP_MS) return;
    if (!consumeRate(remoteTimes, INCOMING_CURSOR_RATE_LIMIT, now)) return;
    remote.set(actorSessionId, { sequence: remoteSequence, at: now });
    send(subscription, { type: 'cursor', actorSessionId, remoteSequence, x, y, visible });
  }

  // Sends the window's own pointer to the others. The window must have finished joining; a
  // subscription that is still being set up is answered with "not_subscribed".
  async function publish(input: LooseRecord, sender: Page): Promise<BoardLiveReviewResult> {
    const asked = subscriptions.readInput(input, sender);
    if ('status' in asked) return asked;
    const subscription = subscriptions.find(asked, sender);
    const exchange = subscription && exchanges.get(subscription);
    if (!subscription?.joined || !exchange) return refusal('not_subscribed', 'board_live_review_not_subscribed');
    if (!subscriptions.isCurrent(subscription)) {
      subscriptions.end(subscription, 'account_changed');
      return refusal('account_mismatch', 'project_write_account_changed');
    }
    if (input.kind !== 'cursor') return refusal('invalid', 'board_live_review_publish_kind_invalid');
    // Counted before the coordinates are validated, so invalid positions use up the limit too.
    if (!consumeRate(exchange.ownTimes, CURSOR_RATE_LIMIT, clock())) {
      return refusal('rate_limited', 'board_live_review_cursor_rate_limited');
    }
    // Raised before validation as well. A refused position leaves a gap in the numbers, which does
    // no harm because receivers only compare for greater.
    exchange.ownSequence += 1;
    let payload: CursorMessage;
    try {
      const { x, y, visible } = input;
      // Uses the same validation as the receivers, so a position they would ignore is refused here
      // with a reason. The session id is the subscription id and can't be chosen separately by the
      // input.
      payload = readCursorMessage({ sessionId: asked.subscriptionId, sequence: exchange.ownSequence, x, y, visible });
    } catch (error) {
      return refusal('invalid', messageOf(error));
    }
    // Turns both kinds of failure into a reason: an answer of "error" and a rejected promise each
    // give "cursor_send_error". Null means that the message was sent.
    const sent = await exchange.channel
      .send({ type: 'broadcast', event: 'cursor', payload })
      .then((result) => (result === 'ok' ? null : `cursor_send_${result || 'unknown'}`))
      .catch(() => 'cursor_send_error');
    if (sent === null) return { success: true, status: 'published', error: null };
    // The failure is reported twice, as an event and as the answer. The subscription stays open,
    // so the next position can be tried.
    sendStatus(subscription, { status: 'publish_failed', reason: sent });
    return refusal('publish_failed', 'board_live_review_publish_failed');
  }

  function scheduleRevalidation(subscription: LiveSubscription): void {
    // A single timer that each successful check sets again, so two checks of one subscription
    // never overlap. It doesn't keep the process alive.
    setTimeout(() => void revalidate(subscription), revalidateMs).unref();
  }

  /** Checks the access again, so that a user who lost it no longer sees the others. */
  async function revalidate(subscription: LiveSubscription): Promise<void> {
    if (subscription.closed) return;
    const { scope, userId, boardId, access } = subscription;
    // Keeps a check that failed apart from null, which means that the access is gone. Both end the
    // subscription, but with different reasons.
    const found = await readLiveAccess(dataClient(scope), userId, boardId).catch((error) => {
      console.warn('[board-live-review] access check failed:', codeOf(error));
      return 'failed' as const;
    });
    // The subscription may have closed during the wait. Then there is nobody to notify and no
    // further check to plan.
    if (subscription.closed) return;
    if (!subscriptions.isCurrent(subscription)) return subscriptions.end(subscription, 'account_changed');
    if (found !== 'failed' && found?.accessRole === access.accessRole) return scheduleRevalidation(subscription);
    // Must come before closing, because send ignores closed subscriptions.
    sendStatus(subscription, endOf(found));
    subscriptions.close(subscription);
  }

  function sendStatus(subscription: LiveSubscription, status: LiveReviewStatus): void {
    send(subscription, { type: 'status', ...status });
  }

  function send(subscription: LiveSubscription, news: LiveReviewUpdate): void {
    const { sender, boardId, subscriptionId } = subscription;
    if (subscription.closed || sender.destroyed) return;
    // Presence, pointer and status events share this count, so the first event of a subscription
    // has number 1 whatever its type.
    subscription.sequence += 1;
    sendEvent(sender, 'board-live-review:event', {
      boardId,
      subscriptionId,
      sequence: subscription.sequence,
      ...news,
    });
  }

  const { subscribe, unsubscribe } = subscriptions;
  return { subscribe, unsubscribe, publish };
}

/**
 * Chooses the reason for ending after a check that didn't confirm the old role. A role that is
 * still valid but different, such as "owner" becoming "reviewer", asks the window to subscribe
 * again, since its answer carried the old role.
 */
function endOf(access: LiveAccess | 'failed' | null): LiveReviewStatus {
  if (access === 'failed') return { status: 'authorization_unavailable', reason: 'access_recheck_failed' };
  if (!access) return { status: 'access_revoked', reason: 'access_removed' };
  return { status: 'resubscribe_required', reason: 'role_changed' };
}

/**
 * The user id isn't sent: the database function gets only the board, and the client stands for the
 * account. Null means no access.
 */
async function readLiveAccess(client: SupabaseClient, _userId: string, boardId: ProjectId): Promise<LiveAccess | null> {
  const { data: role, error } = await client.rpc('current_board_live_access_role', { p_board_id: boardId });
  if (error) throw codedError('board_live_review_access_check_failed');
  if (role === null) return null;
  // An unknown role is an error, not a lack of access. It refuses a new subscription and ends an
  // existing one as "authorization_unavailable".
  if (role !== 'owner' && role !== 'reviewer') throw codedError('board_live_review_access_role_invalid');
  return { accessRole: role };
}

type Refusal = Extract<BoardLiveReviewResult, { success: false }>;

function refusal(status: Refusal['status'], error: string): Refusal {
  return { success: false, status, error };
}

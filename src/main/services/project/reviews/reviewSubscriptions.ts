/**
 * Manages the subscriptions of windows to events of one board. The access is checked first, and then a private channel
 * is joined. A new subscription of a window replaces the previous one. When a subscription ends, the window is
 * notified; there is no automatic reconnect.
 */

import type { RealtimeChannel, SupabaseClient } from '@supabase/supabase-js';
import type { Page } from '../../../../desktop/contract.ts';
import type { ReviewSubscribeResult } from '../../../../shared/channels/boardReview.ts';
import { codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { type LooseRecord, textOf } from '../../../../shared/records/looseValues.ts';
import { anyCaseUuid } from '../../../../shared/records/shapes.ts';
import {
  type AccountScope,
  type AuthSessionProvider,
  authSessionProvider,
  userIdOf,
} from '../../../supabase/auth/authSessionProvider.ts';
import { forwardRefreshedTokens } from '../../../supabase/realtimeSignIn.ts';
import { accountClient, createRealtimeClient } from '../../../supabase/userDataClient.ts';
import { reviewRules } from './reviewRules.ts';

/**
 * Takes a window from a request to a joined private channel and cleans up afterwards. Subscribe
 * validates the input, checks session and access, opens a separate client and waits for the
 * channel; a change of account or a newer request stops it between these steps. One map holds the
 * latest request of each window, another the subscription that came out of it. All endings lead
 * through close, which releases the timer, listeners and channels once. What is special about a
 * kind of event comes from the functions passed in.
 */
export const SUBSCRIBE_TIMEOUT_MS = 10_000;
/**
 * Before the join is complete, these statuses become part of an error code: "TIMED_OUT" gives
 * "board_review_realtime_timed_out" for review notices.
 */
const FAILURE_STATUSES = ['CHANNEL_ERROR', 'TIMED_OUT', 'CLOSED'];

type Failure = Extract<ReviewSubscribeResult, { success: false }>;
type Ended = Extract<ReviewSubscribeResult, { status: 'unsubscribed' | 'not_subscribed' }>;
type Subscribed<Access> = Extract<ReviewSubscribeResult, { status: 'subscribed' }> & Access;
type NotFound = Extract<ReviewSubscribeResult, { status: 'board_not_found' }>;
export type SubscribeAnswer<Access> = Subscribed<Access> | NotFound | Failure;

export interface Subscription<Access> {
  sender: Page;
  boardId: ProjectId;
  subscriptionId: string;
  userId: string;
  access: Access;
  scope: AccountScope;
  /** A client with its own realtime connection. */
  client: SupabaseClient;
  /** The number of the last event that was sent to the window. */
  sequence: number;
  /**
   * Decides how a failure reaches the window: before joining as the answer to subscribe,
   * afterwards through tellEnd.
   */
  joined: boolean;
  /**
   * Never returns to false. Callbacks that run late check it and stop.
   */
  closed: boolean;
}

export interface SubscriptionKind<Access extends object> {
  /** The prefix of error codes for invalid input and for the account. */
  area: string;
  /** The prefix of error codes for the channel. */
  channelArea: string;
  /** The prefix of log lines. */
  tag: string;
  /** Returns the account's access to the board, or null if there is no such board for it. */
  readAccess(client: SupabaseClient, userId: string, boardId: ProjectId): Promise<Access | null>;
  /** Creates the channel with its listeners, without joining it. */
  openChannel(subscription: Subscription<Access>): RealtimeChannel;
  /** Makes the window a member of the channel. If it throws, the error's code is returned to the window. */
  enter?(subscription: Subscription<Access>, channel: RealtimeChannel): Promise<void>;
  /**
   * Called while the subscription is still open, so an implementation can still send an event to
   * the window.
   */
  tellEnd(subscription: Subscription<Access>, reason: 'account_changed' | 'channel_error'): void;
}

export interface SubscriptionDependencies {
  session?: AuthSessionProvider;
  dataClient?: (scope: AccountScope) => SupabaseClient;
  /**
   * Closing a subscription removes all channels of its client, so each subscription needs a client
   * of its own.
   */
  openClient?: (scope: AccountScope) => SupabaseClient;
  timeoutMs?: number;
}

export function createReviewSubscriptions<Access extends object>(
  kind: SubscriptionKind<Access>,
  {
    session = authSessionProvider,
    dataClient = accountClient,
    openClient = createRealtimeClient,
    timeoutMs = SUBSCRIBE_TIMEOUT_MS,
  }: SubscriptionDependencies = {},
) {
  // Holds at most one subscription per window, including one that is still joining.
  const ofWindow = new Map<number, Subscription<Access>>();
  /** The latest request of each window. Older ones stop after their next wait. */
  const requested = new Map<number, { subscriptionId: string }>();
  // What must be undone for a subscription, with the answer to give if subscribe is still waiting.
  const releases = new WeakMap<Subscription<Access>, (answer: Failure) => void>();

  async function subscribe(input: LooseRecord, sender: Page): Promise<SubscribeAnswer<Access>> {
    const asked = readInput(input, sender);
    if ('status' in asked) return asked;
    const held = ofWindow.get(sender.id);
    // The old subscription goes before the new one is checked, so it is lost even if the new
    // request fails. The window gets no event about it.
    if (held) close(held);
    // A new object for each request. Comparing the object, not the id, tells apart two requests
    // that use the same subscription id.
    const request = { subscriptionId: asked.subscriptionId };
    requested.set(sender.id, request);
    const answer = await admit(asked, sender, () => requested.get(sender.id) === request && !sender.destroyed);
    // A failed request removes only its own entry. If a newer one has taken its place, that one
    // must stay.
    const isWithout = answer.status !== 'subscribed' && requested.get(sender.id) === request;
    if (isWithout) requested.delete(sender.id);
    return answer;
  }

  // Does the checks that need no channel. The session is checked again after each wait, because
  // the user may sign out or switch accounts meanwhile.
  async function admit(asked: Asked, sender: Page, isWanted: () => boolean): Promise<SubscribeAnswer<Access>> {
    const { boardId, userId } = asked;
    const current = session.getCurrentSession();
    if (!current || !session.isCurrentSessionUsable()) return withoutSession();
    if (userIdOf(current)?.toLowerCase() !== userId) return accountChanged();
    const scope = session.captureAccountScope();
    // Also false when a newer request or an unsubscribe has replaced this one or the window is
    // gone. These cases get the same answer as a changed account.
    const mayGoOn = () => isWanted() && session.isCurrentSessionUsable() && session.isAccountScopeCurrent(scope);

    let access: Access | null;
    try {
      access = await kind.readAccess(dataClient(scope), userId, boardId);
    } catch (error) {
      return failure('remote_error', codeOf(error) ?? `${kind.channelArea}_access_check_failed`);
    }
    if (!mayGoOn()) return accountChanged();
    if (!access) return { success: true, status: 'board_not_found', error: null, boardId };

    // Read again after the access check, since the session may have renewed its token during the
    // wait.
    const accessToken = textOf(session.getCurrentSession()?.access_token);
    if (!accessToken) return withoutSession();
    const client = openClient(scope);
    const state = { sequence: 0, joined: false, closed: false };
    const subscription = { ...asked, sender, access, scope, client, ...state };
    try {
      // The private channel is joined with this token, so it must be set before joining.
      await client.realtime.setAuth(accessToken);
    } catch {
      return channelFailure('auth_failed');
    }
    return mayGoOn() ? join(subscription, accessToken) : accountChanged();
  }

  // Waits for the channel and answers once. Success, failure, timeout and closing all settle the
  // same promise, and the first of them counts.
  function join(subscription: Subscription<Access>, accessToken: string): Promise<SubscribeAnswer<Access>> {
    const { sender, boardId, subscriptionId, access, scope, client } = subscription;
    const { promise, resolve } = Promise.withResolvers<SubscribeAnswer<Access>>();
    // The order matters: close also answers, with "cancelled". Resolving first lets the window see
    // the real reason.
    const refuse = (answer: Failure) => {
      resolve(answer);
      close(subscription);
    };
    // Covers joining the channel as well as entering it afterwards.
    const timer = setTimeout(() => refuse(failure('timed_out', code('subscribe_timed_out'))), timeoutMs).unref();
    const forgetWindow = sender.once('destroyed', () => close(subscription));
    const onLost = (reason: 'account_changed' | 'channel_error') => end(subscription, reason);
    const forgetSession = forwardRefreshedTokens({ session, scope, client, accessToken, onLost });
    // Set before the channel is opened, so that closing at any later point finds it. Resolving has
    // no effect if subscribe was already answered.
    releases.set(subscription, (answer) => {
      clearTimeout(timer);
      forgetWindow();
      forgetSession();
      resolve(answer);
    });
    // Stored before the join is complete, so that unsubscribe or a newer request can close it
    // while it waits.
    ofWindow.set(sender.id, subscription);

    const enter = async (channel: RealtimeChannel) => {
      try {
        await kind.enter?.(subscription, channel);
      } catch (error) {
        return refuse(failure('channel_error', codeOf(error) ?? code('subscribe_failed')));
      }
      // It was closed during the wait, for example by the timeout, and close has already given the
      // answer.
      if (subscription.closed) return;
      if (!isCurrent(subscription)) return refuse(accountChanged());
      // Only the timer stops here. The listeners for the window and the session stay until the
      // subscription closes.
      clearTimeout(timer);
      subscription.joined = true;
      resolve({ success: true, status: 'subscribed', error: null, boardId, subscriptionId, ...access });
    };
    const channel = kind.openChannel(subscription);
    channel.subscribe((status) => {
      // Removing the channel can itself report "CLOSED". That must not be taken for a new failure.
      if (subscription.closed) return;
      if (status === 'SUBSCRIBED' && !subscription.joined) void enter(channel);
      else if (FAILURE_STATUSES.includes(status)) {
        if (subscription.joined) end(subscription, 'channel_error');
        else refuse(channelFailure(status.toLowerCase()));
      }
    });
    return promise;
  }

  function isCurrent({ closed, scope }: Subscription<Access>): boolean {
    return !closed && session.isCurrentSessionUsable() && session.isAccountScopeCurrent(scope);
  }

  // Ends a subscription with a notice to the window, whereas close is silent. Later calls do
  // nothing, so the window is told once.
  function end(subscription: Subscription<Access>, reason: 'account_changed' | 'channel_error'): void {
    if (subscription.closed) return;
    kind.tellEnd(subscription, reason);
    close(subscription);
  }

  function close(subscription: Subscription<Access>): void {
    if (subscription.closed) return;
    // Set before the cleanup, so that callbacks triggered by it see a closed subscription and
    // return.
    subscription.closed = true;
    releases.get(subscription)?.(failure('cancelled', code('cancelled')));
    const { sender, subscriptionId, client } = subscription;
    // The window may already have a newer subscription, which must not be removed.
    if (ofWindow.get(sender.id) === subscription) ofWindow.delete(sender.id);
    if (requested.get(sender.id)?.subscriptionId === subscriptionId) requested.delete(sender.id);
    // Not awaited, because the window needn't wait for the cleanup. A failure is only logged.
    client.removeAllChannels().catch((error) => console.warn(`${kind.tag} channel cleanup failed:`, messageOf(error)));
  }

  function unsubscribe(input: LooseRecord, sender: Page): Ended | Failure {
    const asked = readInput(input, sender);
    if ('status' in asked) return asked;
    // Withdraws a request that is still being checked and has no subscription yet. It stops after
    // its current wait, while this call answers "not_subscribed".
    if (requested.get(sender.id)?.subscriptionId === asked.subscriptionId) requested.delete(sender.id);
    const held = find(asked, sender);
    if (!held) return { success: true, status: 'not_subscribed', error: null };
    close(held);
    return { success: true, status: 'unsubscribed', error: null };
  }

  // Board, subscription and user must all match, so a late call for a replaced subscription
  // doesn't affect the current one.
  function find({ boardId, subscriptionId, userId }: Asked, sender: Page): Subscription<Access> | null {
    const held = ofWindow.get(sender.id);
    const isMeant =
      held?.subscriptionId === subscriptionId && held.boardId === boardId && held.userId === userId && !held.closed;
    return isMeant ? held : null;
  }

  interface Asked {
    boardId: ProjectId;
    subscriptionId: string;
    userId: string;
  }

  // Returns either the valid ids or a failure. Only the failure has a status, and callers tell the
  // two apart by that. With several invalid fields, the first check below decides the code.
  function readInput(input: LooseRecord, sender: Page): Asked | Failure {
    const boardId = reviewRules.boardId.safeParse(input.boardId).data;
    const [userId, subscriptionId] = [input.expectedUserId, input.subscriptionId].map(idOf);
    if (sender.destroyed) return failure('invalid', code('sender_invalid'));
    if (!userId) return failure('invalid', `${kind.area}_expected_user_required`);
    if (!boardId) return failure('invalid', `${kind.area}_board_id_invalid`);
    if (!subscriptionId) return failure('invalid', code('subscription_id_invalid'));
    return { boardId, subscriptionId, userId };
  }

  const code = (reason: string) => `${kind.channelArea}_${reason}`;
  const withoutSession = () => failure('auth_unavailable', `${kind.area}_auth_unavailable`);
  const accountChanged = () => failure('account_mismatch', 'project_write_account_changed');
  const channelFailure = (reason: string) => failure('channel_error', code(reason));

  return { subscribe, unsubscribe, readInput, find, isCurrent, end, close };
}

function idOf(value: unknown): string | undefined {
  return anyCaseUuid.safeParse(value).data;
}

function failure(status: Failure['status'], error: string): Failure {
  return { success: false, status, error };
}

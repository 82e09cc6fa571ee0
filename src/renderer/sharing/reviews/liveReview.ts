/** Receives the pointers of others in the review of a board, and sends the own pointer. */

import { createStore } from 'zustand/vanilla';
import type { Point } from '../../../shared/board/model.ts';
import type { BoardLiveReviewEvent } from '../../../shared/channels/boardLiveReview.ts';
import type { ReviewSubscription } from '../../../shared/channels/boardReview.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { type InvokeMain, invokeMain, type OnMainEvent, onMainEvent, sendToMain } from '../../bridge/index.ts';

export interface LiveCursor extends Point {
  /** The time of the last movement. */
  at: number;
}

export interface LiveReviewState {
  lastEventSequence: number;
  participants: readonly string[];
  /** The key is the session id. People whose pointer is outside the board have no entry. */
  cursors: Readonly<Record<string, LiveCursor>>;
}

export const NOBODY: LiveReviewState = { lastEventSequence: 0, participants: [], cursors: {} };

/** Ignores outdated events and those of earlier subscriptions. */
export function applyLiveReviewEvent(
  state: LiveReviewState,
  event: BoardLiveReviewEvent | null | undefined,
  subscription: { boardId: ProjectId; subscriptionId: string },
  now: number,
): LiveReviewState {
  if (event?.boardId !== subscription.boardId || event.subscriptionId !== subscription.subscriptionId) return state;
  const { sequence: lastEventSequence } = event;
  if (!Number.isSafeInteger(lastEventSequence) || lastEventSequence <= state.lastEventSequence) return state;
  const { [event.type === 'cursor' ? event.actorSessionId : '']: _moved, ...others } = state.cursors;
  switch (event.type) {
    case 'presence': {
      const participants = event.participants.map(({ sessionId }) => sessionId);
      const still = Object.entries(state.cursors).filter(([sessionId]) => participants.includes(sessionId));
      return { lastEventSequence, participants, cursors: Object.fromEntries(still) };
    }
    case 'cursor': {
      const { actorSessionId, x, y, visible } = event;
      const cursors = visible ? { ...others, [actorSessionId]: { x, y, at: now } } : others;
      return { ...state, lastEventSequence, cursors };
    }
    case 'status':
      return { ...state, lastEventSequence };
    default:
      return state;
  }
}

export interface LiveReviewOptions {
  userId: string;
  boardId: ProjectId;
  /** The id of this window in the board's list of participants, so that others can match the pointer to a person. */
  sessionId: string;
  invoke?: InvokeMain;
  onEvent?: OnMainEvent;
  send?: typeof sendToMain;
}

/** Stays below the rate limit of the main process, which would drop the last position. */
const POINT_INTERVAL_MS = 60;
const RETRY_MS = 15_000;

/** Rejects if the answer does not confirm exactly this subscription, or that the board does not exist. */
export async function subscribeLiveReviewConfirmed(asked: ReviewSubscription, invoke: InvokeMain) {
  const answer = await invoke('board-live-review:subscribe', asked);
  if (answer.success && 'boardId' in answer && answer.boardId === asked.boardId) {
    if (answer.status === 'board_not_found') return answer;
    const isOwn = answer.status === 'subscribed' && answer.subscriptionId === asked.subscriptionId;
    if (isOwn && ['owner', 'reviewer'].includes(answer.accessRole)) return answer;
  }
  throw Object.assign(codedError(answer.error || 'board_live_review_subscribe_unconfirmed'), { answer });
}

export type LiveReview = ReturnType<typeof createLiveReview>;

export function createLiveReview(options: LiveReviewOptions) {
  const { userId: expectedUserId, boardId, sessionId } = options;
  const { invoke = invokeMain, onEvent = onMainEvent, send = sendToMain } = options;
  const store = createStore<LiveReviewState>(() => NOBODY);
  let subscription = { expectedUserId, boardId, subscriptionId: sessionId };
  let retry: ReturnType<typeof setTimeout> | undefined;
  let pointing: ReturnType<typeof setTimeout> | undefined;
  let place: Point = { x: 0, y: 0 };
  let isVisible = false;
  /** The position has changed since it was last sent. */
  let isUnsent = false;
  let isJoined = false;

  async function join(): Promise<void> {
    const asked = subscription;
    const answer = await subscribeLiveReviewConfirmed(asked, invoke).catch(() => null);
    if (asked !== subscription) return;
    isJoined = answer?.status === 'subscribed';
    if (answer) sendPosition();
    else joinAgain();
  }

  function joinAgain(): void {
    isJoined = false;
    store.setState(NOBODY, true);
    clearTimeout(retry);
    retry = setTimeout(() => {
      // Keep the id, because others don't show pointers of unknown sessions.
      subscription = { ...subscription };
      void join();
    }, RETRY_MS);
  }

  const unlisten = onEvent('board-live-review:event', (_, event) => {
    const state = store.getState();
    const next = applyLiveReviewEvent(state, event, subscription, Date.now());
    if (next === state) return;
    store.setState(next, true);
    // New participants don't know the position of a pointer that is not moving, so send it again.
    if (next.participants.some((sessionId) => !state.participants.includes(sessionId))) sendPosition();
    if (event.type !== 'status' || event.status === 'publish_failed') return;
    if (event.status === 'access_revoked') store.setState(NOBODY, true);
    else joinAgain();
  });

  function sendPosition(): void {
    isUnsent = true;
    pointing ??= setTimeout(flush, 0);
  }

  function flush(): void {
    pointing = undefined;
    if (!isUnsent || !isJoined) return;
    isUnsent = false;
    send('board-live-review:publish', { ...subscription, kind: 'cursor', ...place, visible: isVisible });
    pointing = setTimeout(flush, POINT_INTERVAL_MS);
  }

  void join();
  return {
    store,
    /** Pass null when the pointer leaves the board. */
    point(next: Point | null): void {
      place = next ?? place;
      isVisible = next !== null;
      sendPosition();
    },
    close(): void {
      clearTimeout(retry);
      clearTimeout(pointing);
      unlisten();
      const left = subscription;
      subscription = { ...subscription, subscriptionId: '' };
      // The main process also ends the subscription when the window closes.
      invoke('board-live-review:unsubscribe', left).catch(() => {});
    },
  };
}

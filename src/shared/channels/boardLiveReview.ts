/** Shows the pointers of people who look at the review of a board at the same time. */
import type { ProjectId } from '../ids.ts';
import type { ReviewSubscription } from './boardReview.ts';
import type { Call } from './form.ts';
import type { ProjectRefusal } from './projectAnswers.ts';

/** Team boards have no live review. */
export type LiveReviewRole = 'owner' | 'reviewer';

export type BoardLiveReviewResult =
  | {
      success: true;
      status: 'subscribed';
      error: null;
      boardId: ProjectId;
      subscriptionId: string;
      accessRole: LiveReviewRole;
    }
  | { success: true; status: 'board_not_found'; error: null; boardId: ProjectId }
  | { success: true; status: 'unsubscribed' | 'not_subscribed' | 'published'; error: null }
  | {
      success: false;
      status:
        | 'invalid'
        | 'not_subscribed'
        | 'auth_unavailable'
        | 'account_mismatch'
        | 'remote_error'
        | 'channel_error'
        | 'timed_out'
        | 'cancelled'
        | 'rate_limited'
        | 'publish_failed';
      error: string;
    };

export interface LiveReviewCursor extends ReviewSubscription {
  kind: 'cursor';
  /** In board coordinates. */
  x: number;
  y: number;
  visible: boolean;
}

/** Contains neither the name nor the account, so that participants stay anonymous. */
export interface LiveReviewParticipant {
  sessionId: string;
}

export type LiveReviewStatus =
  /** The subscription ends after each of these three. */
  | { status: 'resubscribe_required'; reason: 'account_changed' | 'role_changed' | 'channel_error' }
  | { status: 'access_revoked'; reason: 'access_removed' }
  | { status: 'authorization_unavailable'; reason: 'access_recheck_failed' }
  | { status: 'publish_failed'; reason: string };

export type LiveReviewUpdate =
  | { type: 'presence'; participants: readonly LiveReviewParticipant[] }
  | { type: 'cursor'; actorSessionId: string; remoteSequence: number; x: number; y: number; visible: boolean }
  | ({ type: 'status' } & LiveReviewStatus);

export type BoardLiveReviewEvent = {
  boardId: ProjectId;
  subscriptionId: string;
  /** Starts at 1. */
  sequence: number;
} & LiveReviewUpdate;

export interface BoardLiveReviewCalls {
  'board-live-review:subscribe': Call<ReviewSubscription, BoardLiveReviewResult | ProjectRefusal>;
  'board-live-review:unsubscribe': Call<ReviewSubscription, BoardLiveReviewResult>;
}

export interface BoardLiveReviewMessages {
  'board-live-review:publish': LiveReviewCursor;
}

export interface BoardLiveReviewEvents {
  'board-live-review:event': BoardLiveReviewEvent;
}

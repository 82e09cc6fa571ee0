/** Reviews of boards: threads of comments, pinned to a place or to a node. They live on the server alone. */
import type { Shared } from './boardShare.ts';
import type { Call } from './form.ts';
import type { OfKnownAccount, ProjectRefusal } from './projectAnswers.ts';

/** The first two on boards that people share, the others on boards of a team. */
export type ReviewAccessRole = 'owner' | 'reviewer' | 'admin' | 'editor' | 'external_editor';
export type ReviewThreadStatus = 'open' | 'resolved';

export type BoardReviewAnchor =
  { kind: 'board'; x: number; y: number; nodeId: null } | { kind: 'node'; x: null; y: null; nodeId: string };

export interface BoardReviewComment {
  id: string;
  /** Answers are one level deep. */
  parentCommentId: string | null;
  authorUserId: string | null;
  authorDisplayName: string | null;
  /** Null once it is deleted. */
  body: string | null;
  mediaAssetIds: readonly string[];
  isDeleted: boolean;
  createdAt: string;
  updatedAt: string;
}

export interface BoardReviewThread {
  id: string;
  boardId: string;
  anchor: BoardReviewAnchor;
  status: ReviewThreadStatus;
  /** Every change names the version that its page last saw. */
  stateVersion: number;
  createdBy: string | null;
  resolvedBy: string | null;
  resolvedAt: string | null;
  createdAt: string;
  updatedAt: string;
  comments: readonly BoardReviewComment[];
}

export interface BoardReviewSnapshot {
  status: 'ok' | 'board_not_found';
  boardId: string;
  accessRole: ReviewAccessRole | null;
  canWrite: boolean;
  /** May delete what others wrote. */
  canModerate: boolean;
  threads: readonly BoardReviewThread[];
  /** There may be more than one snapshot holds. */
  truncated: boolean;
}

interface OfReviewedBoard extends OfKnownAccount {
  boardId: string;
}

interface OfThread extends OfReviewedBoard {
  threadId: string;
  expectedStateVersion: number;
}

interface NewComment {
  /** A UUID that the page makes. */
  commentId: string;
  /** 1 to 4,000 characters without white space around them. */
  body: string;
  /** Up to four pictures that are stored already. */
  mediaAssetIds?: readonly string[];
}

/** Where a board or thread is gone, or may only be read. */
type Unreachable = 'board_not_found' | 'review_read_only';

export interface ReviewThreadCreation {
  status: 'created' | Unreachable;
  boardId: string;
  threadId: string | null;
  commentId: string | null;
  threadStatus: ReviewThreadStatus | null;
  stateVersion: number | null;
  createdAt: string | null;
  updatedAt: string | null;
}

export interface ReviewCommentCreation {
  status: 'created' | 'stale' | 'thread_resolved' | 'parent_not_found' | 'thread_not_found' | Unreachable;
  boardId: string;
  threadId: string;
  commentId: string | null;
  threadStatus: ReviewThreadStatus | null;
  stateVersion: number | null;
  createdAt: string | null;
  updatedAt: string | null;
}

export interface ReviewResolution {
  status: 'resolved' | 'reopened' | 'unchanged' | 'stale' | 'thread_not_found' | Unreachable;
  boardId: string;
  threadId: string;
  threadStatus: ReviewThreadStatus | null;
  stateVersion: number | null;
  resolvedBy: string | null;
  resolvedAt: string | null;
  updatedAt: string | null;
}

export interface ReviewCommentDeletion {
  status: 'deleted' | 'comment_not_found' | 'delete_forbidden' | 'stale' | 'thread_not_found' | Unreachable;
  boardId: string;
  threadId: string;
  commentId: string;
  stateVersion: number | null;
  deletedAt: string | null;
  updatedAt: string | null;
}

export interface ReviewThreadDeletion {
  status: 'deleted' | 'delete_forbidden' | 'stale' | 'thread_not_found' | Unreachable;
  boardId: string;
  threadId: string;
  deletedCommentCount: number | null;
  stateVersion: number | null;
  deletedAt: string | null;
}

export interface ReviewSubscription extends OfReviewedBoard {
  /** A UUID that the page chose; its notices carry it. */
  subscriptionId: string;
}

export type ReviewSubscribeResult =
  | { success: true; status: 'subscribed'; error: null; boardId: string; subscriptionId: string }
  | { success: true; status: 'board_not_found'; error: null; boardId: string }
  | { success: true; status: 'unsubscribed' | 'not_subscribed'; error: null }
  | {
      success: false;
      status:
        | 'invalid'
        | 'auth_unavailable'
        | 'account_mismatch'
        | 'remote_error'
        | 'channel_error'
        | 'timed_out'
        | 'cancelled';
      error: string;
    };

export interface BoardReviewChangedEvent {
  boardId: string;
  subscriptionId: string;
  /** From 1 on. */
  sequence: number;
  /** After "resubscribe_required" no more notices come until the page subscribes again. */
  reason: 'changed' | 'resubscribe_required';
}

export interface BoardReviewCalls {
  'board-review:get-snapshot': Call<OfReviewedBoard, Shared<BoardReviewSnapshot>>;
  'board-review:create-thread': Call<
    OfReviewedBoard & NewComment & { threadId: string; anchor: BoardReviewAnchor },
    Shared<ReviewThreadCreation>
  >;
  'board-review:add-comment': Call<
    OfThread & NewComment & { parentCommentId: string | null },
    Shared<ReviewCommentCreation>
  >;
  'board-review:set-resolution': Call<OfThread & { resolved: boolean }, Shared<ReviewResolution>>;
  'board-review:delete-comment': Call<OfThread & { commentId: string }, Shared<ReviewCommentDeletion>>;
  /** With all its comments, for good. */
  'board-review:delete-thread': Call<OfThread, Shared<ReviewThreadDeletion>>;
  'board-review:subscribe': Call<ReviewSubscription, ReviewSubscribeResult | ProjectRefusal>;
  'board-review:unsubscribe': Call<ReviewSubscription, ReviewSubscribeResult>;
}

export interface BoardReviewEvents {
  'board-review:changed': BoardReviewChangedEvent;
}

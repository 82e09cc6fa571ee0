import type { OpenCall } from './projectAnswers.ts';

export interface BoardLiveReviewCalls {
  'board-live-review:subscribe': OpenCall;
  'board-live-review:unsubscribe': OpenCall;
}

export interface BoardLiveReviewMessages {
  'board-live-review:publish': unknown;
}

export interface BoardLiveReviewEvents {
  'board-live-review:event': unknown;
}

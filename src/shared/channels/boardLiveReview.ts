import type { Unbuilt } from './form.ts';

export interface BoardLiveReviewCalls {
  'board-live-review:subscribe': Unbuilt;
  'board-live-review:unsubscribe': Unbuilt;
}

export interface BoardLiveReviewMessages {
  'board-live-review:publish': unknown;
}

export interface BoardLiveReviewEvents {
  'board-live-review:event': unknown;
}

import type { Call } from './form.ts';

export interface BoardLiveReviewCalls {
  'board-live-review:subscribe': Call<unknown, unknown>;
  'board-live-review:unsubscribe': Call<unknown, unknown>;
}

export interface BoardLiveReviewMessages {
  'board-live-review:publish': unknown;
}

export interface BoardLiveReviewEvents {
  'board-live-review:event': unknown;
}

import type { Call } from './form.ts';

export interface BoardReviewCalls {
  'board-review:get-snapshot': Call<unknown, unknown>;
  'board-review:create-thread': Call<unknown, unknown>;
  'board-review:add-comment': Call<unknown, unknown>;
  'board-review:set-resolution': Call<unknown, unknown>;
  'board-review:delete-comment': Call<unknown, unknown>;
  'board-review:delete-thread': Call<unknown, unknown>;
  'board-review:subscribe': Call<unknown, unknown>;
  'board-review:unsubscribe': Call<unknown, unknown>;
}

export interface BoardReviewEvents {
  'board-review:changed': unknown;
}

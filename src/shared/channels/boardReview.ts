import type { Unbuilt } from './form.ts';

export interface BoardReviewCalls {
  'board-review:get-snapshot': Unbuilt;
  'board-review:create-thread': Unbuilt;
  'board-review:add-comment': Unbuilt;
  'board-review:set-resolution': Unbuilt;
  'board-review:delete-comment': Unbuilt;
  'board-review:delete-thread': Unbuilt;
  'board-review:subscribe': Unbuilt;
  'board-review:unsubscribe': Unbuilt;
}

export interface BoardReviewEvents {
  'board-review:changed': unknown;
}

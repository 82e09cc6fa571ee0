import type { OpenCall } from './projectAnswers.ts';

export interface BoardReviewCalls {
  'board-review:get-snapshot': OpenCall;
  'board-review:create-thread': OpenCall;
  'board-review:add-comment': OpenCall;
  'board-review:set-resolution': OpenCall;
  'board-review:delete-comment': OpenCall;
  'board-review:delete-thread': OpenCall;
  'board-review:subscribe': OpenCall;
  'board-review:unsubscribe': OpenCall;
}

export interface BoardReviewEvents {
  'board-review:changed': unknown;
}

import { expect, it } from 'vitest';
import { codedError } from '../../../shared/errors/codedError.ts';
import { type ChangeFailure, changeFailureOf } from './changeFailure.ts';

it.each<[unknown, ChangeFailure]>([
  [codedError('project_not_saved_online'), 'offline'],
  [codedError('board_canvas_offline'), 'offline'],
  [new TypeError('fetch failed'), 'offline'],
  [codedError('board_trash_stale'), 'changedMeanwhile'],
  [codedError('project_read_only'), 'notAllowed'],
  [codedError('42501', { message: 'permission denied for table boards' }), 'notAllowed'],
  [codedError('board_move_body_not_saved'), 'stillSaving'],
  [codedError('markup_edit_locked'), 'slidesUnsent'],
  [codedError('markup_server_timeout'), 'offline'],
  [codedError('project_quota_exceeded'), 'storageFull'],
  [codedError('app_update_required'), 'updateNeeded'],
  [codedError('board_canvas_response_invalid'), 'unknown'],
  ['something else', 'unknown'],
])('returns the reason of %s', (error, failure) => {
  expect(changeFailureOf(error)).toBe(failure);
});

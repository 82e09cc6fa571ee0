/*
 * Checks how `changeFailureOf` turns errors into the few reasons that the user can be told. Sample
 * errors are paired with their reasons first, then a failed answer is sent through `confirmed` as
 * in the real actions. The last test reads the source tree from the working directory, so it
 * depends on where the tests are started.
 */
import { globSync, readFileSync } from 'node:fs';
import { expect, it } from 'vitest';
import { codedError } from '../../../shared/errors/codedError.ts';
import { confirmed } from '../actions/actionParts.ts';
import { type ChangeFailure, changeFailureOf, FAILURES } from './changeFailure.ts';

it.each<[unknown, ChangeFailure]>([
  [codedError('project_not_saved_online'), 'offline'],
  [codedError('board_canvas_offline'), 'offline'],
  [codedError('account_write_lease_acquire_failed'), 'offline'],
  [codedError('account_write_lease_release_uncertain'), 'offline'],
  [new TypeError('fetch failed'), 'offline'],
  [codedError('board_trash_stale'), 'changedMeanwhile'],
  [codedError('board_read_only'), 'notAllowed'],
  [codedError('board_canvas_last'), 'lastBoard'],
  [codedError('project_copy_response_invalid'), 'unknown'],
  [codedError('42501', { message: 'permission denied for table boards' }), 'notAllowed'],
  [codedError('board_move_body_not_saved'), 'stillSaving'],
  [codedError('markup_edit_locked'), 'slidesUnsent'],
  [codedError('markup_board_document_limit'), 'slidesUnsent'],
  [codedError('markup_server_timeout'), 'offline'],
  [codedError('project_quota_exceeded'), 'storageFull'],
  [codedError('ENOSPC'), 'diskFull'],
  [codedError('app_update_required'), 'updateNeeded'],
  [codedError('board_canvas_response_invalid'), 'unknown'],
  ['something else', 'unknown'],
])('returns the reason of %s', (error, failure) => {
  expect(changeFailureOf(error)).toBe(failure);
});

it('finds the reason if the database adds a general code', () => {
  const answer = {
    success: false,
    source: 'supabase-error',
    error: 'target_project_not_found',
    code: 'P0001',
  } as const;
  // Without this, the test would also pass if `confirmed` threw nothing.
  expect.assertions(1);
  try {
    confirmed(answer);
  } catch (error) {
    // The specific reason is in `error`, while `code` holds only the general `P0001`, so the
    // result shows that the former is not lost.
    expect(changeFailureOf(error)).toBe('changedMeanwhile');
  }
});

it('lists only codes that still exist', () => {
  const files = globSync(['src/{main,shared,renderer}/**/*.{ts,tsx}', 'cloud/**/*.{ts,sql}'], {
    exclude: ['**/*.test.ts', '**/changeFailure.ts', '**/commonFailures.ts'],
  });
  const source = files.map((file) => readFileSync(file, 'utf8')).join('\n');
  // Keys with digits or capitals, or of a single word, are not checked: `ENOSPC` and `42501` don't
  // match.
  const codes = Object.keys(FAILURES).filter((code) => /^[a-z]+(_[a-z]+)+$/.test(code));
  // A code counts as existing only where it stands in single quotes.
  expect(codes.filter((code) => !source.includes(`'${code}'`))).toEqual([]);
});

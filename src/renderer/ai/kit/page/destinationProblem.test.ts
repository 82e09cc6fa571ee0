import { expect, test } from 'vitest';
import { destinationProblemOf } from './destinationProblem.ts';

const READ_ONLY = { status: 'open', session: { viewOnly: 'shared' } } as const;
const FAILED = { status: 'failed', session: null } as const;

test.each([
  ['board_1', FAILED, { text: 'failed', isBlocking: false }],
  ['board_1', READ_ONLY, { text: 'readOnly', isBlocking: false }],
  ['teamboard_1', FAILED, { text: 'notOpened', isBlocking: true }],
  ['teamboard_1', READ_ONLY, { text: 'readOnly', isBlocking: true }],
  ['teamboard_1', { status: 'open', session: { viewOnly: null } } as const, null],
])('never lets the user pay for a run that was meant for a team: %s, %o', (boardId, board, problem) => {
  expect(destinationProblemOf({ tool: {}, boardId, board })).toEqual(problem);
});

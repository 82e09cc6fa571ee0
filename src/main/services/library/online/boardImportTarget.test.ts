/*
 * Runs the board check against a fake back end, first with requests that it accepts and then with
 * a table of refusals. `ask` turns a `World` into the parts that the check takes as its last
 * argument, so no real session, database or environment is involved. The defaults describe a
 * request that passes, and a case states only what differs from them.
 */
import { expect, test } from 'vitest';
import { requireBoardImportTarget } from './boardImportTarget.ts';

const [MINA, JUN] = ['00000000-0000-4000-8000-000000000001', '00000000-0000-4000-8000-000000000002'];
const TEAM_BOARD = 'teamboard_1';

interface World {
  signedIn?: string | null;
  /** The back end's answer for the board. */
  row?: { data: object | null; error: object | null };
  isCurrent?: boolean;
  /** The reason why there is no session. */
  failure?: 'auth_required' | 'auth_unavailable';
  env?: Record<string, string>;
}

/**
 * Only a missing `signedIn` falls back to MINA. An explicit null stays null, which the case with
 * nobody signed in relies on.
 */
function ask(request: object, { signedIn = MINA, row, isCurrent = true, failure, env = {} }: World = {}) {
  // Every step returns the same object, so the chain works in any order. The filters are not
  // checked: `row` alone decides what the read yields.
  const query: Record<string, unknown> = { maybeSingle: async () => row ?? { data: { id: 'b' }, error: null } };
  for (const step of ['from', 'select', 'eq', 'is']) query[step] = () => query;
  const scope = { userId: MINA, generation: 1 };
  return requireBoardImportTarget(request, signedIn, {
    getContext: async () =>
      failure ? { error: failure } : { client: query as never, userId: MINA, expectedAccountScope: scope },
    clientOf: () => query as never,
    isCurrent: () => isCurrent,
    // The catalog holds just `teamboard_1`, so `teamboard_2` has the right form but is not found.
    listTeamBoards: async () => [{ boards: [{ id: TEAM_BOARD }] }] as never,
    env,
  });
}
const own = { expectedBoardId: 'b', expectedUserId: MINA };
const team = { ...own, expectedBoardId: TEAM_BOARD };

test('accepts boards of the account and of its teams', async () => {
  expect(await ask(own)).toEqual({ boardId: 'b', userId: MINA });
  expect(await ask(team, { env: { TEAM_PLAN_ENABLED: '1' } })).toEqual({ boardId: TEAM_BOARD, userId: MINA });
});

test.for<[string, object, World, string]>([
  ['no board', { expectedUserId: MINA }, {}, 'board_import_scope_required'],
  ['nobody signed in', own, { signedIn: null }, 'board_import_scope_required'],
  ['the window of another account', { ...own, expectedUserId: JUN }, {}, 'board_import_account_changed'],
  ['an account that left meanwhile', own, { isCurrent: false }, 'board_import_account_changed'],
  ['a board of somebody else', own, { row: { data: null, error: null } }, 'board_import_board_read_only'],
  ['a back end that does not answer', own, { row: { data: null, error: {} } }, 'board_import_target_unconfirmed'],
  ['a session that has ended', own, { failure: 'auth_required' }, 'board_import_account_changed'],
  ['a session that waits for a connection', own, { failure: 'auth_unavailable' }, 'board_import_target_unconfirmed'],
  ['a team board without teams', team, {}, 'board_import_board_read_only'],
  [
    'a foreign team board',
    { ...own, expectedBoardId: 'teamboard_2' },
    { env: { TEAM_PLAN_ENABLED: '1' } },
    'board_import_board_read_only',
  ],
])('refuses %s', async ([, request, world, code]) => {
  // `toThrow` with a string looks for it within the error message, so the code has to be part of
  // the message.
  await expect(ask(request, world)).rejects.toThrow(code);
});

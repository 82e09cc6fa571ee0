/*
 * Runs the link client against a fake request function and a test session, and checks both
 * directions: which body fields leave the client and which answers it accepts. The helper builds a
 * new client and session for each call, so no state passes from one case to the next. The tables
 * cover bodies that are sent, input that is refused before a request, and answers that end in an
 * error code; a separate test covers answers that are accepted but corrected. Failures are
 * compared as resolved values, because the client returns them and does not reject.
 */
import { expect, it, vi } from 'vitest';
import { codedError } from '../../../../shared/errors/codedError.ts';
import type { LooseRecord } from '../../../../shared/records/looseValues.ts';
import { createTestSessions } from '../testClient.ts';
import { createPublicBoardLinkClient } from './publicBoardLinkClient.ts';

const USER = '3f2c8a52-8d5e-4b1a-9c3d-0123456789ab';
const ID = '11111111-1111-4111-8111-111111111111';
const place = { boardId: 'board_1', canvasId: 'cv_00000001' };
const TOKEN = 'a'.repeat(43);
/**
 * The label has 50 characters and this view link carries a guest limit, so a successful read must
 * cut the label to 40 and turn maxGuests into null.
 */
const link = {
  id: ID,
  kind: 'view',
  label: 'L'.repeat(50),
  url: `https://boards.example/v/${TOKEN}`,
  expiresAt: '2030-01-01T00:00:00Z',
  expired: false,
  maxGuests: 3,
  passwordSet: true,
  createdAt: '2029-12-31T00:00:00Z',
};
const canvas = { canvasId: place.canvasId, name: 'Lobby', enabled: false, url: null, links: [link] };
const state = { success: true, scope: 'team', edit: { allowed: false, reason: 'new reason' }, canvases: [canvas] };

type Operation = 'state' | 'list' | 'enable' | 'create' | 'update' | 'revoke';

/**
 * Starts one operation and returns its pending result with the request mock. An Error as the
 * answer is thrown, the sign-in phrase changes the session, and other values are returned as the
 * server's answer.
 */
function ask(operation: Operation, input: LooseRecord, answer: unknown = { success: true, link }) {
  const { sessions, held } = createTestSessions(USER);
  const requestJson = vi.fn(async (_route: string, _options: { body?: unknown }) => {
    if (answer instanceof Error) throw answer;
    // The generation rises while the request is in flight, so the session no longer matches the
    // generation 7 that the call expects. The answer must then be dropped.
    if (answer === 'another account signs in') held.generation += 1;
    return answer;
  });
  const client = createPublicBoardLinkClient({ requestJson, sessions });
  const expectedAccountScope = { userId: USER, generation: 7 };
  // The input is spread last, so a case can replace the default account scope with its own.
  return { told: client[operation]({ expectedAccountScope, ...input }), requestJson };
}

// The spaces around the first label are trimmed before its 40 characters are counted. A blank
// label and an empty password are left out on create, but the space in ' secret' is part of the
// password and stays. On update, a null password is a change in its own right and must be sent.
it.each<[Operation, LooseRecord, object]>([
  [
    'create',
    { ...place, kind: 'edit', label: ` ${'가'.repeat(40)} `, days: 7 },
    { kind: 'edit', label: '가'.repeat(40), days: 7 },
  ],
  ['create', { ...place, kind: 'view', label: ' ', password: '' }, { kind: 'view' }],
  [
    'create',
    { ...place, kind: 'edit', maxGuests: 20, password: ' secret' },
    { kind: 'edit', maxGuests: 20, password: ' secret' },
  ],
  ['update', { boardId: 'board_1', linkId: ID, password: null }, { password: null }],
])('%s, case %#: sends exactly the requested fields', async (operation, input, expected) => {
  const { told, requestJson } = ask(operation, input);
  expect(await told).toMatchObject({ success: true });
  const ids = operation === 'create' ? place : { boardId: 'board_1', linkId: ID };
  // The whole body is compared, so the account scope and fields that were dropped must not appear
  // in it.
  expect(requestJson.mock.calls[0]?.[1].body).toEqual({ ...ids, ...expected });
});

// The label has 41 characters, one too many. An empty password is refused on update although
// create ignores it. The first state case also lacks a board id and still expects account_changed,
// which fixes the order: the account is checked before the body is built.
it.each<[Operation, LooseRecord, string]>([
  ['create', { ...place, kind: 'view', maxGuests: 5 }, 'input_invalid'],
  ['create', { ...place, kind: 'view', days: 14 }, 'input_invalid'],
  ['create', { ...place, kind: 'view', label: '가'.repeat(41) }, 'input_invalid'],
  ['create', { ...place, kind: 'view', password: 'short' }, 'password_invalid'],
  ['update', { boardId: 'board_1', linkId: ID }, 'input_invalid'],
  ['update', { boardId: 'board_1', linkId: ID, password: '' }, 'password_invalid'],
  ['state', { expectedAccountScope: { userId: ID, generation: 1 } }, 'account_changed'],
  ['state', { boardId: 'board_1', expectedAccountScope: { userId: USER } }, 'account_changed'],
])('%s, case %#: refuses invalid input before sending anything', async (operation, input, code) => {
  const { told, requestJson } = ask(operation, input);
  expect(await told).toEqual({ success: false, error: `public_board_link_${code}` });
  expect(requestJson).not.toHaveBeenCalled();
});

it('reads the links of a board', async () => {
  const local = { ...link, kind: 'edit', maxGuests: 25, url: `http://127.0.0.1:4000/g/${TOKEN}` };
  const answer = { ...state, canvases: [{ ...canvas, links: [link, local] }] };
  expect(await ask('state', place, answer).told).toEqual({
    ...state,
    edit: { allowed: false, reason: 'disabled' },
    canvases: [
      {
        ...canvas,
        links: [
          { ...link, label: 'L'.repeat(40), maxGuests: null },
          { ...local, label: 'L'.repeat(40), maxGuests: null },
        ],
      },
    ],
  });
  // A count of 70 is lowered to 50 and does not make the answer invalid.
  const counted = { ...place, name: 'Lobby', viewLinks: 70, editLinks: 0 };
  expect(await ask('list', {}, { success: true, boards: [counted] }).told).toMatchObject({
    boards: [{ viewLinks: 50, editLinks: 0 }],
  });
});

const withUrl = (url: string) => ({ ...state, canvases: [{ ...canvas, links: [{ ...link, url }] }] });
// View links need a /v/ path, so the /g/ address fails. A malformed canvas id ends in the input
// code, unlike the other malformed answers here, and the code of an HTTP failure passes through
// unchanged.
it.each<[string, Operation, unknown, string]>([
  ['no boards', 'state', { ...state, canvases: [] }, 'public_board_link_request_failed'],
  [
    'an edit address on a view link',
    'state',
    withUrl(`https://x.example/g/${TOKEN}`),
    'public_board_link_request_failed',
  ],
  ['an address with a query', 'state', withUrl(`${link.url}?a=1`), 'public_board_link_request_failed'],
  ['an unencrypted address', 'state', withUrl(`http://x.example/v/${TOKEN}`), 'public_board_link_request_failed'],
  [
    'a canvas id of another form',
    'state',
    { ...state, canvases: [{ ...canvas, canvasId: 'x' }] },
    'public_board_link_input_invalid',
  ],
  ['a refusal', 'revoke', { success: false, error: 'no' }, 'public_board_link_request_failed'],
  ['an HTTP failure', 'revoke', codedError('http_404'), 'http_404'],
  ['another account', 'revoke', 'another account signs in', 'public_board_link_account_changed'],
])('rejects an answer with %s', async (_case, operation, answer, error) => {
  const { told } = ask(operation, { boardId: 'board_1', linkId: ID }, answer);
  expect(await told).toEqual({ success: false, error });
});

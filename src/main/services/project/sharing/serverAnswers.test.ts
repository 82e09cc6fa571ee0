/** Tests what windows receive if the collaboration service answers incorrectly, late or not at all. */
import { expect, it, vi } from 'vitest';
import { createTestSessions } from '../testClient.ts';
import { readBoardPresenceSummary } from './boardPresence.ts';
import type { RequestDependencies } from './collaborationRequests.ts';
import { readGuestLinkPresence } from './guestLinkPresence.ts';
import { getBoardSharePreparationStatus } from './sharePreparation.ts';
import { getBoardSoloMigrationEligibility, requestBoardSoloMigration, requestBoardSoloSettle } from './soloBoards.ts';

const USER = '3f2c8a52-8d5e-4b1a-9c3d-0123456789ab';
const scope = { boardId: 'b', projectId: 'p', boardRevision: 3 };
/**
 * The phase is missing on purpose: each preparation case adds its own, together with the fields it
 * wants to break.
 */
const receipt = { success: true, ...scope, expectedBoardRevision: 3, documentReady: false, resumable: true };
const solo = { success: true, status: 'already_solo', boardId: 'b', sharingMode: 'solo', sharingStateVersion: 1 };
const onLink = { linkId: USER, count: 3, names: ['김'.repeat(20)] };
const here = { boardId: 'b', count: 1, userIds: [USER] };
/**
 * A request that stays open for good, so that only the time limit can end it. The helper
 * recognises this function by identity.
 */
const never = () => new Promise<Response>(() => {});
const json = (body: unknown, status = 200) => Response.json(body, { status });

/**
 * All of these take the same two arguments, an input record and the surroundings, which lets one
 * table drive them.
 */
const operations = {
  preparation: getBoardSharePreparationStatus,
  eligibility: getBoardSoloMigrationEligibility,
  migration: requestBoardSoloMigration,
  settling: requestBoardSoloSettle,
  presence: readBoardPresenceSummary,
  guests: readGuestLinkPresence,
};

/**
 * One input carries the fields of every operation, and each operation picks those it needs. The
 * last argument replaces single surroundings, such as the base URL.
 */
function ask(
  operation: keyof typeof operations,
  answer: () => Response | Promise<Response>,
  more: RequestDependencies = {},
) {
  // The answer function runs for each request, because the body of a Response can be read only
  // once.
  const fetchImpl = vi.fn(async () => answer());
  const { sessions, signInAgain, renew } = createTestSessions(USER);
  // Unanswered cases end after 50 ms. The others get a minute, so a slow run cannot turn an
  // expected answer into a timeout.
  const timeoutMs = answer === never ? 50 : 60_000;
  const surroundings = { fetchImpl, session: sessions, resolveBaseUrl: async () => 'https://api.test', timeoutMs };
  const input = { expectedUserId: USER, ...scope, boardIds: ['b'] };
  const told = operations[operation](input, { ...surroundings, ...more });
  return { told, fetchImpl, signInAgain, renew };
}

// Several cases sit on a boundary. Revision 2 is older than the requested 3, and a failed phase
// needs an error stage and code. A 502 with JSON keeps its status in the code, while a 502 with
// HTML is only an invalid response. For changes, 409 and 503 mean refused but 500 means unknown. A
// retry delay of 60,000 ms is cut to 5,000, and a compacted count of -1 becomes 0. A board listed
// twice invalidates the presence answer, and lists are emptied when presence is not known.
it.each([
  [
    'preparation',
    () => json({ ...receipt, phase: 'requested', more: 1 }),
    { success: true, phase: 'requested', more: 1 },
  ],
  ['preparation', () => json({ ...receipt, phase: 'failed' }), { error: 'board_share_prepare_receipt_invalid' }],
  [
    'preparation',
    () => json({ ...receipt, phase: 'requested', boardRevision: 2 }),
    { errorStage: 'receipt_validation' },
  ],
  ['preparation', () => json({}, 502), { error: 'board_share_prepare_http_502', errorStage: 'transport_response' }],
  ['preparation', () => new Response('<html>', { status: 502 }), { error: 'board_share_prepare_response_invalid' }],
  ['preparation', never, { error: 'board_share_prepare_timeout', errorStage: 'transport' }],
  ['eligibility', () => json({ success: true, eligible: 'yes' }), { success: true, answered: false, eligible: false }],
  ['eligibility', () => json({ success: true, eligible: true }), { answered: true, eligible: true }],
  ['migration', () => json({ ...solo, boardRevision: 3 }), { outcome: 'moved', documentSeeded: false }],
  ['migration', () => json({ ...solo, sharingMode: 'shared' }), { outcome: 'unknown', httpStatus: 200 }],
  [
    'migration',
    () => json({ error: 'x', details: { a: 1 } }, 409),
    { outcome: 'refused', error: 'x', details: { a: 1 } },
  ],
  ['migration', () => json(null, 500), { outcome: 'unknown', error: 'board_solo_migration_http_500' }],
  ['migration', never, { outcome: 'unknown', error: 'board_solo_migration_timeout', httpStatus: null }],
  [
    'settling',
    () => json({ success: true, boardId: 'b', settled: false, retryAfterMs: 60_000, compacted: -1 }),
    { outcome: 'pending', retryAfterMs: 5_000, compacted: 0, sharingMode: null },
  ],
  ['settling', () => json({}, 503), { outcome: 'refused', error: 'board_solo_settle_http_503' }],
  ['presence', () => json({ presenceKnown: true, boards: [here] }), { success: true, boards: [here] }],
  ['presence', () => json({ presenceKnown: true, boards: [here, here] }), { error: 'board_presence_receipt_invalid' }],
  ['presence', () => json({ presenceKnown: false, boards: [here] }), { presenceKnown: false, boards: [] }],
  ['presence', () => json({}, 404), { error: 'board_presence_http_404' }],
  ['guests', () => json({ presenceKnown: true, links: [onLink] }), { success: true, links: [onLink] }],
  ['guests', () => json({ presenceKnown: false, links: [onLink] }), { presenceKnown: false, links: [] }],
  [
    'guests',
    () => json({ presenceKnown: true, links: [{ ...onLink, count: 21 }] }),
    { error: 'guest_presence_receipt_invalid' },
  ],
  ['guests', never, { source: 'guest-link-presence', error: 'guest_presence_timeout' }],
] as const)('%s, case %#', async (operation, answer, expected) => {
  // Only the named fields are compared, so a case can state just the part it is about.
  expect(await ask(operation, answer).told).toMatchObject(expected);
});

it('accepts an answer only for the same sign-in, and sends a token only to an encrypted address', async () => {
  // The answer is held back until the account has signed in again, so the change happens while the
  // request is open. A valid receipt must still be dropped then.
  const answered = Promise.withResolvers<Response>();
  const [first, second] = [ask('preparation', () => answered.promise), ask('preparation', () => answered.promise)];
  first.signInAgain();
  second.renew();
  answered.resolve(json({ ...receipt, phase: 'requested' }));
  expect(await first.told).toMatchObject({ error: 'project_write_account_changed' });

  // With an http base address the operation counts as unconfigured. The outcome is "refused" and
  // not "unknown", because fetch was not called and nothing can have changed on the server.
  const open = ask('migration', () => json({}), { resolveBaseUrl: async () => 'http://api.test' });
  expect(await open.told).toMatchObject({ outcome: 'refused', error: 'board_solo_migration_server_unconfigured' });
  expect(open.fetchImpl).not.toHaveBeenCalled();
});

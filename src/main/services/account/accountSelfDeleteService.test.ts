/*
 * Tests the deletion service together with the real server client; only the transport below them
 * is faked. An answer therefore passes the client's checks and its sorting into definite and
 * uncertain failures before the service shapes the result. `create` supplies a setup that
 * succeeds, and a test replaces the part it is about. The tests share `current` and `requestJson`,
 * which are reset before each one.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { codedError } from '../../../shared/errors/codedError.ts';
import { createAccountSelfDeleteServerClient } from './accountSelfDeleteServerClient.ts';
import { type AccountSelfDeleteOptions, createAccountSelfDeleteService } from './accountSelfDeleteService.ts';

const KEY = '3f2c8a52-8d5e-4b1a-9c3d-0123456789ab';
const REQUEST = { confirmation: 'DELETE MY ACCOUNT', idempotencyKey: KEY };
const SCOPE = { userId: '11111111-1111-4111-8111-111111111111', generation: 3 };
/**
 * `requestId` has to equal the key, or the client treats the answer as uncertain.
 */
const ACCEPTED = { success: true, requestId: KEY, status: 'reconcile_required' };

let current: boolean;
const requestJson = vi.fn(async (): Promise<unknown> => ACCEPTED);

const create = (options: AccountSelfDeleteOptions = {}) =>
  createAccountSelfDeleteService({
    env: { ACCOUNT_SELF_DELETE_SERVER_CUTOVER_ENABLED: '1' },
    sessionProvider: {
      captureAccountScope: () => SCOPE,
      // Reads the variable at call time, so a test can change the account in the middle of a
      // request.
      isAccountScopeCurrent: () => current,
      isCurrentSessionUsable: () => true,
    },
    client: createAccountSelfDeleteServerClient({ requestJson }),
    // Takes the place of the default, which would release real write leases.
    prepareAccountWrites: async () => {},
    ...options,
  });

beforeEach(() => {
  current = true;
  requestJson.mockReset().mockResolvedValue(ACCEPTED);
});
afterEach(() => vi.useRealTimers());

it('exists only if it is switched on', async () => {
  // The value must be exactly '1', so 'true' leaves the feature off.
  const off = create({ env: { ACCOUNT_SELF_DELETE_SERVER_CUTOVER_ENABLED: 'true' } });
  expect(off.handleAvailability()).toEqual({ enabled: false });
  expect(await off.handleRequest(REQUEST)).toMatchObject({ code: 'account_self_delete_cutover_disabled', status: 404 });
  expect(create().handleAvailability()).toEqual({ enabled: true });
});

// The request has to match exactly: the schema accepts neither additional fields, nor a key in
// upper case, nor a confirmation in other letters.
it.each([
  ['an unknown field', { ...REQUEST, expectedUserId: SCOPE.userId }],
  ['a key in upper case', { ...REQUEST, idempotencyKey: KEY.toUpperCase() }],
  ['other words', { ...REQUEST, confirmation: 'Delete my account' }],
  ['nothing', undefined],
])('refuses a request with %s', async (_case, request) => {
  expect(await create().handleRequest(request)).toMatchObject({ code: 'account_self_delete_request_invalid' });
  expect(requestJson).not.toHaveBeenCalled();
});

it('waits for open writes, but only until a deadline', async () => {
  // Must come before `create`, because the service picks up the global `setTimeout` when it is
  // created.
  vi.useFakeTimers();
  // This promise never settles, so only the deadline of 5,000 ms can let the request continue:
  // nothing is sent after 4,999 ms, and one more millisecond releases it.
  const answer = create({ prepareAccountWrites: () => new Promise(() => {}) }).handleRequest(REQUEST);
  await vi.advanceTimersByTimeAsync(4_999);
  expect(requestJson).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  expect(await answer).toMatchObject({ ok: true, reconcileRequired: true, replayed: false });
});

// The dividing line is the moment of sending. In the first case nothing has left this computer, so
// the result is certain. In the other two the server has already accepted, so the answer must say
// that the deletion may happen although the sign-out failed.
it.each<[string, AccountSelfDeleteOptions, object]>([
  [
    'before anything is sent',
    {
      prepareAccountWrites: async () => {
        current = false;
      },
    },
    { code: 'auth_account_changed', mutationUncertain: false },
  ],
  [
    'while the account is signed out',
    { terminateAcceptedSession: async () => ({ ok: false, error: 'auth_account_changed' }) },
    { code: 'auth_account_changed', mutationUncertain: true },
  ],
  [
    'never, but the sign-out fails',
    { terminateAcceptedSession: async () => ({ ok: false, error: 'disk' }) },
    { code: 'account_self_delete_session_termination_failed', mutationUncertain: true },
  ],
])('reports only what is certain when the account changes %s', async (_case, options, expected) => {
  const answer = await create(options).handleRequest(REQUEST);
  expect(answer).toMatchObject({ ok: false, status: 409, retryWithSameIdempotencyKey: false, ...expected });
});

const uncertain = { code: 'account_self_delete_request_uncertain', retryWithSameIdempotencyKey: true };
// A refusal keeps its code. The other outcomes share the uncertain code, and a status that is no
// integer, such as 'timeout', becomes null. The 503 survives although the code is replaced.
it.each<[string, () => Promise<unknown>, object]>([
  [
    'a refusal',
    async () => Promise.reject(codedError('forbidden', { status: 403 })),
    { code: 'forbidden', status: 403 },
  ],
  ['a busy server', async () => Promise.reject(codedError('busy', { status: 503 })), { ...uncertain, status: 503 }],
  [
    'no answer in time',
    async () => Promise.reject(codedError('late', { status: 'timeout' })),
    { ...uncertain, status: null },
  ],
  [
    'the answer to another request',
    async () => ({ ...ACCEPTED, requestId: SCOPE.userId }),
    { ...uncertain, status: null },
  ],
  ['an unknown outcome', async () => ({ ...ACCEPTED, status: 'maybe' }), { ...uncertain, status: null }],
])('distinguishes %s', async (_case, reply, expected) => {
  requestJson.mockImplementation(reply);
  // The retry field occurs in the expected values of the uncertain cases alone, so its presence
  // tells which value `mutationUncertain` must have.
  const certain = { mutationUncertain: 'retryWithSameIdempotencyKey' in expected, retryWithSameIdempotencyKey: false };
  // `expected` is spread last so that its retry value replaces the default of false.
  expect(await create().handleRequest(REQUEST)).toEqual({ ok: false, ...certain, ...expected });
});

/*
 * Tests the enrollment service against a mocked repository. The listed factors and the signed-in
 * user are shared variables that the mocks read at each call, so a test can change the server's
 * answer or sign the user out between two steps, or during one. The tests check the returned codes
 * and also which repository calls were made, because cleaning up factors and saving the session
 * are effects that the answer alone doesn't show.
 */
import { beforeEach, expect, it, vi } from 'vitest';
import type { AuthSession } from '../../supabase/auth/authSessionProvider.ts';
import { createAdminMfaEnrollmentService } from './adminMfaEnrollmentService.ts';

const U = 'a1111111-1111-4111-8111-111111111111';
/**
 * Builds a factor whose id is the user's id with its last digit replaced: factor(3, 'unverified')
 * gets an id that ends in 1113. Use a single digit, so that the id keeps its length.
 */
const factor = (digit: number, status: string, factor_type = 'totp') => ({
  id: U.replace(/1$/, String(digit)),
  status,
  factor_type,
});
const verified = factor(2, 'verified');
const leftover = factor(3, 'unverified');
const answer = <Data>(data: Data) => ({ data, error: null });

let factors: object[];
let signedIn: string | null;
/**
 * The overrides are spread last, so a test can spoil one field of an otherwise valid enrollment.
 * The new factor's id ends in 4.
 */
const enrolled = (totp: object = {}) =>
  answer({
    id: factor(4, '').id,
    type: 'totp',
    totp: { qr_code: 'data:image/svg+xml;utf-8,<svg/>', secret: 'ABCDEFGH23456723', ...totp },
  });
const repository = {
  listMfaFactors: vi.fn(async () => answer({ all: factors })),
  enrollTotpMfa: vi.fn(async () => enrolled()),
  challengeAndVerifyMfa: vi.fn(async () => ({ data: null, error: null as unknown })),
  unenrollMfaFactor: vi.fn(async (id: string) => answer({ id })),
  getSession: async () => answer({ session: { user: { id: U } } as AuthSession }),
  getMfaAssuranceLevel: vi.fn(async () => answer({ currentLevel: 'aal2' })),
};
const saveSession = vi.fn();
const create = () =>
  createAdminMfaEnrollmentService({
    repository,
    saveSession,
    // Reads signedIn when the service asks, not when it is created. Setting it to null later
    // therefore looks like a sign-out to an operation that is already running.
    getCurrentSession: () => (signedIn ? ({ user: { id: signedIn } } as AuthSession) : null),
    captureAccountScope: () => ({ userId: signedIn, generation: 1 }),
    isAccountScopeCurrent: ({ userId }) => userId === signedIn,
  });

beforeEach(() => {
  vi.clearAllMocks();
  factors = [];
  signedIn = U;
});

// A verified factor beside an unfinished one is reported as not configured, because status wants
// exactly one factor. An unknown factor type fails the schema and gives mfa_unavailable, not a
// conflict.
it.each([
  ['no factor', [], { ok: true, configured: false }],
  ['one verified factor', [verified], { ok: true, configured: true }],
  ['a verified and an unfinished factor', [verified, leftover], { ok: true, configured: false }],
  [
    'two verified factors',
    [verified, factor(5, 'verified')],
    { ok: false, error: 'mfa_factor_configuration_conflict' },
  ],
  ['a telephone', [factor(5, 'verified', 'phone')], { ok: false, error: 'mfa_factor_configuration_conflict' }],
  ['something unknown', [verified, factor(5, 'verified', 'smell')], { ok: false, error: 'mfa_unavailable' }],
])('reports the state of an account with %s', async (_case, listed, expected) => {
  factors = listed;
  expect(await create().status(U)).toEqual(expected);
});

it('removes unfinished enrollments before it starts a new one, and refuses if a verified factor exists', async () => {
  factors = [leftover, verified];
  expect(await create().begin(U)).toEqual({ ok: true, configured: true });
  // The unfinished factor is removed although no enrollment follows, since the cleanup comes
  // before the test for a verified factor.
  expect(repository.unenrollMfaFactor.mock.calls).toEqual([[leftover.id]]);
  expect(repository.enrollTotpMfa).not.toHaveBeenCalled();
});

it.each([
  ['a secret in lower case', { secret: 'abcdefgh23456723' }],
  ['an image from another host', { qr_code: 'https://example.com/qr.svg' }],
])('cancels an enrollment with %s', async (_case, totp) => {
  // The answer fails the schema but still carries a valid id, which is what lets the service
  // remove the factor.
  repository.enrollTotpMfa.mockResolvedValueOnce(enrolled(totp));
  expect(await create().begin(U)).toEqual({ ok: false, error: 'mfa_enrollment_failed' });
  expect(repository.unenrollMfaFactor).toHaveBeenCalledWith(factor(4, '').id);
});

it('keeps the enrollment open after a wrong code, and completes it only after full verification', async () => {
  const service = create();
  expect(await service.verify(U, '123456')).toEqual({ ok: false, error: 'mfa_enrollment_missing' });
  await service.begin(U);
  repository.challengeAndVerifyMfa.mockResolvedValueOnce({ data: null, error: new Error('wrong') });
  expect(await service.verify(U, '123456')).toEqual({ ok: false, error: 'mfa_code_invalid' });
  // The mocked challenge doesn't change the list, so the test itself has to mark the factor as
  // verified.
  factors = [factor(4, 'verified')];
  expect(await service.verify(U, '123456')).toEqual({ ok: true, configured: true });
  expect(saveSession).toHaveBeenCalledOnce();

  factors = [];
  await service.begin(U);
  factors = [factor(4, 'verified')];
  // The code is accepted but the session stays at the first level. The pending enrollment is
  // dropped all the same, so the second attempt finds none.
  repository.getMfaAssuranceLevel.mockResolvedValueOnce(answer({ currentLevel: 'aal1' }));
  expect(await service.verify(U, '123456')).toEqual({ ok: false, error: 'mfa_verification_incomplete' });
  expect(await service.verify(U, '123456')).toEqual({ ok: false, error: 'mfa_enrollment_missing' });
  expect(saveSession).toHaveBeenCalledOnce();
});

it('allows one user and one operation at a time', async () => {
  const service = create();
  // The user id is compared exactly. It contains a letter, so the upper-case form differs from the
  // session's id.
  expect(await service.status(U.toUpperCase())).toEqual({ ok: false, error: 'mfa_session_changed' });
  // Not awaited: begin marks the service as busy before its first wait, so the cancel that follows
  // is refused.
  const beginning = service.begin(U);
  expect(await service.cancel(U)).toEqual({ ok: false, error: 'mfa_operation_in_progress' });
  signedIn = null;
  expect(await beginning).toEqual({ ok: false, error: 'mfa_session_changed' });
  expect(repository.enrollTotpMfa).not.toHaveBeenCalled();
});

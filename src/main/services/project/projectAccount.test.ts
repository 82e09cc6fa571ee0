/*
 * Tests how project operations notice a changed account, using sessions that a test can renew,
 * replace or make unusable. The first test follows one captured context through these changes. The
 * second sends a write through the lease connector for each row of a table, and checks both the
 * outcome and whether the write itself ran.
 */
import { expect, it, vi } from 'vitest';
import type { AccountScope } from '../../supabase/auth/authSessionProvider.ts';
import { createProjectAccount } from './projectAccount.ts';
import { createProjectWriteLeaseConnector } from './projectWriteLeaseConnector.ts';
import { createTestSessions } from './testClient.ts';

it('keeps a context valid after a token refresh, but not after the same user signs in again', () => {
  const { sessions, held, renew, signInAgain } = createTestSessions();
  const account = createProjectAccount({ sessions, dataClient: () => ({}) as never });
  const context = account.getUserWriteContext()!;
  renew();
  expect(account.isContextCurrent(context)).toBe(true);
  held.usable = false;
  expect([account.isContextCurrent(context), account.getUserReadContext()]).toEqual([false, null]);
  // Make the session usable again first, so that only the new sign-in can explain the last result.
  held.usable = true;
  signInAgain();
  expect(account.isContextCurrent(context)).toBe(false);
});

interface LeasedCase {
  flag?: string;
  request: { userId?: string; expectedAccountScope?: AccountScope };
  usable?: boolean;
}

const CURRENT = { userId: 'user-1', generation: 0 };
// The flag `true` leaves the leases off, and the default `1` turns them on. The last row names no
// account either but expects the session error, so the session must be checked before the account.
it.each<[string, LeasedCase, string]>([
  ['off, whoever is signed in', { flag: 'true', request: {}, usable: false }, 'written'],
  ['on, for the signed-in account', { request: { userId: 'user-1' } }, 'leased'],
  ['on, without an account', { request: {} }, 'account_write_lease_account_changed'],
  ['on, for another account', { request: { userId: 'user-2' } }, 'account_write_lease_account_changed'],
  [
    'on, from before a new sign-in',
    { request: { userId: 'user-1', expectedAccountScope: { ...CURRENT, generation: 1 } } },
    'account_write_lease_account_changed',
  ],
  ['on, without a usable session', { request: {}, usable: false }, 'account_write_lease_auth_unusable'],
])(
  'lets a write through with the leases %s: %o → %s',
  async (_name, { flag = '1', request, usable = true }, outcome) => {
    const { sessions, held } = createTestSessions();
    held.usable = usable;
    // The stub never calls the write, so `leased` only shows that the connector chose the leased
    // path.
    const runProjectWrite = vi.fn(async () => 'leased' as never);
    const { runRemoteProjectWrite } = createProjectWriteLeaseConnector({
      env: { PROJECT_WRITE_LEASE_ENABLED: flag },
      authSessionProvider: sessions,
      execution: { runProjectWrite },
    });
    const write = vi.fn(async () => 'written');
    // A refusal rejects, so its code is used as the outcome and can be compared like an answer.
    expect(await runRemoteProjectWrite({ ...request, write }).catch(({ code }) => code)).toBe(outcome);
    expect(write).toHaveBeenCalledTimes(outcome === 'written' ? 1 : 0);
  },
);

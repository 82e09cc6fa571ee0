/*
 * Exercises the lease routes and `requireWriteLease` against one test cloud that the tests share.
 * The simulated clock and the settings belong to that server and are not reset between tests, so a
 * change made by one test remains for the next. The expiry expected in the first test therefore
 * holds only before the second one shortens the lifetime and moves the clock.
 */
import { randomUUID } from 'node:crypto';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startTestCloud, type TestUser } from '../testCloud.ts';
import { family } from './index.ts';
import { requireWriteLease } from './leases.ts';

let server: Awaited<ReturnType<typeof startTestCloud>>;
let user: TestUser;
let stranger: TestUser;

beforeAll(async () => {
  server = await startTestCloud(family);
  user = await server.signUp('user@example.com');
  stranger = await server.signUp('stranger@example.com');
});
afterAll(() => server.stop());

const acquire = (writeId: string, operation = 'asset_upload', by = user) =>
  by.post('/api/account/write-lease/acquire', { operation, writeId });
const release = (capability: unknown, releaseReason = 'completed', by = user) =>
  by.post('/api/account/write-lease/release', { releaseCapability: capability, releaseReason });

test('returns the same lease for a repeated write id until it is released', async () => {
  const writeId = randomUUID();
  const first = await acquire(writeId);
  // A capability holds the 16 bytes of the write id and 50 bytes of signature: 66 bytes make 88
  // Base64 characters without padding. The expiry is the default 600 seconds after the clock's
  // start.
  expect(first.body).toEqual({
    success: true,
    operation: 'asset_upload',
    replayed: false,
    releaseCapability: expect.stringMatching(/^[\w-]{88}$/),
    expiresAt: '2030-01-01T00:10:00.000Z',
  });
  // With the clock one second further, a newly computed expiry would be 00:10:01, so equal bodies
  // prove that the stored lease is returned.
  server.clock.time += 1_000;
  expect((await acquire(writeId)).body).toEqual({ ...first.body, replayed: true });
  expect((await acquire(writeId, 'project_write')).status).toBe(409);

  const { releaseCapability } = first.body;
  const released = { success: true, released: true, replayed: false, operation: 'asset_upload' };
  expect((await release(releaseCapability)).body).toEqual(released);
  expect((await release(releaseCapability)).body).toEqual({ ...released, replayed: true });
  const refused = { status: 409, body: { error: 'account_write_lease_already_released' } };
  expect(await release(releaseCapability, 'failed')).toEqual(refused);
  expect(await acquire(writeId)).toEqual(refused);
});

test('accepts a capability only for its account, operation and lifetime', async () => {
  server.settings.TARVEXBRD_WRITE_LEASE_SECONDS = '5';
  const capability = String((await acquire(randomUUID())).body.releaseCapability);
  const check = (by: TestUser, operation: 'asset_upload' | 'vr_publish', given = capability) =>
    requireWriteLease(server.cloud, by, given, operation).then(
      () => 'live',
      (refusal) => refusal.code,
    );
  expect(await check(user, 'asset_upload')).toBe('live');
  expect(await check(user, 'vr_publish')).toBe('account_write_lease_operation_forbidden');
  expect(await check(stranger, 'asset_upload')).toBe('account_write_lease_capability_forbidden');
  // The first character encodes the top six bits of the write id, so the signature no longer fits
  // the id.
  expect(
    await check(
      user,
      'asset_upload',
      capability.replace(/^./, (one) => (one === 'A' ? 'B' : 'A')),
    ),
  ).toBe('account_write_lease_capability_forbidden');
  expect((await release(capability, 'completed', stranger)).status).toBe(403);
  // A lease ends exactly at its expiry: 5 seconds after the grant, `expires_at <= now` already
  // holds. Releasing it still works.
  server.clock.time += 5_000;
  expect(await check(user, 'asset_upload')).toBe('account_write_lease_expired');
  expect((await release(capability, 'failed')).status).toBe(200);
});

test('explains what is wrong with a malformed request', async () => {
  expect(await acquire('not-a-uuid')).toEqual({
    status: 400,
    body: { error: 'account_write_lease_request_invalid', message: expect.stringContaining('writeId') },
  });
});

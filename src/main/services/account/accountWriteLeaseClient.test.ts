/*
 * Checks the lease client against a mocked transport: which answers and errors become an uncertain
 * failure, which errors come back unchanged, and which inputs are stopped before the transport is
 * called. All tests share one mock and one client, and a test queues its answer for a single call
 * before it uses `acquire` or `release`. Those two helpers start from a valid input and let a test
 * replace single fields.
 */
import { expect, it, vi } from 'vitest';
import { codedError } from '../../../shared/errors/codedError.ts';
import type { RequestJson } from '../ai/server/paidAiServerClient.ts';
import { createAccountWriteLeaseClient } from './accountWriteLeaseClient.ts';

const ID = '11111111-1111-4111-8111-111111111111';
const scope = { userId: ID, generation: 1 };
/**
 * At 88 characters this is accepted, while the tests below expect 63 and 1025 characters to be
 * rejected.
 */
const capability = 'c'.repeat(88);
const grant = {
  success: true,
  operation: 'project_write',
  replayed: false,
  releaseCapability: capability,
  expiresAt: '2030-01-01T00:00:00.000Z',
};

const requestJson = vi.fn<RequestJson>();
const client = createAccountWriteLeaseClient({ requestJson });
const acquire = (changes = {}) =>
  client.acquireWriteLease({ operation: 'project_write', writeId: ID, expectedAccountScope: scope, ...changes });
const release = (changes = {}) =>
  client.releaseWriteLease({
    operation: 'project_write',
    releaseCapability: capability,
    releaseReason: 'completed',
    expectedAccountScope: scope,
    ...changes,
  });

it.each([
  ['an unknown key', { ...grant, more: 1 }],
  ['a text instead of a boolean', { ...grant, success: 'true' }],
  ['another operation', { ...grant, operation: 'history_write' }],
  ['a short capability', { ...grant, releaseCapability: 'c'.repeat(63) }],
  ['a time with an offset', { ...grant, expiresAt: '2030-01-01T00:00:00+00:00' }],
  ['nothing', null],
])('treats a grant with %s as uncertain', async (_case, answer) => {
  requestJson.mockResolvedValueOnce(answer);
  await expect(acquire()).rejects.toMatchObject({
    code: 'account_write_lease_acquire_uncertain',
    mutationUncertain: true,
    recoveryOperation: 'acquire',
    retryWithSameWriteId: true,
  });
});

it('returns what the server granted and released', async () => {
  requestJson.mockResolvedValueOnce(grant);
  const { success: _, ...granted } = grant;
  expect(await acquire()).toEqual(granted);
  requestJson.mockResolvedValueOnce({ success: true, released: true, replayed: true, operation: 'project_write' });
  expect(await release()).toEqual({ released: true, replayed: true, operation: 'project_write' });
  // The operation is missing from the body on purpose: the client uses it only to check the
  // answer.
  expect(requestJson).toHaveBeenLastCalledWith('/api/account/write-lease/release', {
    method: 'POST',
    body: { releaseCapability: capability, releaseReason: 'completed' },
    expectedAccountScope: scope,
  });
});

it.each<[code: string, status: unknown, isUncertain: boolean]>([
  ['account_write_lease_already_released', 409, false],
  ['not_authenticated', undefined, false],
  ['http_503', 503, true],
  ['paid_ai_server_timeout', 'timeout', true],
  ['auth_account_changed', 409, true],
])('classifies %s (%s): uncertain %s', async (code, status, isUncertain) => {
  const failure = codedError(code, { status });
  requestJson.mockRejectedValueOnce(failure);
  const error = await release().catch((thrown: unknown) => thrown);
  // `toBe` compares identity, so a refusal must be the very error that the transport threw, not a
  // copy or a wrapper.
  if (!isUncertain) expect(error).toBe(failure);
  else expect(error).toMatchObject({ mutationUncertain: true, recoveryOperation: 'release' });
  // A changed account is uncertain too, but keeps its own code and status instead of the general
  // release code.
  if (code === 'auth_account_changed') expect(error).toMatchObject({ code, status });
});

it('sends no request that the server would refuse', async () => {
  // The mock still holds the calls of the earlier tests, which would make the last check fail.
  requestJson.mockClear();
  const invalid = { code: 'account_write_lease_client_input_invalid' };
  // The digits have no upper case, so a letter is put in: the id becomes "A1111111-…" and fails
  // because of its capital.
  await expect(acquire({ writeId: ID.toUpperCase().replace('1', 'A') })).rejects.toMatchObject(invalid);
  await expect(acquire({ expectedAccountScope: { ...scope, more: 1 } })).rejects.toMatchObject(invalid);
  await expect(acquire({ expectedAccountScope: { userId: null, generation: 0 } })).rejects.toMatchObject(invalid);
  await expect(release({ releaseCapability: 'c'.repeat(1025) })).rejects.toMatchObject(invalid);
  expect(requestJson).not.toHaveBeenCalled();
});

/*
 * Pins down which failures count as definite, what an uncertain failure carries, and when
 * `retryWhenUncertain` sends again. The retry tests pass mocked `send` functions and count their
 * calls, since an extra call would mean a request repeated against the rules.
 */
import { describe, expect, it, vi } from 'vitest';
import { codedError } from './codedError.ts';
import { isDefiniteFailure, retryWhenUncertain, uncertainFailure } from './uncertainFailure.ts';

// Only an integer status from 400 to 499 or a listed code is definite. "timeout" and null aren't
// integers, so they count as no status at all.
it.each([
  [{ status: 403 }, true],
  [{ status: 499 }, true],
  [{ status: 500 }, false],
  [{ status: 'timeout' }, false],
  [{ status: null }, false],
  [{ code: 'not_sent' }, true],
  [new TypeError('fetch failed'), false],
])('%j is a definite failure: %s', (failure, expected) => {
  expect(isDefiniteFailure(failure, ['not_sent'])).toBe(expected);
});

it('keeps only a status from the server', () => {
  const cause = codedError('http_503', { status: 503 });
  expect(uncertainFailure('save_uncertain', { cause, retryWithSameKey: true })).toMatchObject({
    code: 'save_uncertain',
    mutationUncertain: true,
    status: 503,
    retryWithSameKey: true,
    cause,
  });
  // The property must be absent, not just undefined, so that a text status is never taken for a
  // response.
  expect(uncertainFailure('save_uncertain', { cause: { status: 'timeout' } })).not.toHaveProperty('status');
});

describe('repeating a request', () => {
  const checkScope = vi.fn();

  it('repeats a request once, and only after an uncertain failure', async () => {
    const uncertain = uncertainFailure('x_uncertain');
    expect(
      await retryWhenUncertain(vi.fn().mockRejectedValueOnce(uncertain).mockResolvedValue(1), { checkScope }),
    ).toBe(1);
    const refused = vi.fn().mockRejectedValue(codedError('refused', { status: 409 }));
    await expect(retryWhenUncertain(refused, { checkScope })).rejects.toThrow('refused');
    expect(refused).toHaveBeenCalledTimes(1);
  });

  it('first asks the server for the outcome if possible', async () => {
    const send = vi.fn().mockRejectedValue(uncertainFailure('x_uncertain'));
    expect(await retryWhenUncertain(send, { checkScope, readOutcome: async () => 'done' })).toBe('done');
    expect(send).toHaveBeenCalledTimes(1);
    // The same mock is used again, so its earlier call still counts. Null from `readOutcome`
    // allows one repeat, whose error is final: 1 + 2 = 3 calls.
    await expect(retryWhenUncertain(send, { checkScope, readOutcome: async () => null })).rejects.toThrow(
      'x_uncertain',
    );
    expect(send).toHaveBeenCalledTimes(3);
  });

  it('does not repeat a request after an account change', async () => {
    const send = vi.fn().mockRejectedValue(uncertainFailure('x_uncertain'));
    const moved = () => {
      throw codedError('auth_account_changed');
    };
    // The scope is checked between the first failure and the repeat, so its error replaces the
    // uncertain one and nothing is sent for the new account.
    await expect(retryWhenUncertain(send, { checkScope: moved })).rejects.toThrow('auth_account_changed');
    expect(send).toHaveBeenCalledTimes(1);
  });
});

/*
 * Covers two account features that pages use: the clean-up of display names, and the help guide,
 * whose requests must fail when the account is not the expected one.
 */
import { expect, it, vi } from 'vitest';
import { codedError } from '../../../shared/errors/codedError.ts';
import { normalizeDisplayName } from './accountProfileService.ts';
import { createHelpGuideHandlers } from './helpGuideService.ts';

it.each([
  ['  Kim \t\n Ji-woo ', 'Kim Ji-woo'],
  [' \u3000\n', null],
  [null, null],
  ['a'.repeat(120), 'a'.repeat(120)],
  ['a'.repeat(121), 'refused'],
  ['bell\u0007', 'refused'],
  [7, 'refused'],
])('normalizes the display name %j to %j', (given, expected) => {
  const name = normalizeDisplayName(given);
  expect(name.valid ? name.displayName : 'refused').toBe(expected);
});

it('keeps the help guide of one account separate from other accounts', async () => {
  let generation = 1;
  const requestJson = vi.fn(async (): Promise<unknown> => ({ helpGuide: 1 }));
  const guide = createHelpGuideHandlers({
    accountProvider: {
      // Reads `generation` at each call, so raising it acts like a change of account.
      captureAccountScope: () => ({ userId: 'u', generation }),
      isAccountScopeCurrent: (scope) => scope?.generation === generation,
    },
    requestJson,
  });
  const changed = { success: false, error: 'project_write_account_changed' };
  // The signed-in user is 'u', so a request for 'v' must fail before anything is sent.
  expect(await guide.save({ userId: 'v', helpGuide: 1 })).toEqual(changed);
  expect(requestJson).not.toHaveBeenCalled();
  // Here the account changes while the request is running.
  requestJson.mockImplementationOnce(async () => {
    generation += 1;
    throw codedError('auth_account_changed');
  });
  expect(await guide.save({ userId: 'u', helpGuide: 1 })).toEqual(changed);
  requestJson.mockRejectedValueOnce(codedError('http_503'));
  expect(await guide.get({ userId: 'u' })).toEqual({ success: false, error: 'http_503' });
});

// @vitest-environment jsdom
import { expect, it, vi } from 'vitest';
import { recallSoloEligibility, rememberSoloEligibility } from './soloEligibility.ts';

it('caches the answers for the most recent accounts', () => {
  vi.useFakeTimers();
  for (let account = 0; account < 10; account += 1) {
    vi.setSystemTime(account);
    rememberSoloEligibility(`user ${account}`, { eligible: account % 2 === 1 });
  }
  vi.useRealTimers();
  const recalled = [1, 8, 9].map((account) => recallSoloEligibility(`user ${account}`));
  expect(recalled).toEqual([null, false, true]);
});

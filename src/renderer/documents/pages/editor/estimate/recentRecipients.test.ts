// @vitest-environment jsdom
import { beforeEach, expect, test } from 'vitest';
import { normalizeEstimateRecipient } from '../../../../../shared/pages/pageEstimateContract.ts';
import { recentRecipients, rememberRecipient } from './recentRecipients.ts';

beforeEach(() => localStorage.clear());

const OAK = normalizeEstimateRecipient({ name: 'Oak', ceo: 'Kim', address: 'Seoul' });
const remembered = () => recentRecipients().map(({ name, ceo, address }) => [name, ceo, address]);

test("never stores another client's address under a new name", () => {
  rememberRecipient(OAK, { previous: '', typed: 'address' });
  const renamed = { ...OAK, name: 'Pine' };
  rememberRecipient(renamed, { previous: 'Oak', typed: 'name' });
  rememberRecipient(renamed, { previous: 'Pine', typed: null });
  expect(remembered()).toEqual([
    ['Pine', '', ''],
    ['Oak', 'Kim', 'Seoul'],
  ]);
  rememberRecipient({ ...renamed, address: 'Busan' }, { previous: 'Pine', typed: 'address' });
  expect(remembered()[0]).toEqual(['Pine', '', 'Busan']);
});

test('keeps the newer address when the user only clicks into an older estimate', () => {
  rememberRecipient({ ...OAK, address: 'Busan' }, { previous: 'Oak', typed: 'address' });
  rememberRecipient(OAK, { previous: 'Oak', typed: null });
  expect(remembered()).toEqual([['Oak', 'Kim', 'Busan']]);
});

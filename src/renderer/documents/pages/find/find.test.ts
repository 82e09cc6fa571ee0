import { expect, it } from 'vitest';
import { startsOf } from './findTextMatches.ts';

it.each([
  ['abab', 'ab', [0, 2]],
  ['aaa', 'aa', [0]],
  ['abc', 'd', []],
])('in "%s" "%s" stands at %o', (text, wanted, starts) => {
  expect(startsOf(text, wanted)).toEqual(starts);
});

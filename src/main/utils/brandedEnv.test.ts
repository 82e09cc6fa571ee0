/*
 * Checks the order of prefixes in `readBrandedEnv` and the words that `readFlag` accepts, ignoring
 * case and surrounding spaces.
 */
import { expect, it } from 'vitest';
import { readBrandedEnv, readFlag } from './brandedEnv.ts';

it('reads a setting by its current prefix and falls back to the older one', () => {
  expect(readBrandedEnv({ TARVEXBRD_DEBUG: '', SORN_DEBUG: '1' }, ' DEBUG ')).toBe('1');
  // '0' is a non-empty string, so it wins over the older prefix, unlike '' above.
  expect(readBrandedEnv({ TARVEXBRD_DEBUG: '0', SORN_DEBUG: '1' }, 'DEBUG')).toBe('0');
  expect(readBrandedEnv({ TARVEXBRD_: '1' }, ' ')).toBeUndefined();
});

it.each([
  [' YES ', false, true],
  ['off', true, false],
  [0, true, false],
  [undefined, true, true],
  ['maybe', true, true],
])('reads the flag %j with fallback %j as %j', (value, fallback, expected) => {
  expect(readFlag(value, fallback)).toBe(expected);
});

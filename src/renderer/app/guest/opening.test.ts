import { expect, test } from 'vitest';
import { tokenOfPath } from './opening.ts';

const token = `${'a'.repeat(41)}-_`;

test.each([
  ['the address alone', `/v/${token}`, token],
  ['an address with a Korean particle', new URL(`http://pages/g/${token}에서`).pathname, token],
  ['an incomplete address', '/v/abc', 'abc'],
  ['no token', '/v', ''],
])('reads the token from %s', (_case, path, expected) => {
  expect(tokenOfPath(path)).toBe(expected);
});

// @vitest-environment jsdom
import { expect, test } from 'vitest';
import { withDecimalZeros } from './decimalZeros.ts';

test.each([
  ['1.10', 1.1, '0.00'],
  [' -2.0 ', -2, '0.0'],
  ['1.15', undefined, undefined],
  ['10', undefined, undefined],
  ['1.2.10', undefined, undefined],
  ['12345678901234567.10', undefined, undefined],
])('reads the pasted text "%s" as %s with the format %s', (text, value, pattern) => {
  const cell = withDecimalZeros(text);
  expect(cell?.v).toBe(value);
  expect(cell?.s).toEqual(pattern && { n: { pattern } });
});

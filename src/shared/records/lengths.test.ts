import { expect, test } from 'vitest';
import { parseLength } from './lengths.ts';

test.each([
  ['60 cm', 'mm', 600],
  ['0.6m', 'mm', 600],
  ['600', 'mm', 600],
  ['2.4', 'm', 2400],
  ['2400mm', 'm', 2400],
  [' 1,200 MM ', 'mm', 1200],
  ['1 200', 'mm', 1200],
  ['1.200', 'mm', 1200],
  ['1.200', 'm', 1200],
  ['0.125 mm', 'm', 0.125],
  ['６０㎝', 'mm', 600],
  ['60센티', 'mm', 600],
  ['60츠', 'mm', 600],
  ['2.4 미터', 'mm', 2400],
  ['2,4', 'mm', Number.NaN],
  ['60 c', 'mm', Number.NaN],
  ['60 inch', 'mm', Number.NaN],
  ['', 'mm', Number.NaN],
] as const)('reads "%s" in a field for %s as %d mm', (text, unit, millimeters) => {
  expect(parseLength(text, unit)).toBe(millimeters);
});

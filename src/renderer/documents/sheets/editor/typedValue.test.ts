import { expect, test } from 'vitest';
import { typedValue } from './typedValue.ts';

test.each([
  ['1,200,000', 1_200_000],
  ['-2,400.5', -2400.5],
  ['35', 35],
  ['1,2', '1,2'],
  ['0x10', '0x10'],
  ['Chairs, 4', 'Chairs, 4'],
  [' ', ' '],
])('reads "%s" as a cell value', (text, value) => expect(typedValue(text)).toBe(value));

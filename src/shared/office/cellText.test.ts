import { expect, test } from 'vitest';
import { cellText } from './cellText.ts';

test.each([
  [12, '00000', '00012'],
  [1.25, '@', '1.25'],
  [-0.4, '#,##0"원"', '0원'],
  [46_028, 'aaaa', '2026-01-06'],
  [-1_234.5, '₩#,##0', '-₩1,235'],
  [0.125, '0.0%', '12.5%'],
  [12.5, 'General"평"', '12.5평'],
  [-5, '"₩"General', '-₩5'],
])('shows %s with the format %s as %s', (value, format, text) => {
  expect(cellText(value, format)).toBe(text);
});

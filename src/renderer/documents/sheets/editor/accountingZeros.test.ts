// @vitest-environment jsdom
import { expect, test } from 'vitest';
import { accountingZero } from './accountingZeros.ts';

test.each([
  ['\u00a0 - ', 0, '#,##0;-#,##0;"-"'],
  [' ₩   -   ', 0, '"₩"#,##0;-"₩"#,##0;"-"'],
  [' \\   -   ', 0, '"₩"#,##0;-"₩"#,##0;"-"'],
  [' $ - ', 0, '"$"#,##0;-"$"#,##0;"-"'],
  ['-', undefined, undefined],
  [' - 5 ', undefined, undefined],
])('reads the pasted text "%s" as %s with the format %s', (text, value, pattern) => {
  const cell = accountingZero(text);
  expect(cell?.v).toBe(value);
  expect(cell?.s).toEqual(pattern && { n: { pattern } });
});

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
  [13_501_005, '[DBNum1][$-412]General', '一千三百五十万一千五'],
  [13_501_005, '[DBNum2][$-412]General', '壹阡參百伍拾萬壹阡伍'],
  [13_501_005, '[DBNum3][$-412]General', '１천３백５십만１천５'],
  [13_501_005, '[DBNum4][$-412]"일금 "#,##0"원정"', '일금 일천삼백오십만일천오원정'],
  [-200_000_010.5, '[DBNum4]General', '-이억일십.오'],
  [0, '[DBNum4]General', '영'],
])('shows %s with the format %s as %s', (value, format, text) => {
  expect(cellText(value, format)).toBe(text);
});

/*
 * Checks that both ends of a range change together when the cursor, written as "|", directly
 * follows it, and that other places give null.
 */
import { expect, test } from 'vitest';
import { withFixedRange } from './fixedRanges.ts';

test.each([
  ['=SUM(B1:B4|)*C1', '=SUM($B$1:$B$4)*C1'],
  ["='두 탭'!$B$1:$C$4|", "='두 탭'!B$1:C$4"],
  ['=SUM(B$1:B$4|', '=SUM($B1:$B4'],
  ['=SUM($B1:$B4|', '=SUM(B1:B4'],
  ['=SUM(B1|:B4)', null],
  ['=B1|', null],
  ['="B1:B4"|', null],
])('F4 changes both ends of a range before the cursor: %s', (typed, fixed) => {
  expect(withFixedRange(typed.replace('|', ''), typed.indexOf('|'))).toBe(fixed);
});

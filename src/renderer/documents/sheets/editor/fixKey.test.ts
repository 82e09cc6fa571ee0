/*
 * Checks which "$" a key press changes and where the cursor ends up, with "|" as the cursor in
 * both texts.
 */
import { expect, test } from 'vitest';
import { withFixedReference } from './fixKey.ts';

test.each([
  ['=SUM(B1:B4|)*C1', '=SUM($B$1:$B$4|)*C1'],
  ["='두 탭'!$B$1:$C$4|", "='두 탭'!B$1:C$4|"],
  ['=SUM(B$1:B$4|', '=SUM($B1:$B4|'],
  ['=SUM(E2|:E5)', '=SUM($E$2|:E5)'],
  ['=SUM(E2:E|5)', '=SUM(E2:$E$|5)'],
  ['=SUM(E:E|,3)', '=SUM($E:$E|,3)'],
  ['=$3:$3|', '=3:3|'],
  ['=B1*|C1', '=B1*$C|$1'],
  ['=$B1|+C1', '=B1|+C1'],
  ['="B1"|', null],
  ['B1|', null],
])('F4 changes %s to %s', (typed, expected) => {
  // The index of "|" is also the cursor's offset once the mark is removed.
  const fixed = withFixedReference(typed.replace('|', ''), typed.indexOf('|'));
  expect(fixed && `${fixed.formula.slice(0, fixed.cursor)}|${fixed.formula.slice(fixed.cursor)}`).toBe(expected);
});

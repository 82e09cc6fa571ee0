/*
 * Checks that chosen ranges get back the "$" of their references in the formula.
 */
import { serializeRange } from '@univerjs/preset-sheets-core';
import { expect, test } from 'vitest';
import { withFixedEnds } from './fixedReferences.ts';

test('keeps the $ of the references in a formula when another range is chosen', () => {
  const range = (startColumn: number, startRow: number, endColumn = startColumn, endRow = startRow) => ({
    ...{ startColumn, startRow, endColumn, endRow },
  });
  // B2 is chosen twice: the first takes "$B2" and uses it up, so the second gets the plain "B2".
  const chosen = [range(3, 1, 3, 4), range(1, 1), range(1, 1), range(2, 1, 2, 4)];
  const formula = "=SUMIF($D$2:$D$5,$B2+B2,'Other tab'!$C$2:$C$5,C2:C5";
  const kept = withFixedEnds(chosen, formula, (tab) => tab === '');
  expect(kept.map((one) => serializeRange(one))).toEqual(['$D$2:$D$5', '$B2', 'B2', 'C2:C5']);
});

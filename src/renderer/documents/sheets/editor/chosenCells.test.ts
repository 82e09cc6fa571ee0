import { sequenceNodeType } from '@univerjs/preset-sheets-core';
import { describe, expect, test } from 'vitest';
import { isJustChosen, withChosenCells } from './chosenCells.ts';
import { formulaParts } from './formulaParts.ts';

/** The cursor is at the "|". */
function choose(formula: string, chosen: string, how: { isAdded?: boolean; otherFrames?: string[] } = {}) {
  const text = formula.replace('|', '');
  const references = formulaParts(text).filter(
    (part) => typeof part === 'object' && part.nodeType === sequenceNodeType.REFERENCE,
  );
  const { isAdded = false, otherFrames = null } = how;
  const choice = { text, cursor: formula.indexOf('|'), chosen, isAdded, otherFrames };
  const result = withChosenCells({
    ...choice,
    references: references as { token: string; startIndex: number; endIndex: number }[],
  });
  return result && `${result.text.slice(0, result.cursor)}|${result.text.slice(result.cursor)}`;
}

describe('chosen cells', () => {
  test.each([
    ['|', 'B2', 'B2|'],
    ['B2|', 'C3', 'C3|'],
    ['$D$2+Materials!B2*|+D3', 'C5', '$D$2+Materials!B2*C5|+D3'],
    ['$D$2+Materials!B2*C5|+D3', 'C6:C7', '$D$2+Materials!B2*C6:C7|+D3'],
    ["SUM(A1,'b, c'!A1|,A1)", 'D4', 'SUM(A1,D4|,A1)'],
  ])('change only the reference before the cursor in %s', (formula, chosen, expected) => {
    expect(choose(formula, chosen)).toBe(expected);
  });

  test('are added with Ctrl', () => {
    expect(choose('SUM(B2|)', 'C3', { isAdded: true })).toBe('SUM(B2,C3|)');
    expect(choose('SUM(|)', 'C3', { isAdded: true })).toBe('SUM(C3|)');
  });

  test('replace the reference whose frame is dragged, and leave its "$" and the cursor', () => {
    expect(choose('Materials!B2+B2*$B$2/C1|', 'B10', { otherFrames: ['C1', 'B2'] })).toBe('Materials!B2+B2*$B$10/C1|');
    expect(choose('SUM(B$2:$C4)|', 'D5:E6', { otherFrames: [] })).toBe('SUM(D$5:$E6)|');
    expect(choose('SUM($B:$B,2:$2)|', 'C:D', { otherFrames: ['2:2'] })).toBe('SUM($C:$D,2:$2)|');
    expect(choose("'R 1'!$B2|", "'R 1'!C3:D4", { otherFrames: [] })).toBe("'R 1'!$C3:$D4|");
    expect(choose('B2*C1|', 'B2:B3', { otherFrames: ['B2', 'C1'] })).toBe(null);
  });

  test('change with the arrow keys until something else is typed', () => {
    choose('B2*|', 'C3');
    expect(isJustChosen({ text: 'B2*C3', cursor: 5 })).toBe(true);
    expect(isJustChosen({ text: 'B2*C3', cursor: 2 })).toBe(false);
    expect(isJustChosen({ text: 'B2*C34', cursor: 6 })).toBe(false);
  });
});

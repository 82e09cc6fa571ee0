import { SpreadsheetSkeleton } from '@univerjs/preset-sheets-core';
import { expect, test, vi } from 'vitest';
import { onHiddenNumber, roundToFit, showGeneralNumbers } from './generalNumbers.ts';

vi.mock('@univerjs/preset-sheets-core', () => ({
  FontCache: { getMeasureText: (text: string) => ({ width: 8 * text.length }) },
  SpreadsheetSkeleton: class {
    worksheet = { getMergedCell: () => null, getColumnWidth: () => 88 };
    _applyNumberDisplay(_row: number, _column: number, text: { displayText: string; cellData: { v: unknown } }) {
      if (typeof text.cellData.v === 'number') text.displayText = '2.E+06';
    }
  },
}));

test.each([
  [1_250_000 / 1.1, 1_136_363.6],
  [12.5, 12.5],
  [-12.345 * 101_337, -1_251_005],
  [3.3 - 1.1 * 3, 0],
  [0.00001234, 0.00001234],
  [1_234_567_890.5, 1_234_567_890.5],
])('shows %d as %d in a cell for nine characters', (value, shown) => {
  expect(roundToFit(value, (text) => text.length <= 9)).toBe(shown);
});

test('replaces shortened numbers, but not texts that look like them, and reports whole numbers that do not fit', () => {
  const widths: number[] = [];
  onHiddenNumber(({ width }) => widths.push(width));
  showGeneralNumbers();
  const skeleton = new SpreadsheetSkeleton(...([] as unknown as ConstructorParameters<typeof SpreadsheetSkeleton>));
  const shown = [2_000_112.625, 'Room 2E-4', 13_973_900_000.5].map((v) => {
    const text = { displayText: String(v), fontString: '', cellData: { v } };
    Reflect.get(skeleton, '_applyNumberDisplay').call(skeleton, 0, 0, text, {});
    return text.displayText;
  });
  expect(shown).toEqual(['2000112.63', 'Room 2E-4', '2.E+06']);
  expect(widths, 'the width of 12 digits and the padding').toEqual([8 * 12 + 8]);
});

// @vitest-environment jsdom
import { type ICellData, ObjectMatrix } from '@univerjs/presets';
import { expect, test } from 'vitest';
import { includesPastedTotal } from './addedAmounts.ts';
import { separateLines } from './pastedLines.ts';

// Otherwise, the total below the pasted table would count its amounts twice.
test.each([
  ['a total of rounded amounts', [33.4, 33.4, 33.2, 100], true],
  ['no total if only the rounded amounts add up', [33.4, 33.4, 66.4], false],
])('finds %s in cells of LibreOffice', (_name, amounts, expected) => {
  const rows = amounts.map((amount) => `<tr><td sdval="${amount}">${amount.toFixed()}</td></tr>`);
  const html = separateLines(`<table>${rows.join('')}</table>`);
  const cells = new ObjectMatrix<ICellData>();
  for (const [row, { textContent }] of new DOMParser()
    .parseFromString(html, 'text/html')
    .querySelectorAll('td')
    .entries())
    cells.setValue(row, 0, { v: textContent });
  expect(includesPastedTotal(cells, 0)).toBe(expected);
});

// @vitest-environment jsdom
import { createElement } from 'react';
import { renderToStaticMarkup } from 'react-dom/server';
import { expect, test } from 'vitest';
import { createEstimateData, serializeEstimateData } from '../../../../shared/pages/pageEstimateContract.ts';
import { EstimateBlockStaticView } from '../../pages/editor/estimate/EstimateBlock.tsx';
import { estimateFormula } from './pastedEstimates.ts';
import { separateHiddenText, separateLines } from './pastedLines.ts';

const ITEMS = [
  { d: 'Kitchen', q: '', u: '', p: '' },
  { d: 'Oak', q: '3', u: 'm', p: '5000' },
  { d: 'Discount', q: '', u: '', p: '-500' },
];

const amount = (q: string, p: string) => `=IFERROR(ROUND(ROUND(IF(${q}="",1,${q})*${p},3),0),"")`;

test.each([
  [
    'green',
    true,
    [
      ...[8, 9, 10].map((row) => `F${row} ${amount(`C${row}`, `E${row}`)}`),
      'F11 =SUM(F8:F10) ₩14,500',
      'F12 =ROUND(F11/10,0) ₩1,450',
      'F13 =F11+F12 ₩15,950',
    ],
  ],
  ['form', false, [...[8, 9, 10].map((row) => `G${row} ${amount(`D${row}`, `F${row}`)}`), 'G11 =SUM(G8:G10) ₩14,500']],
])('calculates the amounts of an estimate with design %s that is pasted at B7', (design, vat, expected) => {
  const data = serializeEstimateData({ ...createEstimateData(), vat, items: ITEMS });
  const copied = renderToStaticMarkup(createElement(EstimateBlockStaticView, { design, data, isCopy: true }));
  const { body } = new DOMParser().parseFromString(separateLines(copied), 'text/html');
  // Two estimates with the same table would otherwise have two totals.
  expect(body.querySelectorAll('strong'), 'totals outside of the table').toHaveLength(0);
  const formulas = [...(body.querySelector('table')?.rows ?? [])].flatMap(({ cells }, row) =>
    [...cells].flatMap((cell, column) => {
      const { shown, hidden } = separateHiddenText(cell.textContent);
      const formula = estimateFormula(hidden, { row: row + 6, column: column + 1 });
      const name = `${String.fromCharCode(66 + column)}${row + 7}`;
      return formula ? `${name} ${formula}${shown.startsWith('₩') ? ` ${shown}` : ''}` : [];
    }),
  );
  expect(formulas).toEqual(expected);
});

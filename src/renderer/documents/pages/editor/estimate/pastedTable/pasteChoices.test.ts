/*
 * Pastes small tables and then applies the user's choices to the result, comparing the rows, the
 * count and the sum of the estimate. A text with "|" between cells goes through
 * `pasteEstimateCells`, `choicesOf` turns the report into choices, and the tests flip or select
 * these before `applyChoices` builds the final rows. The choices refer to item objects of the
 * paste result, so both must come from the same paste.
 */
import { expect, test } from 'vitest';
import { computeEstimateTotals } from '../../../../../../shared/pages/estimateAmounts.ts';
import { createEstimateData } from '../../../../../../shared/pages/pageEstimateContract.ts';
import { applyChoices, choicesOf } from './pasteChoices.ts';
import { pasteEstimateCells } from './pasteEstimateCells.ts';

const paste = (copied: string, items = createEstimateData().items) => {
  const lines = copied.split('\n').map((line) => line.split('|'));
  const result = pasteEstimateCells({ ...createEstimateData(), items }, { row: 0, field: 'd' }, lines);
  return { result, choices: choicesOf(result) };
};

// The boolean is the suggested state and the number is the sum after flipping it. In the first
// case, Wardrobe (3000) equals Sofa + Table and the total 3500 fits without it, so it starts
// unchosen; choosing it gives 6500.
test.each([
  ['adds a row that was taken for a sum', 'Sofa|1000\nTable|2000\nWardrobe|3000\nLamp|500\nTotal|3500', false, 6500],
  ['removes a total that was added', 'Sofa|3200\nTable|900\nLamp|250\nThis\u00a0week|4100', true, 4350],
  ['adds an item that was taken for a discount', 'Sofa|2000000\nTile 절삭|50000', true, 2050000],
  ['subtracts a discount with an unknown name', 'Sofa|2000000\nChair|900000\n단골 우대|50000', false, 2850000],
  ['removes the VAT', 'Item|Qty|Price (incl. VAT)\nSofa|1|2200000\nChair|4|275000', false, 3000000],
  [
    'removes the VAT from prices that are rounded',
    'Item|Qty|Price (incl. VAT)\nPaint|30|15000\nDoor|1|70000',
    false,
    472727,
  ],
  ['removes the VAT of a single item', 'Sofa|1000000\nChair (incl. VAT)|110000', false, 1100000],
  ['keeps prices that include VAT', 'Sofa|2200000\nChair|1100000\nTotal (incl. VAT)|3300000', true, 3300000],
])('the opposite choice %s', (_name, copied, isChosen, sum) => {
  const { result, choices } = paste(copied);
  expect(choices.map((choice) => choice.isChosen)).toEqual([isChosen]);
  const chosen = applyChoices(
    result,
    choices.map((choice) => ({ ...choice, isChosen: !isChosen })),
    'Rounding',
  );
  // The rows and the reported sum are calculated separately. For Paint and Door, 30 × 13636 +
  // 63636 is 472716, so a rounding row of 11 is needed to reach 520000 / 1.1 = 472727.
  expect(computeEstimateTotals(chosen.data.items).subtotal).toBe(sum);
  expect(chosen.sum).toBe(sum);
});

test('combines choices in the order of the copied rows, and keeps the other rows', () => {
  const names = ({ d, p }: { d: string; p: string }) => d + p;
  const chooseAll = ({ result, choices }: ReturnType<typeof paste>) =>
    applyChoices(
      result,
      choices.map((choice) => ({ ...choice, isChosen: true })),
      'Rounding',
    );
  const earlier = [
    { d: '', q: '', u: '', p: '' },
    { d: 'Earlier', q: '', u: '', p: '1100' },
  ];
  // Wardrobe has to return between Table and Lamp, not at the end. Only pasted rows lose VAT, so
  // Earlier keeps 1100.
  const copied = 'Prices include VAT|\nSofa|1100\nTable|2200\nWardrobe|3300\nLamp|550\nTotal|3850';
  const added = chooseAll(paste(copied, earlier));
  expect(added.data.items.map(names)).toEqual([
    'Prices include VAT',
    'Sofa1000',
    'Table2000',
    'Wardrobe3000',
    'Lamp500',
    'Earlier1100',
  ]);
  expect(added).toMatchObject({ count: 4, sum: 6500, skippedRows: 0 });

  // Joinery work is already there as a title, because 700 + 450 = 1150. Choosing it gives that row
  // its price back instead of adding a second row.
  const section = chooseAll(paste('Joinery work|1150\nDoor|700\nBoard|450\nPaint|500\nTotal|1650'));
  expect(section.data.items.map(names)).toEqual(['Joinery work1150', 'Door700', 'Board450', 'Paint500']);

  // The 97 earlier rows and three pasted ones fill all 100 places. Wardrobe, or the rounding row,
  // is then dropped and counted, and no earlier row is pushed out.
  const full = Array.from({ length: 97 }, () => ({ d: 'Earlier', q: '', u: '', p: '1' }));
  const almostFull = [{ d: '', q: '', u: '', p: '' }, ...full];
  const withWardrobe = chooseAll(paste('Sofa|1000\nTable|2000\nWardrobe|3000\nLamp|500\nTotal|3500', almostFull));
  const withRounding = chooseAll(paste('Prices include VAT|\nPaint|30|15000\nDoor|1|70000', almostFull));
  for (const { data, skippedRows } of [withWardrobe, withRounding]) {
    expect(data.items.filter(({ d }) => d === 'Earlier')).toHaveLength(97);
    expect([data.items.length, skippedRows]).toEqual([100, 1]);
  }
});

import { expect, test } from 'vitest';
import { computeEstimateTotals } from '../../../../../../shared/pages/estimateAmounts.ts';
import {
  createEstimateData,
  normalizeEstimateData,
  serializeEstimateData,
} from '../../../../../../shared/pages/pageEstimateContract.ts';
import { pasteEstimateCells } from './pasteEstimateCells.ts';
import { toastAfterPaste } from './pasteToast.ts';

test.each([
  ['adds a row that was taken for a sum', 'Sofa|1000\nTable|2000\nWardrobe|3000\nLamp|500\nTotal|3500', 6500],
  ['removes a total that was added', 'Sofa|3200\nTable|900\nLamp|250\nThis\u00a0week|4100', 4350],
  ['adds an item that was taken for a discount', 'Sofa|2000000\nTile 절삭|50000', 2050000],
  ['subtracts a discount with an unknown name', 'Sofa|2000000\nChair|900000\n단골 우대|50000', 2850000],
  ['removes the VAT', 'Item|Qty|Price (incl. VAT)\nSofa|1|2200000\nChair|4|275000', 3000000],
  ['removes the VAT from prices that are rounded', 'Item|Qty|Price (incl. VAT)\nPaint|30|15000\nDoor|1|70000', 472727],
])('the button in the message %s', (_name, copied, sum) => {
  const lines = copied.split('\n').map((line) => line.split('|'));
  const result = pasteEstimateCells(createEstimateData(), { row: 0, field: 'd' }, lines);
  let data = normalizeEstimateData(serializeEstimateData(result.data));
  const toast = toastAfterPaste(result, (correct) => {
    data = correct(data).data;
  });
  expect(toast?.actions).toHaveLength(1);
  toast?.actions?.[0]?.onClick();
  expect(computeEstimateTotals(data.items).subtotal).toBe(sum);
});

import { expect, test } from 'vitest';
import { wronglyAdded } from './typedItem.ts';

test.each<[string, string, string | null, boolean?]>([
  ['할인', '100000', 'discount'],
  ['할인', '-100000', null],
  ['할인', '', null],
  ['소계', '50000', 'subtotal'],
  ['목공 소계', '50000', 'subtotal'],
  ['합계', '80000', 'subtotal'],
  ['합계', '70000', null],
  ['조명', '80000', null],
  ['부가세', '8000', 'vat'],
  ['부가세', '8000', null, false],
])('the row "%s" with the price "%s" below two sections is added by mistake: %s', (d, p, mistake, vat = true) => {
  const rows = [['철거'], ['벽 철거', '30000'], ['목공'], ['문틀', '20000'], ['몰딩', '30000'], [d, p]];
  const items = rows.map(([name = '', price = '']) => ({ d: name, q: '', u: '', p: price }));
  expect(wronglyAdded({ items, vat }, 5)).toBe(mistake);
});

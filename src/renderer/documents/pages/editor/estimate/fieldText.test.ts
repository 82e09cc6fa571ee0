import { expect, test } from 'vitest';
import { FIELD_FORMATS, type FieldKind } from './fieldText.ts';

const refused = (kind: FieldKind, texts: readonly string[]) =>
  texts.map((text): [FieldKind, string, null] => [kind, text, null]);

test.each<[FieldKind, string, string | null]>([
  ['quantity', '1,234.5', '1234.5'],
  ['quantity', '1.', '1.'],
  ...refused('quantity', ['-1', '1/2', '1,5', '1234567', '0.0001', '18x2', '5%', '12㎡']),
  ['price', '1,500,000원', '1500000'],
  ['price', ' ₩ -50,000.00 ', '-50000'],
  ['price', '-', '-'],
  ...refused('price', ['12,5', '12000.50', '1.200', '30000 25000', '$20', '500만원', '10%', '1234567890123']),
  ['date', '2027년 1월 5일', '2027-01-05'],
  ['date', ' ', ''],
  ...refused('date', ['2027-2-30', '2027', '13/1']),
  ['regNo', '123-45-67890', '1234567890'],
  ...refused('regNo', ['123-45-678901']),
])('reads the %s "%s" as %j', (kind, text, value) => {
  expect(FIELD_FORMATS[kind].read(text)).toBe(value);
});

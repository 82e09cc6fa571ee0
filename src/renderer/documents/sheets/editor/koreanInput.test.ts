// @vitest-environment jsdom
import { numfmt } from '@univerjs/presets';
import { expect, test } from 'vitest';
import { withCommonForms } from './koreanInput.ts';

const day = (year: number, month: number, date: number) => Date.UTC(year, month - 1, date) / 86_400_000 + 25_569;

test.each<[string, number | undefined, language?: 'en']>([
  ['26/12/29', day(2026, 12, 29)],
  ['27-01-05', day(2027, 1, 5)],
  ['27. 1. 5.', day(2027, 1, 5)],
  ['12/25/27', day(2027, 12, 25)],
  ['10/11/26', day(2010, 11, 26)],
  ['10/11/26', day(2026, 10, 11), 'en'],
  ['5/6/2027', day(2027, 5, 6)],
  ['2027-01-05', day(2027, 1, 5)],
  ['26-13-45', undefined],
  ['\\1,250,000', 1_250_000],
  ['-￦1,250,000', -1_250_000],
  ['△500,000', -500_000],
  ['△ 창호', undefined],
  ['\\\\NAS\\2027', undefined],
])('reads "%s" as %s', (text, value, language = 'ko' as never) => {
  expect(numfmt.parseValue(withCommonForms(text, language), { locale: language })?.v).toBe(value);
});

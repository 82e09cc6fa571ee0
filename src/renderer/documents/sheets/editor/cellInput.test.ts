// @vitest-environment jsdom
import { expect, test } from 'vitest';
import { type InputOptions, readInput } from './cellInput.ts';

const day = (year: number, month: number, date: number) => Date.UTC(year, month - 1, date) / 86_400_000 + 25_569;
const THIS_YEAR = new Date().getFullYear();
const read = (text: string, options?: Partial<InputOptions>) => readInput(text, { language: 'ko', ...options });

test.each([
  ['1250000', 1_250_000],
  ['1,250,000', 1_250_000],
  ['₩1,250,000', 1_250_000],
  ['₩1,250,000.-', 1_250_000],
  ['\\1,250,000', 1_250_000],
  [' \\     5,000 ', 5000],
  ['KRW 1,250,000', 1_250_000],
  ['1,250,000원', 1_250_000],
  ['1,250,000\u00a0원', 1_250_000],
  ['１,２５０,０００', 1_250_000],
  ['１，２５０，０００원', 1_250_000],
  ['\u200b1,250,000\n', 1_250_000],
  ['$1,250.50', 1250.5],
  ['-$1,250.50', -1250.5],
  ['-￦1,250,000', -1_250_000],
  ['-₩     5,000 ', -5000],
  ['-     5,000 ', -5000],
  ['△500,000', -500_000],
  ['△     500,000 ', -500_000],
  ['△ 500,000 원', -500_000],
  ['–500,000', -500_000],
  ['(500,000)', -500_000],
  ['₩(500,000)', -500_000],
  ['(500,000원)', -500_000],
  ['+500,000', 500_000],
  ['12.5%', 0.125],
  ['△12.5 %', -0.125],
  [' ₩   -   ', 0],
  ['\u00a0 - ', 0],
])('reads "%s" as %s in every language', (text, value) => {
  expect(read(text)?.v).toBe(value);
  expect(read(text, { language: 'en' })?.v).toBe(value);
});

test.each([
  ...['-', '△ 창호', '₩3,000원/개', '84A', '5A', '3 P', '600x600', '3 EA', '1,2', '△1,2', '1,250,00', '(주)대림', '①'],
  ...[
    '007',
    '００７',
    '010-1234-5678',
    '+821012345678',
    '1234567890123456',
    '1-1',
    '12-3',
    '(2)',
    '10.1.2',
    '\\\\NAS\\2027',
  ],
  ...['26-13-45', '26년 2월 30일'],
])('keeps "%s" as it is written', (text) => {
  expect(read(text)?.v ?? text).toBe(text);
});

test.each<[string, number, language?: 'en']>([
  ['26/12/29', day(2026, 12, 29)],
  ['27-01-05', day(2027, 1, 5)],
  ['12-3-4', day(2012, 3, 4)],
  [`${THIS_YEAR % 100}.1.5`, day(THIS_YEAR, 1, 5)],
  ['15. 3. 2.', day(2015, 3, 2)],
  ['98-05-12', day(1998, 5, 12)],
  ['12/25/27', day(2027, 12, 25)],
  ['10/11/26', day(2010, 11, 26)],
  ['10/11/26', day(2026, 10, 11), 'en'],
  ['5/6/2027', day(2027, 5, 6)],
  ['2027-01-05', day(2027, 1, 5)],
  ['2026년 12월 29일', day(2026, 12, 29)],
  ['26년 1월 5일', day(2026, 1, 5)],
  ['12월 29일', day(THIS_YEAR, 12, 29)],
])('reads the date "%s" as %s', (text, value, language = 'ko' as never) => {
  expect(read(text, { language })?.v).toBe(value);
});

test.each<[string, string | undefined, unknown, string?]>([
  ['@', '1,250,000', '1,250,000'],
  ['0%', '10', 0.1],
  ['0.0%', '-2.5', -0.025],
  ['0%', '0.1', 0.1],
  ['0%', '10%', 0.1],
  ['0%', '₩5,000', 5000, '₩#,##0'],
  ['#,##0', '10', 10],
  ['#,##0', '(50)', -50],
  ['', '(50)', '(50)'],
  ['"₩"#,##0', '$1,250.50', 1250.5],
  ['#,##0', '2026-12-29', day(2026, 12, 29), 'yyyy-mm-dd'],
  ['yyyy-mm-dd', '12-29', day(THIS_YEAR, 12, 29)],
  ['', '1.10', 1.1, '0.00'],
  ['', ' \\   -   ', 0, '"₩"#,##0;-"₩"#,##0;"-"'],
  ['', ' - ', 0, '#,##0;-#,##0;"-"'],
])('in a cell with the format "%s", reads "%s" as %s', (pattern, text = '', value, format) => {
  const cell = read(text, { pattern });
  expect(cell?.v).toBe(value);
  expect(cell?.s).toEqual(format && { n: { pattern: format } });
});

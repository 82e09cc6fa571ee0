import { expect, onTestFinished, test } from 'vitest';
import { i18n } from '../../../../locales/index.ts';
import { editPriceText, FIELD_FORMATS, type FieldKind, readQuantityAndUnit } from './fieldText.ts';

const { read } = FIELD_FORMATS.price;

test.each<[FieldKind, string, string | null]>([
  ['quantity', '3개', '3'],
  ['quantity', '1,234.5', '1234.5'],
  ['quantity', '1.', '1.'],
  ['quantity', '0.70 %', '0.007'],
  ['quantity', '1,999.9995m', '2000'],
  ...['-1', 'two', '1/2', '1,5', '1234567', '999999.9999', '18x2', '3.25%', '2만'].map(
    (text): [FieldKind, string, null] => ['quantity', text, null],
  ),
  ['price', '₩100,000원', '100000'],
  ['price', '△ 500,000', '-500000'],
  ['price', '45,000¹)', '45000'],
  ['price', '-', '-'],
  ['price', '-1,012.5', '-1013'],
  ['price', '1,200.000', '1200'],
  ['price', '1.200.000', '1200000'],
  ['price', 'KRW 1,200,000.-', '1200000'],
  ['price', '△120만 5천원', '-1205000'],
  ['price', '백만원', '1000000'],
  ['price', '1억 5천', '150000000'],
  ['price', '3,300,000원 (VAT 별도)', '3300000'],
  ['price', '3,300,000 VAT 별도', '3300000'],
  ['price', '45,000원/㎡', '45000'],
  ['price', '1억 2만5천원', '100025000'],
  ...[
    '12,5',
    '1.200',
    '30,000 25,000',
    '30000 25000',
    '협의',
    '12,5만',
    '5만 160만원',
    '3,300,000원 (부가세 포함)',
    '천',
    '만'.repeat(100),
    `1${'천 '.repeat(40)}x`,
    '$5,000',
    '10%',
    '850k',
    '1.5M',
    '15 K원',
    '1,000~2,000',
    '1234567890123',
  ].map((text): [FieldKind, string, null] => ['price', text, null]),
  ['date', '2027년 1월 5일', '2027-01-05'],
  ['date', '27.1.31', '2027-01-31'],
  ['date', '20270131', '2027-01-31'],
  ['date', '270131', '2027-01-31'],
  ['date', '10/11/27', '2010-11-27'],
  ['date', ' ', ''],
  ...['14일', '2027-2-30', '2027', '2027. 12', '13/1'].map((text): [FieldKind, string, null] => ['date', text, null]),
])('reads the %s "%s" as %j', (kind, text, value) => {
  expect(FIELD_FORMATS[kind].read(text)).toBe(value);
});

test.each([
  ['1/5', '2027-01-05'],
  ['0105', '2027-01-05'],
  ['1. 5.(화)', '2027-01-05'],
  ['12/31', '2026-12-31'],
  ['12월 20일까지', '2027-12-20'],
  ['14일', '2027-01-14'],
  ['견적일로부터 2주 이내', '2027-01-14'],
  ['1.5개월', null],
  ['2027-01-05', '2027-01-05'],
])('reads the last day "%s" of an estimate from 31 December 2026 as %j', (text, value) => {
  expect(FIELD_FORMATS.date.read(text, '2026-12-31')).toBe(value);
});

test.each([
  ['12㎡', '', { q: '12', u: '㎡' }],
  ['12.5m2', '평', { q: '12.5', u: '㎡' }],
  ['3 M3', '', { q: '3', u: '㎥' }],
  ['1,234.5 개', '', { q: '1234.5', u: '개' }],
  ['2', 'EA', { q: '2', u: 'EA' }],
  ['33㎡', '평', { q: '33', u: '㎡' }],
  ['33㎡', '%', { q: '33', u: '㎡' }],
  ['12자 반', '', { q: '12.5', u: '자' }],
  ['6자반', '', { q: '6.5', u: '자' }],
  ['2일 반', '', { q: '2.5', u: '일' }],
  ['12½', 'm', { q: '12.5', u: 'm' }],
  ['½ 평', '', { q: '0.5', u: '평' }],
  ['3 선반', '', { q: '3', u: '선반' }],
  ['12자½', '', null],
  ['6', '%', { q: '0.06', u: '' }],
  ['6%', '％', { q: '0.06', u: '' }],
  ['', '%', { q: '', u: '%' }],
  ['3.25', '%', null],
])('reads the quantity "%s" with the unit "%s"', (typed, unit, read) => {
  expect(readQuantityAndUnit(typed, unit)).toEqual(read);
});

test.each([
  ['10/11/27', '2027-10-11'],
  ['27/10/11', '2027-10-11'],
  ['2027/10/11', '2027-10-11'],
])('reads the date %s in English as %s', (text, value) => {
  i18n.language = 'en';
  onTestFinished(() => {
    i18n.language = 'ko';
  });
  expect(FIELD_FORMATS.date.read(text)).toBe(value);
});

/** "|" is the cursor. */
const at = (text: string) => ({ text: text.replace('|', ''), caret: text.indexOf('|') });
const KEYS: Record<string, [type: string, edit: (text: string, caret: number) => [string, number]]> = {
  Backspace: [
    'deleteContentBackward',
    (text, caret) => [text.slice(0, Math.max(0, caret - 1)) + text.slice(caret), Math.max(0, caret - 1)],
  ],
  Delete: ['deleteContentForward', (text, caret) => [text.slice(0, caret) + text.slice(caret + 1), caret]],
};

test.each([
  ['1,234,|567', ['Backspace'], '123|,567'],
  ['1,234,|567', ['Backspace', 'Backspace'], '12|,567'],
  ['1|,234,567', ['Delete', '5'], '1,5|34,567'],
  ['1,234|', ['5'], '12,345|'],
  ['|500', ['-', '1'], '-1|,500'],
  ['12|,000', ['.'], '12|,000'],
  ['12|', ['.', '5'], '12.5|'],
  ['', ['△', '5', '0', '0', '0'], '△5000|'],
  ['', [...'1,250,000'], '1,250,000|'],
  ['1,250|', ['Backspace', '5', '0'], '12,550|'],
  ['12|', [',', '5'], '12,5|', null],
  ['12|', [',', '5', '0', 'Backspace'], '12,5|', null],
  ['12|', [',', 'Backspace'], '12|'],
])('editing the price %s with %j gives %s', (start, keys, end, value = expect.any(String)) => {
  let now = at(start.includes('|') ? start : `${start}|`);
  for (const key of keys) {
    const insert = (text: string, caret: number): [string, number] => [
      text.slice(0, caret) + key + text.slice(caret),
      caret + 1,
    ];
    const [type, edit] = KEYS[key] ?? ['insertText', insert];
    const [text, caret] = edit(now.text, now.caret);
    now = editPriceText(now.text, { text, caret }, type);
  }
  expect(`${now.text.slice(0, now.caret)}|${now.text.slice(now.caret)}`).toBe(end);
  expect(read(now.text)).toEqual(value);
});

// @vitest-environment jsdom
import { expect, test } from 'vitest';
import { COPIED_LINES } from '../../../../../board/text/testCopiedLines.ts';
import { readCopiedCells } from './copiedCells.ts';

const cells = (...texts: string[]) => `<tr>${texts.map((text) => `<td><p>${text}</p></td>`).join('')}</tr>`;

test.each<[string, string, string, string]>([
  [
    'tables between other texts',
    'Walls\n\nPaint\n\n5,000\n\nFloors\n\nOak\n\n9,000',
    `<p>Walls</p><table>${cells('Paint', '5,000')}</table><p>Floors</p><table>${cells('Oak', '9,000')}</table>`,
    'Walls\nPaint\t5,000\nFloors\nOak\t9,000',
  ],
  [
    'the items of another estimate',
    'Estimate\nPaint\t5,000\nTotal\t5,500',
    `<article data-design="green"><h2>Estimate</h2><table>${cells('Paint', '5,000')}<tfoot>${cells('VAT', '–')}</tfoot></table><p>5,500</p></article>`,
    'Paint\t5,000',
  ],
  ['a column with paragraphs', '100\n\n200', `<table>${cells('100')}${cells('200')}</table>`, '100\n200'],
  [
    'cells with several lines',
    'Door\noak\t2\nLamp\t3',
    '<table><tr><td>Door<br>oak</td><td>2</td></tr><tr><td>Lamp</td><td>3</td></tr></table>',
    '"Door\noak"\t2\nLamp\t3',
  ],
  [
    'amounts with a footnote mark',
    '',
    `<table>${cells('CO<sub>2</sub>', '45,000<sup>1)</sup>')}</table>`,
    'CO₂\t45,000¹)',
  ],
  ['a single amount with a footnote mark', '45,0001)', '<p>45,000<sup>1)</sup></p>', '45,000¹)'],
  [
    'a message with amounts',
    '도배 1,500,000원\n장판: 1억 80만원\n할인 -50,000원\n절사 △ 500원\n조명 80만\nDoor - ₩20,000\n석고보드 9.5T\n2024',
    '',
    '도배\t1,500,000원\n장판\t1억 80만원\n할인\t-50,000원\n절사\t△ 500원\n조명\t80만\nDoor\t₩20,000\n석고보드 9.5T\n2024',
  ],
  ['names and amounts on lines of their own', 'Door\n\n₩20,000\n\nLamp\n\n5,000', '', 'Door\t₩20,000\nLamp\t5,000'],
  [
    'quantities and remarks in a message',
    '문 2개 x 350,000원\n타일 600 x 1,200\n도배 150만원 (부가세 별도)',
    '',
    '문\t700000\t2개\t350,000원\n타일 600 x 1,200\n도배 (부가세 별도)\t150만원',
  ],
  [
    'quantities with a comma or an area, and sizes with a price',
    '벽돌 1,200개 x 500원\n타일 35m2 x 45,000원\n마루 12.5㎡ x 20,000원\n문 900 x 2100 x 350,000원',
    '',
    '벽돌\t600000\t1,200개\t500원\n타일\t1575000\t35m2\t45,000원\n마루\t250000\t12.5㎡\t20,000원\n문 900 x 2100 x 350,000원',
  ],
  [
    'sentences with amounts',
    '도배 144만원입니다.\n장판 85만원이고요\n철거 150만원 정도\nPainting — 980,000 won\nDoor KRW 20,000',
    '',
    '도배\t144만원\n장판\t85만원\n철거 150만원 정도\nPainting\t980,000 won\nDoor\tKRW 20,000',
  ],
  [
    'prices with their quantity',
    '블라인드 165,000원 x 4개\n커튼: 15만원*2\n장판 45만 x 3\n레일 20,000*3\n타일 1,200 x 600\n설치 50,000원',
    '',
    '블라인드\t660000\t4개\t165,000원\n커튼\t300000\t2\t15만원\n장판\t1350000\t3\t45만\n레일\t60000\t3\t20,000\n타일 1,200 x 600\n설치\t50,000원',
  ],
  [
    'messages without their senders',
    '[김반장] [오후 3:12] 타일공 560,000원\n[김반장] [오후 3:13] 합계 560,000원 입니다',
    '',
    '타일공\t560,000원\n합계\t560,000원',
  ],
  [
    'unit prices beside their amounts',
    '도배 32평 5만 160만원\n장판 32평 4만 1,280,000원\n철거 1억 5,000만원',
    '',
    '도배 32평 5만\t160만원\n장판 32평 4만\t1,280,000원\n철거\t1억 5,000만원',
  ],
  ['amounts without names', '100,000원\n200,000원', '', '100,000원\n200,000원'],
  ['a single line', 'Door ₩20,000\r\n', '', 'Door ₩20,000\r\n'],
])('reads %s', (_name, plain, html, expected) => {
  const getData = (type: string) => (type === 'text/html' ? html : plain);
  expect(readCopiedCells({ getData }, 'items.0.d')).toBe(expected);
});

test.each(COPIED_LINES)('keeps the words of a list item above a table apart: %s', (html, lines) => {
  const getData = () => `<ul><li>${html}</li></ul><table>${cells('Paint', '5,000')}</table>`;
  expect(readCopiedCells({ getData }, 'items.0.d')).toBe(`${lines.join(' ')}\nPaint\t5,000`);
});

test.each([`1${'만'.repeat(60)}`, 'word '.repeat(20_000), ' '.repeat(20_000)])(
  'reads a long line quickly',
  (middle) => {
    const plain = `a ${middle}x\nb`;
    const start = performance.now();
    const getData = (type: string) => (type === 'text/html' ? '' : plain);
    expect(readCopiedCells({ getData }, 'items.0.d')).toBe(plain);
    expect(performance.now() - start).toBeLessThan(2_000);
  },
);

// @vitest-environment jsdom
import { MantineProvider } from '@mantine/core';
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { expect, onTestFinished, test, vi } from 'vitest';
import { pickFrom, seededRandom } from '../../../../../../../tests/support/seededRandom.ts';
import { isEstimateEmptyRow } from '../../../../../../shared/pages/estimateAmounts.ts';
import { formatEstimateWon } from '../../../../../../shared/pages/estimateTexts.ts';
import {
  createEmptyEstimateItem,
  createEstimateData,
  type EstimateDocument,
  type EstimateItem,
} from '../../../../../../shared/pages/pageEstimateContract.ts';
import { keyOfCell, readCopied } from './copiedCells.ts';
import { PasteBesideDialog, type PasteBesideDialogProps } from './PasteBesideDialog.tsx';
import { PasteDialog, type PasteDialogProps } from './PasteDialog.tsx';
import { sumOf } from './pasteRows.ts';

vi.stubGlobal('matchMedia', () => ({ matches: false, addEventListener() {}, removeEventListener() {} }));
vi.stubGlobal(
  'ResizeObserver',
  class {
    observe() {}
    unobserve() {}
    disconnect() {}
  },
);

function openDialog(...lines: string[]) {
  return openDialogFor({ data: createEstimateData(), field: 'd' }, lines);
}

/** `later` is the estimate after a colleague has changed it. */
function openDialogFor(target: Target, lines: readonly string[], later?: EstimateDocument) {
  const { onPaste, show, close } = renderDialog(target, lines);
  if (later) show(later);
  onTestFinished(close);
  return () => onPaste.mock.lastCall?.[0].items.filter(isFilled).map(({ d, q, p }) => `${d} ${q} ${p}`);
}

/** Below added items, there is an empty row for the next ones. */
const isFilled = (item: EstimateItem) => !isEstimateEmptyRow(item);

type Target = Pick<PasteBesideDialogProps, 'data' | 'field'> & Partial<PasteDialogProps>;

function renderDialog(
  { data, field, row = 0, marks = { struckOut: new Set(), repeated: new Set() } }: Target,
  lines: readonly string[],
) {
  const onPaste = vi.fn<PasteDialogProps['onPaste']>();
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  const copied = lines.map((line) => line.split('|'));
  const props = { marks, copied, row, onPaste, onClose: () => {} };
  const show = (shown: EstimateDocument) =>
    flushSync(() =>
      root.render(
        <MantineProvider env="test">
          {field === 'd' ? (
            <PasteDialog {...props} data={shown} />
          ) : (
            <PasteBesideDialog {...props} data={shown} field={field} />
          )}
        </MantineProvider>,
      ),
    );
  show(data);
  return { onPaste, show, close: () => flushSync(() => root.unmount()) };
}

const click = (selector: string) =>
  vi.waitFor(() => {
    const element = document.querySelector<HTMLElement>(selector);
    expect(element, selector).not.toBeNull();
    element?.click();
  });
const shows = (text: string) => vi.waitFor(() => expect(document.querySelector('footer')?.textContent).toContain(text));
const answerVat = (isIncluded: boolean) => click(`[type="radio"][value="${isIncluded ? 'remove' : 'none'}"]`);
async function choose(field: string, value: string) {
  await click(field);
  // The lists of the other fields can still be in the page.
  const list = await vi.waitFor(() => {
    const id = document.querySelector(field)?.getAttribute('aria-controls');
    expect(id).toBeTruthy();
    return id;
  });
  await click(`[id="${list}"] [value="${value}"]`);
}
const chooseColumn = (column: number, role: string) => choose(`th:nth-child(${column + 1}) input`, role);

test('pastes nothing until the user has chosen the columns of a table without headings', async () => {
  const pasted = openDialog('도배|1,200,000|800,000', '마루|2,500,000|600,000', '합계|3,700,000|1,400,000');
  await click('[type="submit"]');
  await vi.waitFor(() => expect(document.activeElement?.getAttribute('aria-haspopup')).toBe('listbox'));
  expect(pasted()).toBeUndefined();
  await chooseColumn(1, 'd');
  await chooseColumn(2, 'a');
  await shows('₩3,700,000');
  await chooseColumn(3, 'a');
  await shows('₩5,100,000');
  await click('tbody tr:nth-child(2) [type="checkbox"]');
  await shows('₩2,000,000');
  await answerVat(false);
  await click('[type="submit"]');
  expect(pasted()).toEqual(['도배  2000000']);
});

test('asks for the unit of the amounts, and subtracts a discount that was copied without a minus sign', async () => {
  const pasted = openDialog('(단위: 천원)||', '품목|수량|금액', '의자|4|1,000', '할인||100', '합계||900');
  await shows('paste.quoteTotal.more');
  await click('tbody td:last-child [type="checkbox"]');
  await shows('paste.quoteTotal.same');
  await click('[type="submit"]');
  expect(pasted()).toBeUndefined();
  await choose('form > div:last-child input', '1000');
  await shows('₩900,000');
  await answerVat(false);
  await click('[type="submit"]');
  expect(pasted()).toEqual(['의자 4 250000', '할인  -100000']);
});

test('forgets the unit of the amounts if another column is chosen for them', async () => {
  openDialog('도배|60|1,200,000', '마루|30|2,500,000');
  await chooseColumn(1, 'd');
  await chooseColumn(2, 'a');
  await choose('form > div:last-child input', '1000');
  await shows('₩90,000');
  await chooseColumn(2, 'q');
  await chooseColumn(3, 'a');
  await vi.waitFor(() => expect(document.querySelector('footer strong')?.textContent).toBe('₩3,700,000'));
});

test('warns if the answer about VAT contradicts the copied total', async () => {
  openDialog('품목|금액', '소파|2,200,000', '공급가액|2,000,000', '부가세|200,000', '합계|2,200,000');
  await answerVat(false);
  await shows('paste.vat.contradicts');
  expect(document.querySelector('footer')?.textContent).not.toContain('paste.quoteTotal.same');
  await answerVat(true);
  await vi.waitFor(() => expect(document.querySelector('footer')?.textContent).not.toContain('contradicts'));
  expect(document.querySelector('footer')?.textContent).toContain('paste.quoteTotal.same');
});

const TABLE = ['품목|금액', '소파|1,000,000', '의자|500,000'];

test.each<[string, string[], string[], string?]>([
  ['whether prices without a total include VAT', TABLE, ['vat']],
  ['whether prices include VAT if the title says it in unknown words', ['견적서 (세포함)|', ...TABLE], ['vat']],
  ['nothing if the total contains the VAT', [...TABLE, '■ 부과세(10%)|150,000', '총합계|1,650,000'], []],
  ['about VAT with an unknown name', [...TABLE, '모두리|150,000', '총합계|1,650,000'], ['vat'], 'paste.vat.item'],
  ['about a currency in the title', ['QUOTATION (THB)|', ...TABLE, '합계|1,500,000'], ['vat'], 'paste.currency'],
  ['about amounts that can’t be read', [...TABLE, '조명|1.25E+07'], ['vat'], 'paste.unread'],
  ['about amounts none of which can be read', ['품목|금액', '소파|150,000원 / 적립 1,500원'], ['vat'], 'paste.unread'],
  ['about hidden amounts', [...TABLE, '조명|########'], ['vat'], 'paste.unread'],
  [
    'about an amount that isn’t quantity × unit price',
    ['품목|수량|단가(원)|금액(원)', '문|5|100,000|300,000'],
    ['vat'],
    'paste.withoutQuantity',
  ],
  ['for the unit of small amounts', ['품목|금액', '소파|1,000', '의자|500'], ['unit', 'vat']],
  [
    'for the unit of a large quote in thousands',
    [
      '품목|금액',
      '철거|12,000',
      '목공|45,000',
      '타일|28,000',
      '설비|40,000',
      '사다리차 150,000원 별도|',
      '합계|125,000',
    ],
    ['unit', 'vat'],
  ],
])('asks %s', async (_name, lines, questions, hint = '') => {
  openDialog(...lines);
  const unanswered = (field: string) => document.querySelector(`form > div:last-child ${field}[data-unanswered]`);
  const asked = [unanswered('[aria-haspopup]') && 'unit', unanswered('[type="radio"]') && 'vat'].filter(Boolean);
  expect(asked).toEqual(questions);
  await shows(hint);
});

test('keeps prices as they were copied if the estimate adds no VAT', async () => {
  const lines = ['품목|금액(VAT 포함)', '소파|1,100,000'];
  const pasted = openDialogFor({ data: { ...createEstimateData(), vat: false }, field: 'd' }, lines);
  await click('[type="submit"]');
  expect(pasted()).toEqual(['소파  1100000']);
});

test('leaves out items that are struck out', async () => {
  const rows = [
    ['품목', '정가', '금액(원)'],
    ['<s>소파</s>', '', '900,000'],
    ['책상', '', '<p class="old">800,000</p>'],
    ['의자', '<s>300,000</s>', '200,000'],
  ];
  const html = `<style>.old { text-decoration: line-through; }</style><table>${rows.map((row) => `<tr>${row.map((text) => `<td>${text}</td>`).join('')}</tr>`).join('')}</table>`;
  const { text, marks } = readCopied({ getData: (type) => (type === 'text/html' ? html : '') }, 'items.0.d');
  const lines = text.split('\n').map((line) => line.replaceAll('\t', '|'));
  const pasted = openDialogFor({ data: createEstimateData(), field: 'd', marks }, lines);
  await chooseColumn(3, 'a');
  await answerVat(false);
  expect(document.querySelector('tbody')?.textContent).toContain('paste.struckOut');
  await click('[type="submit"]');
  expect(pasted()).toEqual(['의자  200000']);
});

test('says that amounts in a foreign currency can’t be pasted', async () => {
  openDialog('품목|금액(USD)', '소파|2,200', '합계|2,200');
  await chooseColumn(2, 'a');
  await shows('paste.foreign');
});

/** The dialog doesn't ask about VAT then. */
const WITHOUT_VAT = { ...createEstimateData(), vat: false };

test('pastes numbers beside existing names, and changes no field that was not copied', async () => {
  const items = ['소파', '의자', '조명', '거울'].map((d) => ({ d, q: '', u: '개', p: d === '조명' ? '5000' : '' }));
  const numbers = ['1|680,000', '2|210,000', '|', '3|50,000', '|1,250,000'];
  const pasted = openDialogFor({ data: { ...WITHOUT_VAT, items }, field: 'q' }, numbers);
  await chooseColumn(4, 'p');
  await shows('₩1,250,000');
  await answerVat(false);
  await click('[type="submit"]');
  expect(pasted()).toEqual(['소파 1 680000', '의자 2 210000', '조명  5000', '거울 3 50000']);
});

const SOFA = { d: '소파', q: '2', u: '개', p: '500000' };
const CHAIR = { d: '의자', q: '4', u: '개', p: '' };
const LAMP = { d: '조명', q: '', u: '', p: '5000' };

test.each([
  ['adds a row above', [LAMP, SOFA, CHAIR], ['조명  5000', '소파 2 680000', '의자 4 210000']],
  ['adds a row between the items', [SOFA, LAMP, CHAIR], ['소파 2 680000', '조명  5000', '의자 4 210000']],
  ['changes a name and a quantity', [SOFA, { ...CHAIR, d: '스툴', q: '3' }], ['소파 2 680000', '스툴 3 210000']],
  ['removes an item', [CHAIR], ['의자 4 210000']],
])('pastes prices beside the right items if a colleague %s meanwhile', async (_change, items, expected) => {
  const data = { ...WITHOUT_VAT, items: [SOFA, CHAIR] };
  const pasted = openDialogFor({ data, field: 'p' }, ['단가|비고', '680,000|', '210,000|'], { ...data, items });
  await shows('₩');
  if (items.includes(LAMP)) await answerVat(false);
  await click('[type="submit"]');
  expect(pasted()).toEqual(expected);
});

test('adds a copied table without overwriting what a colleague has typed into the same row meanwhile', async () => {
  const data = WITHOUT_VAT;
  const pasted = openDialogFor({ data, field: 'd' }, ['품목|금액', '소파|680,000'], { ...data, items: [LAMP] });
  await shows('₩680,000');
  await answerVat(false);
  await click('[type="submit"]');
  expect(pasted()).toEqual(['조명  5000', '소파  680000']);
});

const itemsOf = (...names: string[]) => names.map((d) => ({ d, q: '', u: '', p: '1000000' }));
const QUOTE = ['품목|금액', '소파|1,100,000', '러그|1,100,000', '의자|1,100,000'];

test('adds a quote without changing existing items, and says which ones have the same names', async () => {
  const items = [{ d: '안방', q: '', u: '', p: '' }, ...itemsOf('소파', '테이블')];
  const pasted = openDialogFor({ data: { ...createEstimateData(), items }, field: 'd', row: 2 }, QUOTE);
  await shows('paste.sameItems');
  await answerVat(false);
  await click('[type="submit"]');
  expect(pasted()).toEqual([
    '안방  ',
    '소파  1000000',
    '테이블  1000000',
    '소파  1100000',
    '러그  1100000',
    '의자  1100000',
  ]);
});

const itemOf = (text: string): EstimateItem => {
  const [d = '', q = '', p = ''] = text.split('|');
  return { d, q, u: '', p };
};

interface BesideExample {
  copied: string;
  items: string[];
  cells: string[];
  warnings: string[];
  /** The button that moves the cells, and its row. */
  move?: ['up' | 'down', number];
  expected: string[];
}

test.each<BesideExample>([
  {
    copied: 'quantities with the empty cell of a subtotal',
    items: ['커튼|2|150000', '다운라이트|24|12500', '펜던트|3|185000', '감리비|0.1|1535000'],
    cells: ['3', '', '30', '3'],
    warnings: ['withoutValue'],
    move: ['up', 2],
    expected: ['커튼 3 150000', '다운라이트 30 12500', '펜던트 3 185000', '감리비 0.1 1535000'],
  },
  {
    copied: 'quantities beside a heading that the other list lacks',
    items: ['소파|1|2400000', '주방', '후드||300000', '의자|4|250000', '조명|2|180000'],
    cells: ['1', '', '6', '2'],
    warnings: ['withoutValue'],
    move: ['down', 2],
    expected: ['소파 1 2400000', '주방  ', '후드  300000', '의자 6 250000', '조명 2 180000'],
  },
  {
    copied: 'quantities beside an item without a price',
    items: ['소파||2400000', '러그', '의자||250000'],
    cells: ['1', '2', '6'],
    warnings: ['titles'],
    expected: ['소파 1 2400000', '러그 2 ', '의자 6 250000'],
  },
  {
    copied: 'quantities with a text and a total',
    items: ['소파|1|2400000', '의자|4|250000'],
    cells: ['별도', '6', '7'],
    warnings: ['leftOut'],
    expected: ['소파 1 2400000', '의자 6 250000'],
  },
])('lets the user correct which items the copied cells belong to: $copied', async (example) => {
  const { items, cells, warnings, move, expected } = example;
  const pasted = openDialogFor({ data: { ...createEstimateData(), items: items.map(itemOf) }, field: 'q' }, cells);
  const shown = [...document.querySelectorAll('footer small')].map(({ textContent }) => textContent);
  expect(shown).toEqual(warnings.map((name) => `paste.beside.${name}`));
  expect(document.querySelector('[type="submit"][data-autofocus]'), 'Enter would paste them at once').toBeNull();
  if (move) await click(`tbody tr:nth-child(${move[1]}) [aria-label="paste.beside.${move[0]}"]`);
  await click('[type="submit"]');
  expect(pasted()).toEqual(expected);
});

test('writes each copied cell into the row beside it, whatever the estimate contains', () => {
  const random = seededRandom('copied cells');
  const kinds = ['제목', '항목||5000', '항목|2|5000', '항목|2', ''] as const;
  for (let run = 0; run < 60; run += 1) {
    const [first, ...others] = Array.from({ length: 6 }, () => itemOf(pickFrom(kinds, random)));
    const items = [{ ...createEmptyEstimateItem(), ...first, d: '첫 항목' }, ...others];
    const cells = ['7', ...items.slice(1).map(() => pickFrom(['', '7', '8'] as const, random))];
    const { onPaste, close } = renderDialog({ data: { ...createEstimateData(), items }, field: 'q' }, cells);
    document.querySelector<HTMLElement>('[type="submit"]')?.click();
    // Without a name and a price, a row isn't an item yet.
    const expected = items.map((item, row) => ({ ...item, q: (!isEstimateEmptyRow(item) && cells[row]) || item.q }));
    expect(onPaste.mock.lastCall?.[0].items, JSON.stringify({ items, cells })).toEqual(expected);
    close();
  }
});

test('pastes a list of items whose prices follow later without questions', async () => {
  const pasted = openDialog('품목|규격|수량|단위|비고', '소파|3인|1|개|', '조명||||2층');
  expect(document.querySelector('[type="radio"]')).toBeNull();
  await click('[type="submit"]');
  expect(pasted()).toEqual(['소파 3인 1 ', '조명  ']);
});

test.each([
  ['unit prices', '단가', ['100,000', '200,000', '300,000']],
  ['amounts', '금액', ['200,000', '800,000', '1,000,000']],
])('warns if pasted %s contain their total', async (_name, heading, prices) => {
  const items = ['의자|2|5000', '조명|4|5000', '가구|'].map(itemOf);
  openDialogFor({ data: { ...createEstimateData(), items }, field: 'p' }, [heading, ...prices]);
  await shows('paste.total');
});

test('pastes prices before their names', async () => {
  const { onPaste, close } = renderDialog({ data: createEstimateData(), field: 'p' }, ['500,000', '', '400,000']);
  onTestFinished(close);
  await answerVat(false);
  await click('[type="submit"]');
  expect(onPaste.mock.lastCall?.[0].items.map(({ p }) => p)).toEqual(['500000', '', '400000']);
});

test('adds the VAT to a quote if the other prices of the estimate include it', async () => {
  const data = { ...WITHOUT_VAT, items: itemsOf('조명') };
  const pasted = openDialogFor({ data, field: 'd' }, ['품목|금액', '소파|1,000,000']);
  await click('[type="submit"]');
  expect(pasted()).toBeUndefined();
  await click('[type="radio"][value="add"]');
  await click('[type="submit"]');
  expect(pasted()).toEqual(['조명  1000000', '소파  1100000']);
});

test('names the items that do not fit into a full estimate', async () => {
  const names = Array.from({ length: 98 }, (_, index) => `조명 ${index}`);
  openDialogFor({ data: { ...WITHOUT_VAT, items: itemsOf(...names) }, field: 'd' }, QUOTE);
  await shows('paste.leftOutRows');
  expect([...document.querySelectorAll('tbody tr')].map((row) => row.matches('[data-ticked]'))).toEqual([
    false,
    true,
    true,
    false,
  ]);
});

test('pastes revised figures beside their items with the right sum, or names what it leaves out', () => {
  const random = seededRandom('revised figures');
  const results = { right: 0, named: 0 };
  for (let run = 0; run < 80; run += 1) {
    const numberTo = (most: number) => 1 + Math.floor(random() * most);
    const price = () => (60 + numberTo(90)) * 10_000;
    const rows = ['소파', '의자', '식탁', '할인'].map((d) => {
      const isDiscount = d === '할인';
      const [before, after] = [1, 2].map(() => ({ q: isDiscount ? 1 : numberTo(9), p: price() }));
      if (!before || !after) throw new Error('unreachable');
      return { d, sign: isDiscount ? -1 : 1, before, after, isFree: random() < 0.05 };
    });
    const columns = (['수량', '단위', '단가', '정가', '금액', '비고'] as const).filter(() => random() < 0.6);
    const first = columns.find((name) => name === '수량' || name === '단가');
    if (!first || columns.length < 2 || columns[0] !== first) continue;
    const cells = rows.map(({ after: { q, p }, isFree }) => {
      const amount = isFree ? 0 : q * p;
      const texts = { 수량: q, 단위: 'ea', 단가: p, 정가: p * 1.2, 금액: amount, 비고: '오크' };
      return columns.map((name) => texts[name].toLocaleString('en-US')).join('|');
    });
    const sum = rows.reduce((all, { sign, before, after, isFree }) => {
      const [q, p] = [columns.includes('수량') ? after.q : before.q, columns.includes('단가') ? after.p : before.p];
      const amount = columns.includes('금액') ? after.q * after.p * (isFree ? 0 : 1) : q * p;
      return all + sign * amount;
    }, 0);
    const items = rows.map(({ d, sign, before: { q, p } }) => ({ d, q: String(q), u: '개', p: String(sign * p) }));
    const lines = random() < 0.3 ? [columns.join('|'), ...cells] : cells;
    const field = first === '수량' ? 'q' : 'p';
    const { onPaste, close } = renderDialog({ data: { ...WITHOUT_VAT, items }, field }, lines);
    const isQuick = document.querySelector('[type="submit"][data-autofocus]') !== null;
    const isNamed = /paste\.(?:unusedColumns|withoutQuantity|beside\.leftOut)/.test(
      document.querySelector('footer')?.textContent ?? '',
    );
    document.querySelector<HTMLElement>('[type="submit"]')?.click();
    const isRight = sumOf(onPaste.mock.lastCall?.[0].items ?? []) === sum;
    close();
    expect(isRight || (isNamed && !isQuick), `${field}\n${lines.join('\n')}`).toBe(true);
    results[isRight ? 'right' : 'named'] += 1;
  }
  expect(Math.min(results.right, results.named), 'both kinds of figures').toBeGreaterThan(5);
});

test('names labor that was copied beside unit prices, and adds it if the user chooses it', async () => {
  const items = [SOFA, { ...CHAIR, p: '100000' }];
  const pasted = openDialogFor({ data: { ...WITHOUT_VAT, items }, field: 'p' }, [
    '단가|노무비',
    '680,000|50,000',
    '210,000|40,000',
  ]);
  await shows('₩2,200,000');
  await shows('paste.unusedColumns');
  await chooseColumn(4, 'extra');
  await shows('₩2,290,000');
  expect(document.querySelector('footer')?.textContent).not.toContain('paste.unusedColumns');
  await click('[type="submit"]');
  expect(pasted()).toEqual(['소파 2 705000', '의자 4 220000']);
});

test('doesn’t name struck-out prices beside existing items', async () => {
  const marks = { struckOut: new Set([keyOfCell(0, 1), keyOfCell(1, 1)]), repeated: new Set<string>() };
  const data = { ...WITHOUT_VAT, items: [SOFA, LAMP] };
  openDialogFor({ data, field: 'p', marks }, ['680,000|750,000', '50,000|60,000']);
  await chooseColumn(3, 'p');
  await shows('₩1,410,000');
  expect(document.querySelector('footer')?.textContent).not.toContain('paste.unusedColumns');
});

test('subtracts a discount that was copied beside its name without a minus sign', async () => {
  const items = [SOFA, { ...createEmptyEstimateItem(), d: '할인' }];
  const pasted = openDialogFor({ data: { ...WITHOUT_VAT, items }, field: 'p' }, ['680,000', '60,000']);
  await shows('paste.discounts');
  await click('tbody td:last-child [type="checkbox"]');
  await shows('₩1,300,000');
  await click('[type="submit"]');
  expect(pasted()).toEqual(['소파 2 680000', '할인  -60000']);
});

test('pastes only the first of two quotes with different columns, and names the other one', async () => {
  const first = ['품목|수량|단가|금액|비고', '소파|1|2,000,000|2,000,000|오크'];
  const pasted = openDialog(...first, '조명 견적서', '품목|규격|수량|단가|금액', '조명|W500|2|300,000|600,000');
  await shows('paste.otherTable');
  expect(document.querySelector('[type="submit"][data-autofocus]'), 'Enter would paste it at once').toBeNull();
  await answerVat(false);
  await click('[type="submit"]');
  expect(pasted()).toEqual(['소파 1 2000000']);
});

test('pastes the sum that the dialog shows, whatever was copied beside whatever fields', async () => {
  const cells = {
    수량: ['3', '', '5'],
    '단가(원)': ['680,000', '210,000', ''],
    '금액(원)': ['1,360,000', '', '100,000'],
    비고: ['A', '', 'B'],
  };
  const combinations = <Value,>(values: readonly Value[]) =>
    Array.from({ length: 2 ** values.length }, (_, set) =>
      values.filter((_, index) => Math.floor(set / 2 ** index) % 2),
    );
  const differences: string[] = [];
  let compared = 0;
  for (const headings of combinations(Object.entries(cells)).filter(({ length }) => length > 1)) {
    for (const filled of combinations(['q', 'p'] as const)) {
      const items = [SOFA, { ...SOFA, d: '의자', q: '3' }, { ...SOFA, d: '조명' }].map((item) => ({
        ...{ d: item.d, q: '', u: '', p: '' },
        ...Object.fromEntries(filled.map((name) => [name, item[name]])),
      }));
      const lines = [
        headings.map(([name]) => name),
        ...[0, 1, 2].map((row) => headings.map(([, texts]) => texts[row])),
      ];
      const target = { data: { ...WITHOUT_VAT, items }, field: 'q' } as const;
      const { onPaste, close } = renderDialog(
        target,
        lines.map((line) => line.join('|')),
      );
      for (const box of document.querySelectorAll<HTMLInputElement>('tbody td:first-child [type="checkbox"]'))
        if (!box.checked) box.click();
      document.querySelector<HTMLElement>('[type="radio"][value="none"]')?.click();
      const rows = [...document.querySelectorAll('tbody tr')].map((row) => row.matches('[data-ticked]'));
      const shown = document.querySelector('footer strong')?.textContent;
      document.querySelector<HTMLElement>('[type="submit"]')?.click();
      const sum = formatEstimateWon(sumOf(onPaste.mock.lastCall?.[0].items.filter((_, row) => rows[row]) ?? []));
      if (shown !== sum) differences.push(`${lines[0]} beside ${filled}: ${shown} instead of ${sum}`);
      compared += 1;
      close();
    }
  }
  expect(differences).toEqual([]);
  expect(compared).toBe(44);
});

test.each([
  [
    'the names of sections, but no titles and remarks',
    [
      '견적서',
      '서울시 강남구',
      '품목|수량|금액(원)',
      '1층',
      '거실',
      '도배|1|300,000',
      '욕실',
      '타일|1|300,000',
      '합계||600,000',
      '계약 후 2주',
    ],
    ['1층  ', '거실  ', '도배 1 300000', '욕실  ', '타일 1 300000'],
  ],
  [
    'sections with column titles of their own',
    ['목공사', '품목|수량|금액(원)', '합판|1|50,000', '전기공사', '품목|수량|금액(원)', '조명|1|70,000'],
    ['목공사  ', '합판 1 50000', '전기공사  ', '조명 1 70000'],
  ],
  [
    'no title and client if only the column titles are repeated',
    ['견적서', '김민수 고객님', '품목|수량|금액(원)', '도배|1|300,000', '품목|수량|금액(원)', '타일|1|300,000'],
    ['도배 1 300000', '타일 1 300000'],
  ],
  [
    'the descriptions of all items, but no remarks',
    [
      '품목|금액(원)',
      '철거|950,000',
      '- 바닥',
      '욕실|800,000',
      '- 타일',
      '이하 여백',
      '합계|1,750,000',
      '- 국민은행 홍길동',
    ],
    ['철거  950000', '- 바닥  ', '욕실  800000', '- 타일  '],
  ],
  [
    'the descriptions of the last item without a total',
    ['품목|금액(원)', '철거|950,000', '- 바닥', '욕실|800,000', '- 타일', '국민은행 홍길동'],
    ['철거  950000', '- 바닥  ', '욕실  800000', '- 타일  '],
  ],
  [
    'no unit above titles with two rows',
    ['(단위: 천원)', '품목|수량|금액(원)', 'Item|Qty|Amount', '1층', '타일|1|300,000', '2층', '도배|1|200,000'],
    ['1층  ', '타일 1 300000', '2층  ', '도배 1 200000'],
  ],
  [
    'no items without an amount',
    ['품목|금액(원)|비고', '철거|별도|', '커튼||추후 협의', '도배|300,000|'],
    ['도배  300000'],
  ],
])('ticks %s', async (_name, lines, expected) => {
  const pasted = openDialog(...lines);
  await answerVat(false);
  await click('[type="submit"]');
  expect(pasted()).toEqual(expected);
  expect(document.querySelector('footer')?.textContent).not.toMatch(/quoteTotal\.(?:less|more)/);
});

/** Returns the HTML of a random quote, and the sum of its items. */
function createQuote(random: () => number): { html: string; sum: number } {
  const chance = (part: number) => random() < part;
  const numberTo = (most: number) => 1 + Math.floor(random() * most);
  const hasAmounts = chance(0.7);
  const headings = ['품목', ...(chance(0.5) ? ['규격'] : []), '수량', '단가', ...(hasAmounts ? ['금액'] : []), '비고'];
  const rows: string[] = [];
  const won = (amount: number) => amount.toLocaleString('en-US');
  /** `rowSpan` is 0 for a cell that is covered by the one above. */
  const addRow = (cells: Record<string, string>, spans: Record<string, number> = {}) => {
    const html = headings.map((name) =>
      spans[name] === 0 ? '' : `<td rowspan="${spans[name] ?? 1}">${cells[name] ?? ''}</td>`,
    );
    rows.push(`<tr>${html.join('')}</tr>`);
  };
  const addAmount = (name: string, amount: string) => addRow({ 품목: name, [hasAmounts ? '금액' : '단가']: amount });
  addRow(Object.fromEntries(headings.map((name) => [name, name])));

  let [sum, items] = [0, 0];
  for (let section = numberTo(3); section > 0; section -= 1) {
    const before = sum;
    if (chance(0.5)) addRow({ 품목: `${section}층` });
    for (let group = numberTo(3); group > 0; group -= 1) {
      const merged = pickFrom(['', '', '수량', '단가', '금액', '비고', '품목'] as const, random);
      const count = merged ? 1 + numberTo(2) : 1;
      const shared = { quantity: numberTo(9), price: numberTo(90) * 10_000 };
      const lines = Array.from({ length: count }, () => {
        const quantity = merged === '수량' ? shared.quantity : numberTo(9);
        const price = merged === '단가' ? shared.price : numberTo(90) * 10_000;
        return { quantity, price, amount: quantity * price };
      });
      const all = lines.reduce((total, { amount }) => total + amount, 0);
      sum += all;
      lines.forEach(({ quantity, price, amount }, line) => {
        items += 1;
        const isEmpty = merged === '' && chance(0.05);
        const shown = merged === '금액' ? all : amount;
        addRow(
          {
            품목: merged === '품목' ? `가구 ${group}` : `항목 ${items}`,
            규격: chance(0.5) ? `W${numberTo(9)}00` : '',
            수량: String(quantity),
            단가: isEmpty || (merged === '금액' && chance(0.5)) ? '' : won(price),
            금액: isEmpty ? '' : won(shown),
            비고: merged === '비고' ? '설치비 50,000원 별도' : '',
          },
          merged ? { [merged]: line === 0 ? count : 0 } : {},
        );
      });
    }
    if (chance(0.4)) addAmount('소계', won(sum - before));
  }
  if (chance(0.6)) {
    const discount = numberTo(9) * 10_000;
    sum -= discount;
    addAmount(pickFrom(['할인', '특별 조정'] as const, random), `${chance(0.5) ? '-' : ''}${won(discount)}`);
  }
  if (chance(0.5)) addAmount(pickFrom(['합계', '총액', '공급가액', '모두'] as const, random), won(sum));
  if (chance(0.3)) addAmount('부가세', won(sum / 10));
  if (chance(0.3)) addAmount('총계', won(sum * 1.1));
  return { html: `<table>${rows.join('')}</table>`, sum };
}

test('confirms the sum of a quote if it is right, and says how much is missing or too much', () => {
  const random = seededRandom('quotes');
  const sums = { right: 0, wrong: 0 };
  for (let run = 0; run < 40; run += 1) {
    const { html, sum } = createQuote(random);
    const { close } = renderCopied(html, run % 2 > 0);
    const isRight = document.querySelector('footer strong')?.textContent === formatEstimateWon(sum);
    const hasTotal = /합계|총액|공급가액|총계/.test(html);
    expect(totalStatement(), html).toMatch(
      isRight ? (hasTotal ? /same/ : /same|none/) : hasTotal ? /less|more/ : /none|less|more/,
    );
    sums[isRight ? 'right' : 'wrong'] += 1;
    close();
  }
  expect(Math.min(sums.right, sums.wrong), 'both kinds of quotes').toBeGreaterThan(5);
});

const totalStatement = () =>
  /quoteTotal\.(\w+?)(?=paste|$)/.exec(document.querySelector('footer p')?.textContent ?? '')?.[1] ?? '';

function renderCopied(html: string, vat: boolean) {
  const { text, marks } = readCopied({ getData: (type) => (type === 'text/html' ? html : '') }, 'items.0.d');
  const lines = text.split('\n').map((line) => line.replaceAll('\t', '|'));
  return renderDialog({ data: { ...createEstimateData(), vat }, field: 'd', marks }, lines);
}

test.each<[string, string[], string]>([
  ['unit price', ['수량|단가', '1|3>1,800,000', '1', '1', '|5,400,000'], '₩5,400,000'],
  ['quantity', ['수량|단가|금액', '2>10|8,000|80,000', '15,000|150,000', '||230,000'], '₩230,000'],
  ['quantity without amounts', ['수량|단가', '2>10|80,000', '150,000', '|2,300,000'], '₩2,300,000'],
  ['amount', ['수량|단가|금액', '1||2>3,000,000', '2|', '||3,000,000'], '₩3,000,000'],
  ['remark below an item', ['수량|단가|비고', '2>2|2>500,000|oak', '2 m', '|1,000,000'], '₩1,000,000'],
])('reads a merged %s', (name, [headings = '', ...rows], sum) => {
  const cell = (text: string) => text.replace(/^(?:(\d)>)?(.*)$/, '<td rowspan="$1">$2</td>').replace('""', '"1"');
  const names = rows.map((_, row) => (row === rows.length - 1 ? '합계' : `항목 ${row + 1}`));
  if (name.startsWith('remark')) names.splice(0, 2, '2>항목', '');
  const html = [`품목|${headings}`, ...rows.map((row, index) => [names[index], row].filter(Boolean).join('|'))].map(
    (line) => `<tr>${line.split('|').map(cell).join('')}</tr>`,
  );
  const { close } = renderCopied(`<table>${html.join('')}</table>`, false);
  onTestFinished(close);
  expect([document.querySelector('footer strong')?.textContent, totalStatement()]).toEqual([sum, 'same']);
});

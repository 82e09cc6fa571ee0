/**
 * Random price tables with names that the program doesn't know, in empty and in filled estimates. Whatever is pasted without the
 * dialog must be right. `TEST_SEEDS=20000 npx vitest run --project unit randomTables` tries more tables.
 */
import { expect, test } from 'vitest';
import { pickFrom, seededRandom } from '../../../../../../../tests/support/seededRandom.ts';
import { estimateLineAmount } from '../../../../../../shared/pages/estimateAmounts.ts';
import { createEstimateData, type EstimateItem } from '../../../../../../shared/pages/pageEstimateContract.ts';
import { pasteAtOnce, sumOf } from './pasteRows.ts';
import { readPastedTable } from './readPastedTable.ts';
import { isSumName } from './sumNames.ts';

const TABLES = Number(process.env.TEST_SEEDS ?? 500);

interface Table {
  lines: string[][];
  /** The sum of the items before VAT. */
  sum: number;
  /** With a loss rate, the quantity is a larger one or part of the name. */
  items: { name: string; quantity: number | null; amount: number }[];
  includesVat: boolean;
}

type Names = [string, ...string[]];
const NAMES: Names = [
  '도배',
  '장판',
  '석고보드',
  '문틀 교체',
  'Oak flooring',
  '타일 600x600',
  'Tür',
  '싱크대',
  '조명',
  '붙박이장',
];
interface SumNames {
  subtotals: Names;
  taxes: Names;
  totals: Names;
}
const KNOWN: SumNames = {
  subtotals: ['소계', 'Subtotal'],
  taxes: ['부가세', 'VAT 10%', '부가가치세'],
  totals: ['합계', 'Grand total', '총계'],
};
const ANY: SumNames = {
  subtotals: ['소계', 'Subtotal', 'Zwischensumme', '공종별 집계', '도급액'],
  taxes: ['부가세', 'VAT 10%', 'MwSt.', '제세', '매출세액'],
  totals: ['합계', 'Grand total', 'Gesamt', '도급금액', '청구액'],
};

const inGerman = (amount: number) => amount.toLocaleString('de-DE');

type Column =
  | 'number'
  | 'name'
  | 'size'
  | 'unit'
  | 'quantity'
  | 'loss'
  | 'price'
  | 'amount'
  | 'material'
  | 'labor'
  | 'tax'
  | 'remark';
type Cells = Partial<Record<Column, string | number>>;

/** A table as a studio could have it. Its sums are calculated here, so they are always right. */
function randomTable(seed: number, { subtotals, taxes, totals }: SumNames): Table {
  const random = seededRandom(`table ${seed}`);
  const pick = <Item>(...list: [Item, ...Item[]]) => pickFrom(list, random);
  const chance = (part: number) => random() < part;
  const hasQuantities = chance(0.8);
  const hasAmounts = !hasQuantities || chance(0.8);
  const hasHeader = chance(0.8);
  const hasLoss = hasQuantities && hasAmounts && hasHeader && chance(0.1);
  const hasCosts = !hasQuantities && hasHeader && chance(0.3);
  const isIn10000Won = hasHeader && !hasCosts && chance(0.1);
  const includesVat = chance(0.2);
  const vatInHeader = hasHeader && !hasCosts && chance(0.2) ? (includesVat ? 'VAT 포함' : 'VAT 별도') : '';
  const nameOf = (known: string, ...others: string[]) => {
    const remarks = [isIn10000Won ? '만원' : '', vatInHeader].filter(Boolean).join(', ');
    return (isIn10000Won ? known : pick(known, ...others)) + (remarks && `(${remarks})`);
  };
  const step = pick(1_000, 10_000, 50_000);
  const columns = (
    [
      ['number', 'No', chance(0.3)],
      ['name', pick('품명', 'Item', '공종'), true],
      ['size', '규격', chance(0.4)],
      ['unit', '단위', hasQuantities && chance(0.6)],
      ['quantity', pick('수량', 'Qty', 'M/D', '공수', 'Menge', '투입'), hasQuantities],
      ['loss', pick('로스율', '할증'), hasLoss],
      ['price', nameOf('단가', 'Unit price', 'Preis', '적용단가'), hasQuantities],
      ['amount', nameOf('금액', 'Amount', 'Betrag', '견적가'), hasAmounts && !hasCosts],
      ['material', pick('자재비', '재료비'), hasCosts],
      ['labor', pick('인건비', '시공비'), hasCosts],
      ['tax', pick('세액', 'Steuer'), hasQuantities && hasAmounts && !isIn10000Won && !includesVat && chance(0.15)],
      ['remark', '비고', chance(0.3)],
    ] as [Column, string, boolean][]
  ).filter(([, , isThere]) => isThere);
  if (!hasHeader && hasQuantities && chance(0.3)) {
    const price = columns.findIndex(([column]) => column === 'price');
    columns.splice(price - 1, 2, ...columns.slice(price - 1, price + 1).reverse());
  }
  const table: Table = { lines: [], sum: 0, items: [], includesVat };
  const inWords = pick<(amount: number) => string>(
    (amount) => amount.toLocaleString('en-US'),
    (amount) => amount.toLocaleString('en-US'),
    (amount) => `${amount.toLocaleString('en-US')}원`,
    inGerman,
    (amount) => (amount % 10_000 ? String(amount) : `${(amount / 10_000).toLocaleString('en-US')}만원`),
  );
  const textOf = isIn10000Won
    ? (amount: number) => (amount / 10_000).toLocaleString('en-US', { maximumFractionDigits: 4 })
    : inWords;
  const add = (cells: Cells) => {
    const { amount } = cells;
    const parts = typeof amount === 'number' ? { material: amount * 0.6, labor: amount * 0.4 } : {};
    const all: Cells = { ...parts, ...cells };
    table.lines.push(
      columns.map(([column]) => {
        const cell = all[column] ?? '';
        return typeof cell === 'number' ? textOf(Math.round(cell)) : cell;
      }),
    );
  };
  /** Sums are in the last column with prices. */
  const addSum = (name: string, sum: number) => add({ name, [hasAmounts ? 'amount' : 'price']: sum });
  const addLumpSum = (name: string, amount: number) => {
    addSum(name, amount);
    table.items.push({ name, quantity: 1, amount });
    table.sum += amount;
  };

  if (hasHeader) table.lines.push(columns.map(([, name]) => name));
  const sections = pick(1, 1, 2, 3);
  const sumsOfSections = sections > 1 ? pick('none', 'below', 'below', 'title') : 'none';
  const subtotal = pick(...subtotals);
  for (let section = 1; section <= sections; section += 1) {
    const items = Array.from({ length: pick(1, 2, 3, 5) }, () => {
      const [quantity, price] = [hasQuantities ? pick(1, 2, 3, 12.5, 40, 84) : 1, step * Math.ceil(random() * 40)];
      const loss = hasLoss ? pick(0, 5, 10) : 0;
      return { quantity, price, loss, amount: Math.round((quantity * price * (100 + loss)) / 100) };
    });
    const [first] = items;
    if (first && chance(0.1)) items.push({ quantity: 1, price: first.amount, loss: 0, amount: first.amount });
    const sum = items.reduce((before, { amount }) => before + amount, 0);
    const title = `${section}. ${pick('철거', 'Küche', 'Bathroom')}`;
    if (sumsOfSections === 'title') addSum(title, sum);
    else if (sections > 1) add({ name: title });
    for (const { quantity, price, loss, amount } of items) {
      const name = `${pick(...NAMES)} ${String.fromCharCode(65 + table.items.length)}`;
      table.items.push({ name, quantity: loss ? null : quantity, amount });
      add({
        number: String(table.items.length),
        // Only copied totals tell whether such a remark is about all prices.
        name: name + (chance(0.03) ? ' (부가세 포함)' : ''),
        size: pick('', '12T', '바닥/벽'),
        unit: pick('㎡', 'ea', '식'),
        quantity: textOf === inGerman ? inGerman(quantity) : String(quantity),
        loss: `${loss}%`,
        price,
        amount,
        tax: amount / 10,
      });
    }
    table.sum += sum;
    if (sumsOfSections === 'below') addSum(subtotal, sum);
  }
  if (chance(0.3)) addLumpSum(pick('이윤', '일반관리비', 'Contingency'), Math.round(table.sum * pick(0.03, 0.1)));
  if (chance(0.2)) addLumpSum(pick('설치', 'Montage', '가구'), step * Math.ceil(random() * 40));
  if (chance(0.2)) addLumpSum(pick('할인', 'Discount'), -step);
  if (includesVat) {
    const isMarkedTotal = !vatInHeader || chance(0.5);
    if (chance(0.5)) addSum(pick('합계', 'Grand total') + (isMarkedTotal ? ' (VAT 포함)' : ''), table.sum);
    else if (isMarkedTotal) add({ name: pick('부가세 포함 가격입니다', '* Prices include VAT') });
    return table;
  }
  const tax = chance(0.5) ? Math.round(table.sum / 10) : 0;
  if (tax && chance(0.6)) addSum(pick(...subtotals), table.sum);
  if (tax && chance(0.7)) addSum(pick(...taxes), tax);
  const total = table.sum + tax;
  const rounding = tax && total > 1_000_000 && chance(0.3) ? pick(1_000, 10_000) : 1;
  const totalName = rounding > 1 ? pick('합계 (VAT 포함)', '총액(부가세 포함)', 'Total incl. VAT') : pick(...totals);
  if (tax || chance(0.7)) addSum(totalName, Math.floor(total / rounding) * rounding);
  if (chance(0.1)) add({ name: pick('부가세 별도', '* VAT not included', '추가 공사는 부가세 별도입니다') });
  return table;
}

const row = (d: string, p: string): EstimateItem => ({ d, q: '', u: '', p });
const EARLIER = [row('first', '1000'), row('second', '2000'), row('', ''), row('third', '4000'), row('', '')];

test('whatever is pasted without the dialog has the right sum, quantities and names', () => {
  const wrong: string[] = [];
  let atOnce = 0;
  for (let seed = 1; seed <= TABLES; seed += 1) {
    const { lines, sum, items, includesVat } = randomTable(seed, ANY);
    const earlier = seed % 2 ? EARLIER : [row('', '')];
    const place = { row: seed % earlier.length, field: 'd' as const };
    const data = pasteAtOnce({ ...createEstimateData(), items: earlier }, place, readPastedTable(lines, 'd'));
    if (!data) continue;
    atOnce += 1;
    const isComplete = items.every(({ name, quantity, amount }) =>
      data.items.some(
        (item) =>
          item.d.startsWith(name) &&
          Number(item.q || 1) === quantity &&
          Math.abs((estimateLineAmount(item) ?? 0) - amount) < 1,
      ),
    );
    const kept = earlier.filter((item) => item.p);
    const isKept = kept.every((item) => data.items.includes(item));
    const isRight = sumOf(data.items) === sumOf(kept) + sum;
    if (!isComplete || !isKept || !isRight || includesVat)
      wrong.push(
        `Table ${seed} has ${sumOf(data.items)} instead of ${sum}:\n${lines.map((line) => line.join('|')).join('\n')}`,
      );
  }
  expect(wrong).toEqual([]);
  expect(atOnce).toBeGreaterThan(TABLES / 50);
});

/** Their numbers can be read in several ways. */
const UNCLEAR_NUMBERS = /\.\d{3}|만원|자재비|재료비/;

test('the rows that the dialog selects have the right sum', () => {
  const wrong: string[] = [];
  for (let seed = 1; seed <= TABLES; seed += 1) {
    const { lines, sum, items } = randomTable(seed, KNOWN);
    const cells = lines.flat();
    // Without quantities, only a total tells the titles of sections from items.
    const isPriceList = items.every(({ quantity }) => quantity === 1) && !lines.slice(1).flat().some(isSumName);
    if (isPriceList || cells.some((text) => UNCLEAR_NUMBERS.test(text))) continue;
    const selected = sumOf(readPastedTable(lines, 'd').rows.flatMap(({ kind, item }) => (kind === 'item' ? item : [])));
    if (selected !== sum)
      wrong.push(`Table ${seed} has ${selected} instead of ${sum}:\n${lines.map((line) => line.join('|')).join('\n')}`);
  }
  expect(wrong).toEqual([]);
});

/** Numbers that an estimate can't have as they are, so that only the user knows what they mean. */
const UNCLEAR: Readonly<Record<string, (item: UnclearItem) => Record<string, string>>> = {
  'tax rate': ({ amount }) => ({ 세율: '10%', 합계: won(amount * 1.1) }),
  'tax rate without a sign': ({ amount }) => ({ 부가세: '10', 합계: won(amount * 1.1) }),
  'loss rate': ({ amount }) => ({ 로스: '10%', 금액: won(amount * 1.1) }),
  checkbox: ({ amount, index }) => ({ 선택: index % 2 ? 'TRUE' : 'FALSE', 금액: won(amount) }),
  option: ({ amount, index }) => ({ 선택: index % 2 ? 'X' : 'O', 금액: won(amount) }),
  'size in millimeters': ({ amount, index }) => ({ 가로: String(900 + index), 세로: '2100', 금액: won(amount) }),
  'people and days': ({ amount }) => ({ 인원: '2', 일수: '3', 금액: won(amount * 6) }),
  progress: ({ amount }) => ({ 계약금액: won(amount), 기성금액: won(amount * 0.3), 잔여금액: won(amount * 0.7) }),
  'second offer': ({ amount }) => ({ 금액: won(amount), B안: won(amount * 1.2) }),
  dollars: ({ amount }) => ({ '금액(USD)': won(amount) }),
  'currency sign': ({ amount }) => ({ 금액: `$${won(amount)}` }),
  'unit price in words': ({ price }) => ({ 금액: `개당 ${won(price)}원` }),
  'amount in words': ({ amount }) => ({ 금액: `${amount / 10_000}만원` }),
};
interface UnclearItem {
  price: number;
  amount: number;
  index: number;
}

const won = (amount: number) => Math.round(amount).toLocaleString('en-US');

test.each(Object.entries(UNCLEAR))('always shows a table with this column: %s', (kind, columnsOf) => {
  const atOnce: string[] = [];
  for (let seed = 1; seed <= TABLES / 5; seed += 1) {
    const random = seededRandom(`${kind} ${seed}`);
    const [hasQuantities, hasPrices, hasHeader, hasTotal] = [
      random() < 0.6,
      random() < 0.7,
      random() < 0.7,
      random() < 0.5,
    ];
    const rows = Array.from({ length: 2 + Math.floor(random() * 3) }, (_, index) => {
      const [quantity, price] = [hasQuantities ? 2 + Math.floor(random() * 9) : 1, 10_000 * Math.ceil(random() * 90)];
      const cells = {
        품목: pickFrom(NAMES, random),
        ...(hasQuantities && { 수량: String(quantity) }),
        ...(hasPrices && { 단가: won(price) }),
      };
      return { ...cells, ...columnsOf({ price, amount: quantity * price, index }) };
    });
    const names = Object.keys(rows[0] ?? {});
    const last = names.at(-1) ?? '';
    const total = rows.reduce((sum, row) => sum + Number(Object.values(row).at(-1)?.replace(/\D/g, '')), 0);
    const lines = [
      ...(hasHeader || kind === 'dollars' ? [names] : []),
      ...rows.map((row) => Object.values<string>(row)),
    ];
    if (hasTotal) lines.push(names.map((name, column) => (column === 0 ? '합계' : name === last ? won(total) : '')));
    if (readPastedTable(lines, 'd').isClear) atOnce.push(lines.map((line) => line.join('|')).join('\n'));
  }
  expect(atOnce).toEqual([]);
});

test.each(['할인', '관리비', '카드수수료', '단골 우대'])('always shows a table with a percentage: %s', (name) => {
  const items = [
    ['소파', '1', '2,000,000', '2,000,000'],
    ['의자', '4', '250,000', '1,000,000'],
  ];
  for (const end of [
    [name, '', '', '10%'],
    [name, '10%', '', ''],
    [`${name} 10%`, '', '', ''],
  ])
    for (const total of [[], [['합계', '', '', '3,000,000']]])
      expect(readPastedTable([['품목', '수량', '단가', '금액'], ...items, end, ...total], 'd').isClear).toBe(false);
});

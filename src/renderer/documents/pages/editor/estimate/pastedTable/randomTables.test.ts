/**
 * Random price tables with names that the program doesn't know.
 * `TEST_SEEDS=20000 npx vitest run --project unit randomTables` tries more of them.
 */
import { expect, test } from 'vitest';
import { pickFrom, seededRandom } from '../../../../../../../tests/support/seededRandom.ts';
import { sumOf } from './pasteRows.ts';
import { readPastedTable } from './readPastedTable.ts';
import { isSumName } from './sumNames.ts';

const TABLES = Number(process.env.TEST_SEEDS ?? 500);

interface Table {
  lines: string[][];
  /** The sum of the items before VAT. */
  sum: number;
  quantities: number[];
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
const SUBTOTALS: Names = ['소계', 'Subtotal'];
const TAXES: Names = ['부가세', 'VAT 10%', '부가가치세'];
const TOTALS: Names = ['합계', 'Grand total', '총계'];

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
function randomTable(seed: number): Table {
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
  const table: Table = { lines: [], sum: 0, quantities: [] };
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
    table.quantities.push(1);
    table.sum += amount;
  };

  if (hasHeader) table.lines.push(columns.map(([, name]) => name));
  const sections = pick(1, 1, 2, 3);
  const sumsOfSections = sections > 1 ? pick('none', 'below', 'below', 'title') : 'none';
  const subtotal = pick(...SUBTOTALS);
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
      const name = `${pick(...NAMES)} ${String.fromCharCode(65 + table.quantities.length)}`;
      table.quantities.push(quantity);
      add({
        number: String(table.quantities.length),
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
  const discount = chance(0.2) && step < table.sum / 2 ? step : 0;
  if (discount) {
    addSum(pick('할인', 'Discount'), pick(-discount, discount));
    table.sum -= discount;
  }
  if (includesVat) {
    const isMarkedTotal = !vatInHeader || chance(0.5);
    if (chance(0.5)) addSum(pick('합계', 'Grand total') + (isMarkedTotal ? ' (VAT 포함)' : ''), table.sum);
    else if (isMarkedTotal) add({ name: pick('부가세 포함 가격입니다', '* Prices include VAT') });
    return table;
  }
  const tax = chance(0.5) ? Math.round(table.sum / 10) : 0;
  if (tax && chance(0.6)) addSum(pick(...SUBTOTALS), table.sum);
  if (tax && chance(0.7)) addSum(pick(...TAXES), tax);
  const total = table.sum + tax;
  const rounding = tax && total > 1_000_000 && chance(0.3) ? pick(1_000, 10_000) : 1;
  const totalName = rounding > 1 ? pick('합계 (VAT 포함)', '총액(부가세 포함)', 'Total incl. VAT') : pick(...TOTALS);
  if (tax || chance(0.7)) addSum(totalName, Math.floor(total / rounding) * rounding);
  if (chance(0.1)) add({ name: pick('부가세 별도', '* VAT not included', '추가 공사는 부가세 별도입니다') });
  return table;
}

/** Their numbers can be read in several ways. */
const UNCLEAR_NUMBERS = /\.\d{3}|만원|자재비|재료비/;

test('the rows that the dialog selects have the right sum', () => {
  const wrong: string[] = [];
  let asked = 0;
  for (let seed = 1; seed <= TABLES; seed += 1) {
    const { lines, sum, quantities } = randomTable(seed);
    const cells = lines.flat();
    // Without quantities, only a total tells the titles of sections from items.
    const isPriceList = quantities.every((quantity) => quantity === 1) && !lines.slice(1).flat().some(isSumName);
    if (isPriceList || cells.some((text) => UNCLEAR_NUMBERS.test(text))) continue;
    const { choices } = readPastedTable(lines, 'd');
    const isAsked = choices.some(({ rows }) => rows.some(({ isUnclear }) => isUnclear));
    if (isAsked && choices.length === 1) asked += 1;
    // If the user must choose the column with the amounts, one of them has the right sum.
    const sums = choices.map(({ rows }) => sumOf(rows.flatMap(({ kind, item }) => (kind === 'item' ? item : []))));
    if (!sums.includes(sum) && !isAsked)
      wrong.push(`Table ${seed} has ${sums} instead of ${sum}:\n${lines.map((line) => line.join('|')).join('\n')}`);
  }
  expect(wrong).toEqual([]);
  expect(asked, 'tables with a question about a row').toBeLessThan(TABLES / 50);
});

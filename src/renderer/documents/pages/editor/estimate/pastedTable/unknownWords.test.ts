/**
 * Random tables with names, headers and units that nobody could know. Each must arrive with the right sum, or be shown to the
 * user first.
 */
import { expect, test } from 'vitest';
import { pickFrom, seededRandom } from '../../../../../../../tests/support/seededRandom.ts';
import { sumOf } from './pasteRows.ts';
import { readPastedTable } from './readPastedTable.ts';

const TABLES = Number(process.env.TEST_SEEDS ?? 500);

type Words = [string, ...string[]];
const HEADERS: readonly [Words, Words, Words, Words, Words, Words] = [
  ['항목', '구분', 'Item', 'Work'],
  ['기간', '횟수', '투입', 'Duration', 'Size', '수량'],
  ['단가', 'Rate', '비용', 'Unit price'],
  ['금액', 'Amount', '견적가'],
  ['규격', 'Model'],
  ['단위', 'Unit'],
];
const UNITS: Words = ['개월', '주', '자', '미터', 'sqm', 'months', '평', '개', '㎡', '식'];
const TOTALS: Words = ['합계', '총 합계', 'Total', '견적가'];
const TAXES: Words = ['부가세', 'VAT'];
const PAYMENTS: Words = ['계약 시', '공사 중', '준공 시', '1차', '2차', '3차', 'On signing', 'On completion', '잔금'];

interface Table {
  lines: string[][];
  /** The sum of the items before VAT. */
  sum: number;
}

/** A table as a studio could have it. Its sums are calculated here, so they are always right. */
function randomTable(seed: number): Table {
  const random = seededRandom(`words ${seed}`);
  const pick = <Item>(...list: [Item, ...Item[]]) => pickFrom(list, random);
  const chance = (part: number) => random() < part;
  const letter = (first: number, count: number) => String.fromCharCode(first + Math.floor(random() * count));
  const invented = () =>
    chance(0.5)
      ? Array.from({ length: pick(2, 3, 4) }, () => letter(0xac00, 11_172))
          .join('')
          .replace(/비$/, '바')
      : letter(65, 26) + Array.from({ length: pick(3, 5, 7) }, () => letter(97, 26)).join('');
  const wordOf = (known: Words) => (chance(0.5) ? pick(...known) : invented());
  const textOf = (amount: number) => amount.toLocaleString('en-US');

  const quantities = pick('none', 'number', 'number', 'withUnit', 'withUnit', 'factors', 'inName');
  const hasUnits = quantities === 'number' && chance(0.5);
  const hasPrices = quantities !== 'none' && chance(0.9);
  const isPriceFirst = hasPrices && chance(0.2);
  const isAmountFirst = hasPrices && chance(0.1);
  const hasRemarks = chance(0.15);
  const hasSizes = chance(0.2);
  const unit = wordOf(UNITS);
  const lines: string[][] = [];
  const add = (name: string, quantity = '', price = '', amount = '', size = '', ownUnit = '') => {
    const count = ['none', 'inName'].includes(quantities) ? [] : [quantity, ...(hasUnits ? [ownUnit] : [])];
    const unitPrice = hasPrices ? [price] : [];
    const numbers = isPriceFirst ? [...unitPrice, ...count] : [...count, ...unitPrice];
    const all = isAmountFirst ? [amount, ...numbers] : [...numbers, amount];
    lines.push([name, ...(hasSizes ? [size] : []), ...all, ...(hasRemarks ? [''] : [])]);
  };

  if (chance(0.7)) {
    const [name, quantity, price, amount, size, ownUnit] = HEADERS;
    add(wordOf(name), wordOf(quantity), wordOf(price), wordOf(amount), wordOf(size), wordOf(ownUnit));
  }
  let sum = 0;
  const step = pick(1_000, 5_000, 10_000);
  const count = pick(2, 3, 4, 6);
  for (let item = 0; item < count; item += 1) {
    const price = step * Math.ceil(random() * 60);
    const [people, days] = [pick(1, 2, 3), pick(2, 3, 5)];
    const quantity = quantities === 'none' ? 1 : quantities === 'factors' ? people * days : pick(1, 2, 3, 12.5, 32, 84);
    const text =
      quantities === 'factors' ? `${people}인 ${days}일` : `${quantity}${quantities === 'withUnit' ? unit : ''}`;
    const name = `${invented()}${quantities === 'inName' ? ` ${quantity}${unit}` : ''}`;
    add(name, text, textOf(price), textOf(price * quantity), invented(), unit);
    sum += price * quantity;
  }
  const tax = chance(0.4) ? Math.round(sum / 10) : 0;
  if (tax && chance(0.7)) add(wordOf(TOTALS), '', '', textOf(sum));
  if (tax) add(wordOf(TAXES), '', '', textOf(tax));
  // Without a total, nobody could tell whether "2 | 50,000" is 50,000 or 100,000.
  const hasTotal = tax > 0 || (quantities === 'number' && !hasPrices) || chance(0.6);
  if (hasTotal) add(wordOf(TOTALS), '', '', textOf(sum + tax));
  const hasPayments = hasTotal && chance(0.4);
  if (hasPayments) {
    const shares = pick([30, 40, 30], [50, 50], [10, 40, 40, 10]);
    const hasShares = chance(0.3);
    for (const share of shares)
      add(wordOf(PAYMENTS), hasShares ? `${share}%` : '', '', textOf(((sum + tax) * share) / 100));
  }
  if (chance(0.2)) add(`${invented()} ${invented()}`);
  return { lines, sum };
}

test('a table with unknown words is only pasted at once if its sum is right', () => {
  const wrong: string[] = [];
  for (let seed = 1; seed <= TABLES; seed += 1) {
    const { lines, sum } = randomTable(seed);
    const { rows, isClear } = readPastedTable(lines, 'd');
    const pasted = sumOf(rows.flatMap(({ kind, item }) => (kind === 'item' ? item : [])));
    const table = lines.map((line) => line.join('|')).join('\n');
    if (isClear && pasted !== sum) wrong.push(`Table ${seed} has ${pasted} instead of ${sum}:\n${table}`);
  }
  expect(wrong).toEqual([]);
});

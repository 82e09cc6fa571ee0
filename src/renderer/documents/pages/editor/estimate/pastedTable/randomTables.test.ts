/**
 * Random price tables with names that the program doesn't know, in empty and in filled estimates. A wrong sum or an
 * overwritten row must never be silent. `TEST_SEEDS=20000 npx vitest run --project unit randomTables` tries more tables.
 */
import { expect, test } from 'vitest';
import { pickFrom, seededRandom } from '../../../../../../../tests/support/seededRandom.ts';
import { computeEstimateTotals, estimateLineAmount } from '../../../../../../shared/pages/estimateAmounts.ts';
import { createEstimateData, type EstimateItem } from '../../../../../../shared/pages/pageEstimateContract.ts';
import { pasteEstimateCells } from './pasteEstimateCells.ts';

const TABLES = Number(process.env.TEST_SEEDS ?? 500);

interface Table {
  lines: string[][];
  /** The sum of the items before VAT. */
  sum: number;
  items: { name: string; quantity: number; amount: number }[];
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
const SUBTOTALS: Names = ['소계', 'Subtotal', 'Zwischensumme', '공종별 집계', '도급액'];
const TAXES: Names = ['부가세', 'VAT 10%', 'MwSt.', '제세', '매출세액'];
const TOTALS: Names = ['합계', 'Grand total', 'Gesamt', '도급금액', '청구액'];

const inGerman = (amount: number) => amount.toLocaleString('de-DE');

/** A table as a studio could have it. Its sums are calculated here, so they are always right. */
function randomTable(seed: number): Table {
  const random = seededRandom(`table ${seed}`);
  const pick = <Item>(...list: [Item, ...Item[]]) => pickFrom(list, random);
  const chance = (part: number) => random() < part;
  const hasQuantities = chance(0.8);
  const hasAmounts = !hasQuantities || chance(0.8);
  const hasHeader = chance(0.8);
  const step = pick(1_000, 10_000, 50_000);
  const columns: [name: string, isThere: boolean][] = [
    ['No', chance(0.3)],
    [pick('품명', 'Item', '공종'), true],
    ['규격', chance(0.4)],
    ['단위', hasQuantities && chance(0.6)],
    [pick('수량', 'Qty', 'M/D', '공수', 'Menge', '투입'), hasQuantities],
    [pick('단가', 'Unit price', 'Preis', '적용단가'), hasQuantities],
    [pick('금액', 'Amount', 'Betrag', '견적가'), hasAmounts],
    [pick('세액', 'Steuer'), hasQuantities && hasAmounts && chance(0.15)],
    ['비고', chance(0.3)],
  ];
  const table: Table = { lines: [], sum: 0, items: [] };
  const textOf = pick<(amount: number) => string>(
    (amount) => amount.toLocaleString('en-US'),
    (amount) => amount.toLocaleString('en-US'),
    (amount) => `${amount.toLocaleString('en-US')}원`,
    inGerman,
    (amount) => (amount % 10_000 ? String(amount) : `${(amount / 10_000).toLocaleString('en-US')}만원`),
  );
  const isPriceFirst = hasQuantities && !hasHeader && chance(0.3);
  const add = (...cells: (string | number)[]) => {
    const line = columns.flatMap(([, isThere], column) => {
      const cell = cells[column] ?? '';
      return isThere ? (typeof cell === 'number' ? textOf(cell) : cell) : [];
    });
    const price = columns.slice(0, 5).filter(([, isThere]) => isThere).length;
    table.lines.push(isPriceFirst ? line.toSpliced(price, 1).toSpliced(price - 1, 0, line[price] ?? '') : line);
  };
  /** Sums are in the last column with prices. */
  const addSum = (name: string, sum: number) =>
    hasAmounts ? add('', name, '', '', '', '', sum) : add('', name, '', '', '', sum);
  const addLumpSum = (name: string, amount: number) => {
    addSum(name, amount);
    table.items.push({ name, quantity: 1, amount });
    table.sum += amount;
  };

  if (hasHeader) add(...columns.map(([name]) => name));
  const sections = pick(1, 1, 2, 3);
  const sumsOfSections = sections > 1 ? pick('none', 'below', 'below', 'title') : 'none';
  const subtotal = pick(...SUBTOTALS);
  for (let section = 1; section <= sections; section += 1) {
    const items = Array.from({ length: pick(1, 2, 3, 5) }, () => {
      const [quantity, price] = [hasQuantities ? pick(1, 2, 3, 12.5, 40, 84) : 1, step * Math.ceil(random() * 40)];
      return { quantity, price, amount: quantity * price };
    });
    const sum = items.reduce((before, { amount }) => before + amount, 0);
    const title = `${section}. ${pick('철거', 'Küche', 'Bathroom')}`;
    if (sumsOfSections === 'title') addSum(title, sum);
    else if (sections > 1) add('', title);
    for (const { quantity, price, amount } of items) {
      const name = `${pick(...NAMES)} ${String.fromCharCode(65 + table.items.length)}`;
      const [size, unit] = [pick('', '12T', '바닥/벽'), pick('㎡', 'ea', '식')];
      table.items.push({ name, quantity, amount });
      add(
        String(table.items.length),
        name,
        size,
        unit,
        textOf === inGerman ? inGerman(quantity) : String(quantity),
        price,
        amount,
        amount / 10,
      );
    }
    table.sum += sum;
    if (sumsOfSections === 'below') addSum(subtotal, sum);
  }
  if (chance(0.3)) addLumpSum(pick('이윤', '일반관리비', 'Contingency'), Math.round(table.sum * pick(0.03, 0.1)));
  if (chance(0.2)) addLumpSum(pick('설치', 'Montage', '가구'), step * Math.ceil(random() * 40));
  if (chance(0.2)) addLumpSum(pick('할인', 'Discount'), -step);
  const tax = chance(0.5) ? Math.round(table.sum / 10) : 0;
  if (tax && chance(0.6)) addSum(pick(...SUBTOTALS), table.sum);
  if (tax) addSum(pick(...TAXES), tax);
  if (tax || chance(0.7)) addSum(pick(...TOTALS), table.sum + tax);
  return table;
}

const row = (d: string, p: string): EstimateItem => ({ d, q: '', u: '', p });
const EARLIER = [row('first', '1000'), row('second', '2000'), row('', ''), row('third', '4000'), row('', '')];

test('a wrong sum or item and a lost row are never silent', () => {
  const silent: string[] = [];
  let wrong = 0;
  for (let seed = 1; seed <= TABLES; seed += 1) {
    const { lines, sum, items } = randomTable(seed);
    const earlier = seed % 2 ? EARLIER : [row('', '')];
    const place = seed % earlier.length;
    const data = { ...createEstimateData(), items: earlier };
    const { report, ...result } = pasteEstimateCells(data, { row: place, field: 'd' }, lines);
    const kept = earlier.filter((item) => item.p && result.data.items.includes(item));
    const replaced = earlier.filter((item) => item.p && !kept.includes(item)).map(({ d }) => d);
    expect(result.replaced, `table ${seed} in row ${place}`).toEqual(replaced);
    const keptSum = kept.reduce((before, { p }) => before + Number(p), 0);
    const isComplete = items.every(({ name, quantity, amount }) =>
      result.data.items.some(
        (item) =>
          item.d.startsWith(name) &&
          Number(item.q || 1) === quantity &&
          Math.abs((estimateLineAmount(item) ?? 0) - amount) < 1,
      ),
    );
    if (isComplete && computeEstimateTotals(result.data.items).subtotal === keptSum + sum) continue;
    wrong += 1;
    const hasHint =
      result.differentTotal !== null ||
      result.changedAmounts > 0 ||
      report.possibleSums.length > 0 ||
      report.unusedColumns.length > 0 ||
      [...report.leftOut, ...report.takenForSums.map(({ item }) => item.d)].some((name) =>
        items.some((item) => name.startsWith(item.name)),
      );
    const table = lines.map((line) => line.join('|')).join('\n');
    if (!hasHint) silent.push(`Table ${seed} has ${report.sum} instead of ${sum}:\n${table}`);
  }
  expect(silent).toEqual([]);
  expect(wrong).toBeLessThan(TABLES / 40);
});

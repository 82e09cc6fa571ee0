/** Guesses which columns of a copied table belong to which fields of an estimate. */
import { type AmountSource, findAmountSources, type NumberColumns } from './amountSources.ts';
import { hasRowNumbers, isNumber, isProduct, type Lines, numberWithUnit } from './copiedNumbers.ts';

export interface Columns extends NumberColumns {
  names: number[];
  unit: number;
  /** Where the amounts can come from. If there are several, the user can choose. */
  sources: AmountSource[];
  /** Whether the columns show that the first source is the right one. */
  isSourceClear: boolean;
}

export type Heading = 'number' | 'name' | 'quantity' | 'unit' | 'price' | 'amount' | 'tax';

const HEADINGS: Readonly<Record<Heading, RegExp>> = {
  number: /^(?:no\.?|#|번호|순번|연번)$/,
  name: /^(?:품명|품목|항목|내역|내용|공종|직종|구분|상품(?:명|정보)?|제품명?|자재명?|규격|사양|공간|위치|브랜드|모델명?|색상|재질|description|items?|name|work|spec(?:ification)?|size|room|brand|model)$/,
  quantity: /^(?:수량|물량|면적|개수|공수|m\/d|quantity|q['’]?ty\.?)$/,
  unit: /^(?:단위|units?)$/,
  price: /^(?:(?:적용|시공|공급|판매)?단가|가격|(?:정|원|도매|소비자|할인|판매|공급)가|unit(?:price|cost)|price|rate)$/,
  amount: /^(?:(?:견적|공급|합계|주문)?금액|공급가액|견적가|비용|합계|계|amount|total)$/,
  tax: /^(?:세액|부가세|vat|tax)$/,
};
/** Other remarks in a heading, such as "(USD)" or "(만원)", change the meaning of its numbers. */
const PLAIN_REMARK = /\((?:원|₩|won|krw|(?:vat|부가세)(?:별도|제외)|excl\.?vat)\)$/;
const UNIT =
  /^(?:m[23²³]?|㎡|㎥|평|자|kg|ton|l|ea|pcs?|set|box|roll|lot|day|hr|식|개소?|매|장|조|대|인|명|일|회|통|포|롤|본|병|박스|세트|시간|개월)$/i;
/** The size of a package, as in "Paint | 18 L". */
const PACKAGE_UNIT = /^(?:kg|l)$/i;
/** Every combination of three columns is tried, which would take too long in a very wide table. */
const COLUMNS_MAX = 20;
const LEAST_PRICE = 1_000;

/** Returns null if the heading isn't known exactly, so that its column can have another meaning. */
export function headingOf(text = ''): Heading | null {
  const name = text.replace(/\s/g, '').toLowerCase().replace(PLAIN_REMARK, '');
  return (Object.keys(HEADINGS) as Heading[]).find((heading) => HEADINGS[heading].test(name)) ?? null;
}

const headingLike = (text = ''): Heading | null => headingOf(text.replace(/\(.*/s, ''));

/** Sections can repeat the headings, and those of material and labor have two lines. */
export function isHeadingLine(line: readonly string[]): boolean {
  const isNumeric = (text: string) => ['quantity', 'price', 'amount'].includes(headingLike(text) ?? '');
  return line.slice(1).some(isNumeric) && !line.some((text) => /\d/.test(text.replace(/\(.*/s, '')));
}

/** `source` is the one that the user has chosen. */
export function findColumns(lines: Lines, source: AmountSource | null = null): Columns {
  const headings = lines.filter(isHeadingLine).slice(0, 2);
  const items = lines.filter((line) => !isHeadingLine(line));
  const width = Math.min(COLUMNS_MAX, lines[0]?.length ?? 0);
  const kinds = Array.from(
    { length: width },
    (_, column) => headings.map((line) => headingLike(line[column])).findLast(Boolean) ?? null,
  );
  const first = hasRowNumbers(lines) ? 1 : 0;
  const all = [...kinds.keys()].filter((column) => column >= first && kinds[column] !== 'number');
  const cellsOf = (column: number) => items.flatMap((line) => line[column]?.trim() || []);
  const hasMost = (column: number, isWanted: (text: string) => boolean) => {
    const cells = cellsOf(column);
    return cells.length > 0 && cells.filter(isWanted).length >= cells.length / 2;
  };
  const isQuantity = (text: string) => {
    const { unit = '' } = numberWithUnit(text) ?? {};
    return UNIT.test(unit) && !PACKAGE_UNIT.test(unit);
  };
  const hasQuantities = (column: number) => {
    const hasHeading = headings.some((line) => line[column]?.trim());
    return !hasHeading && cellsOf(column).length > 0 && cellsOf(column).every(isQuantity);
  };
  const counts = kinds.includes('quantity') ? undefined : all.slice(1).find(hasQuantities);
  if (counts !== undefined) kinds[counts] = 'quantity';
  const numbers = all.filter((column) => hasMost(column, isNumber) && kinds[column] !== 'name');
  const counted = all.filter((column) => numbers.includes(column) || hasMost(column, (text) => !!numberWithUnit(text)));
  const product = findProduct(items, counted);
  const usual = product ?? findByHeading(items, numbers, kinds);
  const others = numbers.filter(
    (column) => ![usual.quantity, product?.price].includes(column) && kinds[column] !== 'tax',
  );
  const { sources, isClear } = findAmountSources(lines, usual, others);
  const columnsOf = ({ columns: [column = -1], isUnitPrice }: AmountSource): NumberColumns => {
    const { quantity } = usual;
    if (isUnitPrice) return { quantity, price: column, amount: -1 };
    return findProduct(items, counted, [column]) ?? { quantity, price: -1, amount: column };
  };
  const found = source ? columnsOf(source) : usual;
  const used = Object.values(found);
  const texts = all.filter((column) => !used.includes(column) && !numbers.includes(column));
  const isUnit = (column: number) => texts.indexOf(column) > 0 && hasMost(column, (text) => UNIT.test(text));
  const named = kinds.indexOf('unit');
  const unit = named >= 0 ? named : (texts.find(isUnit) ?? -1);
  const end = Math.min(...used.filter((column) => column >= 0));
  const names = texts.filter((column) => column !== unit && (kinds[column] === 'name' || column < end));
  return {
    ...found,
    unit,
    names: kinds.includes('name') || names.length > 0 ? names : texts,
    sources,
    isSourceClear: isClear,
  };
}

/** Finds the columns whose numbers are the product of two others, in at least half of the rows. */
function findProduct(lines: Lines, columns: readonly number[], amounts = columns): NumberColumns | null {
  const rows = lines.slice(0, 100).map((line) => line.map((text) => numberWithUnit(text)?.number ?? 0));
  let best: NumberColumns | null = null;
  let most = 0;
  for (const quantity of columns)
    for (const price of columns)
      for (const amount of amounts) {
        if (new Set([quantity, price, amount]).size < 3) continue;
        const priced = rows.filter((row) => row[quantity] && row[price] && row[amount]);
        const correct = priced.filter((row) => isProduct(row[quantity] ?? 0, row[price] ?? 0, row[amount] ?? 0));
        if (correct.length === 0 || correct.length < priced.length / 2) continue;
        // With the quantity 1, several columns can have the same number. The last ones are the sum of material and labor, or
        // the numbers after a change.
        const isInOrder = correct.every((row) => (row[quantity] ?? 0) <= (row[price] ?? 0));
        const score = correct.length + (isInOrder ? 0.1 : 0) + (price + amount) / 1_000;
        if (score > most) [best, most] = [{ quantity, price, amount }, score];
      }
  return best;
}

function findByHeading(lines: Lines, numbers: readonly number[], kinds: readonly (Heading | null)[]): NumberColumns {
  const [price, amount] = [kinds.lastIndexOf('price'), kinds.indexOf('amount')];
  const unknown = numbers.filter((column) => !kinds[column]);
  const isCount = (column: number) => lines.every((line) => (numberWithUnit(line[column])?.number ?? 0) < LEAST_PRICE);
  const quantity = kinds.includes('quantity') ? kinds.indexOf('quantity') : (unknown.find(isCount) ?? -1);
  const sumOf = (column: number) => lines.reduce((sum, line) => sum + (numberWithUnit(line[column])?.number ?? 0), 0);
  const prices = unknown.filter((column) => column !== quantity).sort((one, other) => sumOf(other) - sumOf(one));
  if (amount >= 0) return { quantity, price, amount };
  // The largest of several prices is the amount of the item.
  const [largest = -1, next = -1] = prices;
  if (price >= 0) return { quantity, price, amount: sumOf(largest) > sumOf(price) ? largest : -1 };
  return next < 0 ? { quantity, price: largest, amount } : { quantity, price: next, amount: largest };
}

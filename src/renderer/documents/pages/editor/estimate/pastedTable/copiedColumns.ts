/** Finds the columns of a copied table by their headings. If several can have the amounts, the user must choose. */
import { readPrice } from '../fieldText.ts';
import { hasRowNumbers, isNumber, type Lines, numberWithUnit, wonFactor } from './copiedNumbers.ts';
import { isSumName, isTaxName } from './sumNames.ts';
import { includesVat } from './vatRemarks.ts';

/** One way to read the table. Each column is -1 if the table doesn't have it. */
export interface Columns {
  /** The heading of the amounts. Without one, this is the first number. */
  name: string;
  /** Several columns are added, such as material and labor. Without any, the amount is the quantity × the price. */
  amounts: number[];
  quantity: number;
  unit: number;
  price: number;
  names: number[];
  /** Row numbers, taxes, and amounts that the user hasn't chosen. */
  ignored: number[];
  /** For each column, for example 10,000 below "단가(만원)", or null for another currency. */
  factors: (number | null)[];
  /** The lines with headings, which can be repeated for each section. */
  headings: ReadonlySet<Lines[number]>;
}

const HEADINGS = {
  number: /^(?:no\.?|#|번호|순번|연번)$/,
  name: /^(?:품명|품목|항목|내역|내용|공종|직종|구분|상품(?:명|정보)?|제품명?|자재명?|규격|사양|공간|위치|브랜드|모델명?|색상|재질|description|items?|name|work|spec(?:ification)?|size|room|brand|model)$/,
  quantity: /수량$|^(?:물량|면적|개수|공수|m\/d|quantity|q['’]?ty\.?)$/,
  unit: /^(?:단위|units?)$/,
  tax: /^(?:세[액율]|부가(?:가치)?세|vat|tax)(?:10%)?$/,
  price: /(?:단가|가격|price|rate|cost)$/,
  amount: /(?:[금총잔]액|가액|합계|amount|total)$|^(?:계|비용|견적가)$/,
} as const;
type Heading = keyof typeof HEADINGS;

/** "Price" can also be that of the whole quantity, or the one before a discount. */
const UNIT_PRICE = /단가|unit|rate/i;
const UNIT =
  /^(?:m[23²³]?|㎡|㎥|평|자|kg|ton|l|ea|pcs?|set|box|roll|lot|day|hr|식|개소?|매|장|조|대|인|명|일|회|통|포|롤|본|병|박스|세트|시간|개월)$/i;
/** Every combination of three columns is tried, which would take too long in a very wide table. */
const COLUMNS_MAX = 20;
const LEAST_PRICE = 1_000;

/** Returns null if the heading isn't known. Remarks such as "(VAT 별도)" are ignored. */
export function headingOf(text = ''): Heading | null {
  const name = text.replace(/\(.*/s, '').replace(/\s/g, '').toLowerCase();
  return (Object.keys(HEADINGS) as Heading[]).find((heading) => HEADINGS[heading].test(name)) ?? null;
}

/** Returns all lines with headings, and the `titles`, which are the one or two of them directly above the first row. */
function findHeadings(lines: Lines): { headings: Set<Lines[number]>; titles: Lines } {
  const isKnown = (line: Lines[number]) =>
    line.slice(1).some((text) => ['quantity', 'price', 'amount'].includes(headingOf(text) ?? '')) &&
    !line.some((text) => /\d/.test(text.replace(/\(.*/s, '')));
  const start = lines.findIndex((line) => isKnown(line) || line.some(isNumber));
  const isAboveNumbers = (text: string, column: number) =>
    column > 0 && text.trim() !== '' && lines.slice(start).some((line) => isNumber(line[column]));
  // Those in another language are texts above the numbers. Others can contain digits, for example "Offer 2".
  const isUnknown = (line: Lines[number]) =>
    line.some(isAboveNumbers) && (headingOf(line[0]) === 'name' || !line.some((text) => /\d/.test(text)));
  const headings = new Set(lines.filter((line, index) => isKnown(line) || (index < start && isUnknown(line))));
  // Above the headings, there can be others, such as the name of the client.
  const known = lines.findIndex(isKnown);
  const firstRow = lines.findIndex((line, index) => index > known && line.some(isNumber));
  const above = lines.slice(0, firstRow < 0 ? undefined : firstRow);
  return { headings, titles: above.filter((line) => headings.has(line)).slice(-2) };
}

interface Column {
  index: number;
  /** What the heading says. Without a known one, `count` has small numbers, and `numbers` can have prices. */
  kind: Heading | 'count' | 'numbers' | 'text';
  name: string;
  /** The number of each item, or 0. */
  numbers: number[];
}

/** Returns every possible reading, but only one if the headings are clear. */
export function findColumns(lines: Lines): Columns[] {
  const { headings, titles } = findHeadings(lines);
  const rows = lines.filter((line) => !headings.has(line));
  const others = lines.filter((line) => line !== titles.at(-1));
  const factors = (lines[0] ?? []).map((_, column) => wonFactor(titles.map((line) => line[column]).join('\n'), others));
  const columns = describeColumns(rows, titles, factors);
  const ofKind = (...kinds: Column['kind'][]) => columns.filter(({ kind }) => kinds.includes(kind));

  const quantities = ofKind('quantity').length > 0 ? ofKind('quantity') : ofKind('count');
  const quantity = quantities.length === 1 ? quantities[0] : undefined;
  const [unit] = ofKind('unit');
  const prices = ofKind('price');
  const hasAmounts = ofKind('amount').length > 0;
  const product = findProduct(columns, quantities);
  const all = ofKind('amount', 'numbers').filter((column) => column !== product?.quantity && column !== product?.price);
  const amounts = all.filter((column) => !all.some((other) => isWithVat(column, other, ofKind('tax'))));

  const start = [...quantities, ...ofKind('price', 'amount', 'numbers')].map(indexOf);
  const isText = ({ kind, index }: Column) => kind === 'name' || index < Math.min(...start);
  const texts = ofKind('name', 'text', 'count').filter((column) => !quantities.includes(column) && isText(column));
  const common = {
    unit: indexOf(unit),
    names: (texts.length > 0 ? texts : ofKind('text')).map(indexOf),
    ignored: ofKind('number', 'tax', 'amount', 'numbers').map(indexOf),
    factors,
    headings,
  };
  const whole = (chosen: Column[]): Columns => {
    const others = prices.filter((column) => !chosen.includes(column));
    const price = product?.price ?? others.findLast(({ index }) => index < indexOf(chosen[0])) ?? others[0];
    return {
      ...common,
      name: chosen.map(({ name }) => name).join(' + '),
      amounts: chosen.map(indexOf),
      quantity: indexOf(product?.quantity ?? quantity),
      price: indexOf(price),
    };
  };
  if (hasAmounts || product) return amounts.map((column) => whole([column]));

  // Otherwise, the prices can be those of one piece or of the whole quantity.
  const counts = quantities.filter(({ numbers }) => numbers.some((number) => number > 1));
  // Items are also copied in the order of the estimate.
  const isEstimate = titles.length === 0 && columns.length === 4 && quantity?.index === 1 && unit?.index === 2;
  const readings = [...prices, ...amounts].flatMap((price) => {
    const products = counts.map(
      (count): Columns => ({
        ...common,
        name: `${price.name} × ${count.name}`,
        amounts: [],
        quantity: count.index,
        price: price.index,
      }),
    );
    const isUnitPrice = products.length > 0 && (isEstimate || price.kind === 'price');
    return isUnitPrice ? products : [...products, whole([price])];
  });
  if (readings.length === 0) return [whole([])];
  return titles.length > 0 && amounts.length > 1 ? [...readings, whole(amounts)] : readings;
}

const indexOf = (column: Column | undefined) => column?.index ?? -1;

function describeColumns(rows: Lines, titles: Lines, factors: readonly (number | null)[]): Column[] {
  // The sums below the items can have other numbers in the place of the quantity, or their names in that of the price.
  const items = rows.filter((line) => !line.some((text) => isSumName(text) || isTaxName(text)));
  const isNumbered = hasRowNumbers(rows);
  // Sizes, years and article numbers have neither commas nor a currency.
  const isPrice = (text: string) => isNumber(text) && /\d,\d{3}|[원만₩￦]/.test(text);
  const hasPrices = items.flat().some(isPrice);
  return factors.slice(0, COLUMNS_MAX).map((factor, index) => {
    const cells = (items.length > 0 ? items : rows).flatMap((line) => line[index]?.trim() || []);
    const hasMost = (isWanted: (text: string) => boolean) =>
      cells.filter(isWanted).length >= Math.max(1, cells.length / 2);
    const isCount = (text: string) => {
      const { number = LEAST_PRICE, unit = '' } = numberWithUnit(text) ?? {};
      return number < LEAST_PRICE && (unit === '' || UNIT.test(unit));
    };
    const name = nameOf(titles, index) || `${cells.find(isNumber) ?? cells[0] ?? ''} …`;
    const kindOf = (): Column['kind'] => {
      if (isNumbered && index === 0) return 'number';
      const heading = titles.map((line) => headingOf(line[index])).findLast(Boolean);
      // "자재" can be the name of the material or its cost.
      if (heading === 'name' && hasMost(isPrice)) return 'numbers';
      // Most amounts can be texts such as "free", and prices can have a remark, for example "65,000원/㎡".
      const isEmpty = !cells.some((text) => isNumber(text) || Number(readPrice(text)));
      if (isEmpty && (heading === 'price' || heading === 'amount')) return 'text';
      if (heading && (heading !== 'price' || UNIT_PRICE.test(name))) return heading;
      const isSmall = cells.every((text) => isCount(text) || !isNumber(text));
      if (index > 0 && factor === 1 && isSmall && hasMost(isCount)) return 'count';
      // In units of 1,000 won, prices have no commas either.
      if (index > 0 && hasMost(hasPrices && factor === 1 ? isPrice : isNumber)) return 'numbers';
      return index > 0 && hasMost((text) => UNIT.test(text)) ? 'unit' : 'text';
    };
    return { index, kind: kindOf(), name, numbers: items.map((line) => numberWithUnit(line[index])?.number ?? 0) };
  });
}

/**
 * Finds out which columns without a known heading are the quantity and the price. That is only clear if exactly one order of the
 * columns explains all rows.
 */
function findProduct(columns: readonly Column[], quantities: readonly Column[]) {
  const numbers = columns.filter(({ kind }) => kind === 'numbers');
  const headed = (heading: Heading) => {
    const known = columns.filter(({ kind }) => kind === heading);
    return known.length > 0 ? known : numbers;
  };
  const found = (quantities.length > 0 ? quantities : numbers).flatMap((count) =>
    headed('price').flatMap((price) =>
      headed('amount')
        .filter((amount) => count !== price && count !== amount && price !== amount)
        .filter((amount) => isTrueForAll([count, price, amount], (q, p, a) => q <= p && isSame(q * p, a)))
        // If all quantities are 1, both columns have the same numbers.
        .filter((amount) => price.index < amount.index || !isTrueForAll([price, amount], isSame))
        .map(() => ({ quantity: count, price })),
    ),
  );
  return found.length === 1 ? found[0] : null;
}

/** Returns whether the column has the `net` amounts with VAT. A column with a margin of 10% must not be left out. */
function isWithVat(column: Column, net: Column, taxes: readonly Column[]): boolean {
  const isTaxed = (before: number, after: number, vat: number) => before < after && isSame(before + vat, after);
  if (includesVat(column.name))
    return isTrueForAll([net, column], (before, after) => isTaxed(before, after, before / 10));
  return taxes.some((tax) => isTrueForAll([net, column, tax], isTaxed));
}

function isTrueForAll(columns: readonly Column[], isTrue: (a: number, b: number, c: number) => boolean): boolean {
  const rows = (columns[0]?.numbers ?? []).map((_, row) => columns.map(({ numbers }) => numbers[row] ?? 0));
  const complete = rows.filter((row) => row.every(Boolean));
  return complete.length > 0 && complete.every(([a = 0, b = 0, c = 0]) => isTrue(a, b, c));
}

/** Amounts can be rounded. Those in millions are small numbers, of which 3 and 4 aren't the same. */
const isSame = (one: number, other: number) => Math.abs(one - other) <= Math.min(1, other / 100);

/**
 * Returns the lowest text in the column. Below the merged cells "Before" and "After", the headings are the same, so it returns
 * both.
 */
function nameOf(titles: Lines, column: number): string {
  const [group = [], line = []] = titles.length > 1 ? titles : [[], ...titles];
  const name = line[column]?.trim() || group[column]?.trim() || '';
  const isRepeated = line.filter((text) => text.trim() === name).length > 1;
  const groupName = isRepeated ? group.slice(0, column + 1).findLast((text) => text.trim()) : '';
  return `${groupName ?? ''} ${name}`.trim();
}

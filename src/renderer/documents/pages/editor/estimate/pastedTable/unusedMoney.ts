/**
 * Lists the money of a copied table that its pasted rows don't contain. The columns are facts, not warnings: the user knows which of them
 * belong to the price, and the total of the quote tells whether one is missing. Don't leave out a column because of its title alone, or
 * because its numbers fit in some rows.
 */
import { isCode } from '../../../../../../shared/office/amounts.ts';
import { canBeSumName, canBeTaxName, isDiscountName } from '../../../../../../shared/office/itemNames.ts';
import { mentionsVat, withoutVatRemarks } from '../../../../../../shared/office/vatRemarks.ts';
import { estimateLineAmount } from '../../../../../../shared/pages/estimateAmounts.ts';
import { formatEstimateWon } from '../../../../../../shared/pages/estimateTexts.ts';
import type { EstimateItem } from '../../../../../../shared/pages/pageEstimateContract.ts';
import { isForeignCurrency, readQuantityAndUnit } from '../fieldText.ts';
import { type NamedPrice, pricesInText } from './pricesInText.ts';
import {
  addUp,
  type ColumnRole,
  hasAmounts,
  isAdded,
  isPerPiece,
  isWholeAmount,
  type Lines,
  largestUnit,
  mentionsMoneyUnit,
  readWon,
  roleOfHeading,
  roundingOf,
  titlesOf,
  unitsOfColumns,
} from './tableItems.ts';
import { canBeTotalName } from './totals.ts';

/** The items that the copied lines become, or null for lines that aren't pasted. */
type Items = readonly (EstimateItem | null | undefined)[];

export interface UnusedColumn {
  column: number;
  title: string;
  /** Whether the numbers are unit prices, which count for each piece. */
  isPerPiece: boolean;
  /** The sum of the pasted rows. */
  sum: number;
  /** The percentages of the column, such as "20%, 10%", or an empty text if it contains money. */
  rates: string;
}

/**
 * Returns the columns with numbers that aren't part of the pasted amounts, except for those that these amounts contain in every row: the
 * unit price, the VAT, the total, and all parts of the amount. `unit` is the number of won that a plain number stands for.
 */
export function listUnusedColumns(
  lines: Lines,
  roles: readonly ColumnRole[],
  items: Items,
  unit: number,
): UnusedColumn[] {
  const rounding = roundingOf(largestUnit(lines, roles, unit));
  const amounts = items.flatMap((item) => (item ? (estimateLineAmount(item) ?? 0) : []));
  const columns = readColumns(lines, roles, items, unit);
  // Discounts are often copied without a minus sign.
  const isNear = (one: number, other: number) => Math.abs(Math.abs(one) - Math.abs(other)) <= rounding;
  const areIn = ({ numbers }: Column, others: readonly (number | null)[], part = 1) =>
    numbers.every((number, row) => number === null || isNear(number, (others[row] ?? 0) * part));

  const isVat = (column: Column) =>
    canBeTaxName(column.title) && (areIn(column, amounts, 0.1) || areIn(column, amounts, 1 / 11));
  const hasVat = columns.some(isVat);
  const isAmount = (column: Column) =>
    areIn(column, amounts) ||
    ((hasVat || mentionsVat(column.title)) && (areIn(column, amounts, 1.1) || areIn(column, amounts, 1 / 1.1)));
  // Only one column can be the unit price of the amount. The labor for one piece can cost the same.
  const price =
    columns.find(({ role }) => role === 'p') ?? columns.find((column) => column.isPerPiece && isAmount(column));
  /** Several columns with the same title are rather parts of the amount. */
  const isWhole = ({ title }: Column) =>
    isWholeAmount(title) && columns.filter((column) => column.title === title).length === 1;
  /** For example the unit price of the labor beside its amount. */
  const isRepeated = (column: Column) =>
    columns.some(
      (other) =>
        other.name === column.name &&
        other.title !== column.title &&
        (other.isUsed || other.column > column.column) &&
        areIn(column, other.numbers),
    );
  const unused = columns.filter(
    (column) =>
      !column.isUsed &&
      !isVat(column) &&
      !((column === price || isWhole(column)) && isAmount(column)) &&
      !isRepeated(column),
  );
  const areParts = amounts.every((amount, row) => {
    const parts = unused.flatMap(({ title, numbers }) => {
      const number = numbers[row] ?? null;
      return number === null ? [] : isDiscountName(title) ? -Math.abs(number) : number;
    });
    return parts.length === 0 || isNear(addUp(parts), amount);
  });
  // A single column can have the same numbers by chance, for example if the labor costs as much as the material.
  return [...(unused.length > 1 && areParts ? [] : unused), ...listUnusedRates(lines, roles, items, columns, isNear)];
}

/** Returns the columns with percentages, such as discounts, by which the pasted amounts weren't changed. */
function listUnusedRates(
  lines: Lines,
  roles: readonly ColumnRole[],
  items: Items,
  columns: readonly Column[],
  isNear: (one: number, other: number) => boolean,
): UnusedColumn[] {
  const titles = titlesOf(lines);
  const rows = items.flatMap((item, row) => (item ? { amount: estimateLineAmount(item) ?? 0, line: lines[row] } : []));
  const sum = addUp(rows.map(({ amount }) => amount));
  return roles.flatMap((role, column) => {
    const title = titles[column] ?? '';
    const texts = rows.map(({ line }) => /^[-−△▲]?\s*\d+(?:\.\d+)?\s*[%％]$/.exec(line?.[column] ?? '')?.[0] ?? '');
    const rates = texts.map((text) => Number(text.replace(/[^\d.]/g, '')) / 100);
    if (role !== 'none' || mentionsVat(title) || !rates.some(Boolean)) return [];
    const isIn = (calculate: (rate: number, row: number) => number) =>
      rows.every(({ amount }, row) => isNear(amount, calculate(rates[row] ?? 0, row)));
    // The amount can be the discounted price, the price with the profit, or a part of the whole sum.
    const isUsed =
      isIn((rate) => sum * rate) ||
      columns.some(({ numbers }) =>
        [-1, 1].some((sign) => isIn((rate, row) => (numbers[row] ?? 0) * (1 + sign * rate))),
      );
    return isUsed
      ? []
      : { column, title, isPerPiece: false, sum: 0, rates: [...new Set(texts.filter(Boolean))].join(', ') };
  });
}

interface Column extends UnusedColumn {
  role: ColumnRole;
  isUsed: boolean;
  /** What the money is for, for example "labor". */
  name: string;
  /** The amounts of the pasted rows. */
  numbers: (number | null)[];
}

function readColumns(lines: Lines, roles: readonly ColumnRole[], items: Items, unit: number): Column[] {
  const titles = titlesOf(lines);
  const units = unitsOfColumns(lines);
  const rows = items.flatMap((item, row) => (item ? { item, line: lines[row] ?? [] } : []));
  const quantities = rows.map(({ item, line }) => {
    const counted = readQuantityAndUnit(line[roles.indexOf('q')] ?? item.q, '');
    return Number(counted?.q || 1);
  });
  return roles.flatMap((role, column) => {
    const title = titles[column] ?? '';
    const found = rows.map(({ line }) => readNumber(line[column], title, units[column] ?? unit));
    const isUsed = isAdded(roles, role);
    // If the amounts are calculated, each number can be a factor, for example the number of days.
    const canBeFactor = role === 'none' && !roles.includes('a') && !isDescription(title, found);
    const isListed = isUsed || canBeFactor || found.some((number) => number?.isMoney);
    if (role === 'q' || role === 'u' || !isListed) return [];
    const isUnitPrice = (role === 'p' || isPerPiece(title)) && quantities.some((quantity) => quantity !== 1);
    const numbers = found.map((number, row) => number && number.won * (isUnitPrice ? (quantities[row] ?? 1) : 1));
    if (!numbers.some(Boolean)) return [];
    const name =
      title.replace(/\([^()]*\)|단\s*가|금\s*액|unit price|price|amount|\s/gi, '') || (title ? '' : String(column));
    return { column, title, isPerPiece: isUnitPrice, sum: addUp(numbers), rates: '', role, isUsed, name, numbers };
  });
}

interface CopiedNumber {
  won: number;
  /** Whether it is written like an amount, and not like a size, a quantity or the number of an article. */
  isMoney: boolean;
}

const ONLY_NUMBER = /^[^\p{L}]*(?:[원천백만억\d\s,]|won|krw)*[^\p{L}]*$/iu;

function readNumber(text = '', title: string, unit: number): CopiedNumber | null {
  if (!ONLY_NUMBER.test(text) || isCode(text) || isForeignCurrency(title)) return null;
  // In a table of prices in thousands, the size 600 is still no price.
  const ownUnit = ['d', 'q', 'none'].includes(roleOfHeading(title) ?? '') ? 1 : unit;
  const won = Number(readWon(text, ownUnit));
  const isMoney = ownUnit > 1 || /[,원₩￦천만억]|won|krw/i.test(text) || (Math.abs(won) >= 10_000 && won % 100 === 0);
  return won ? { won, isMoney } : null;
}

/** Returns whether the column only numbers or describes the rows. */
const isDescription = (title: string, numbers: readonly (CopiedNumber | null)[]): boolean =>
  title ? ['none', 'd'].includes(roleOfHeading(title) ?? '') : numbers.every((number, row) => number?.won === row + 1);

/**
 * Returns the names and prices between other words that the amounts of the items don't contain, for example "delivery 50,000 extra" in a
 * remark. `items` is undefined for lines that the user has left out.
 */
export function listPricesInTexts(lines: Lines, roles: readonly ColumnRole[], items: Items): string[] {
  return lines.flatMap((line, row) => {
    const item = items[row];
    if (item === undefined || (item === null && mentionsMoneyUnit(line))) return [];
    const found = line.flatMap((text, column) => {
      const isRead = readWon(text) !== null && (ONLY_NUMBER.test(text) || isAdded(roles, roles[column] ?? 'none'));
      return isRead ? [] : pricesInText(text).flatMap((price) => readCharge(text, price, item) ?? []);
    });
    const names = [...new Set(found.map(({ name }) => name))];
    return names.map((name) => {
      const prices = found.filter((other) => other.name === name).map(({ won }) => formatEstimateWon(won));
      return `${name || (item?.d ?? '')} ${[...new Set(prices)].join(' + ')}`.trim();
    });
  });
}

/** Old prices, payments of the same amount, and the supplier's own costs. */
const NO_COST =
  /정가|소비자가|시중가|기존|당초|할인\s*전|계약금|중도금|잔금|적립|원가|마진|(?:list|regular|original|old) price|\bwas\b|deposit|balance/i;

/** Returns null if the price is that of the item, a total below the items, or costs nothing more. */
function readCharge(
  text: string,
  { name: words, price }: NamedPrice,
  item: EstimateItem | null,
): { name: string; won: number } | null {
  // "Mirror door" is enough of "W3600 (mirror door +250,000)".
  const name = words.split(/[(,/]/).at(-1)?.trim() ?? '';
  const won = Number(readWon(price));
  const isArticle = /^\d+$/.test(price) && roleOfHeading(name) === 'd';
  const isIncluded = text.split(price)[1]?.search(/^\s*(?:포함|incl)/i) === 0;
  if (!won || isArticle || isIncluded || NO_COST.test(name)) return null;

  const lastWord = name.split(' ').at(-1) ?? '';
  const isAmount =
    canBeTotalName(words) ||
    canBeSumName(lastWord) ||
    mentionsVat(name) ||
    hasAmounts([roleOfHeading(lastWord) ?? 'none']);
  const isCharge = (/\p{L}{2}/u.test(lastWord) && !isAmount) || /별도|추가|착불|extra/i.test(withoutVatRemarks(text));
  const rates = mentionsVat(text) ? [1, 1.1, 1 / 1.1] : [1];
  const isKnown = item
    ? [estimateLineAmount(item), Number(item.p)].some(
        (amount) => amount && rates.some((rate) => Math.abs(won - amount * rate) <= 1),
      )
    : isAmount;
  return isKnown && !isCharge ? null : { name, won };
}

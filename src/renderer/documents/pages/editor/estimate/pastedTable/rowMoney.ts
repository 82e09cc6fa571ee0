/**
 * Finds the money in pasted rows that isn't part of their amounts. Suppliers write charges into any column, so the rule is the same for
 * all of them, whatever the user has chosen above them: a price is named unless the amount of the item explains it. If a warning is
 * missing, don't add a rule for that quote: check which explanation is too generous.
 */
import { isCode } from '../../../../../../shared/office/amounts.ts';
import { canBeSumName, canBeTaxName, isDiscountName, isTaxName } from '../../../../../../shared/office/itemNames.ts';
import { mentionsVat, withoutVatRemarks } from '../../../../../../shared/office/vatRemarks.ts';
import { estimateLineAmount } from '../../../../../../shared/pages/estimateAmounts.ts';
import { formatEstimateWon } from '../../../../../../shared/pages/estimateTexts.ts';
import type { EstimateItem } from '../../../../../../shared/pages/pageEstimateContract.ts';
import { isForeignCurrency, readQuantityAndUnit } from '../fieldText.ts';
import { pricesInText } from './pricesInText.ts';
import {
  addUp,
  type ColumnRole,
  hasAmounts,
  type Lines,
  namesUnitPrice,
  readWon,
  roleOfHeading,
  titlesOf,
  unitsOfColumns,
} from './tableItems.ts';

/** The items that the copied lines become, or null for lines that aren't pasted. */
type Items = readonly (EstimateItem | null | undefined)[];

interface Cell {
  column: number;
  text: string;
  title: string;
  /** What the user has chosen above the column. */
  chosen: ColumnRole;
  /** What the title of the column says, or else the user. */
  role: ColumnRole | undefined;
  /** Whether the column has no title and contains only numbers. Then, small ones are rather prices than sizes. */
  isUntitledNumber: boolean;
  /** The number of won that a plain number stands for. */
  unit: number;
}

interface Money extends Cell {
  won: number;
  /** The words before the price. */
  name: string;
  /** Whether the cell contains nothing else. */
  isAlone: boolean;
}

/** Returns the names and prices that the amounts of the items don't contain. `unit` is the number of won that a plain number stands for. */
export function listMissingMoney(lines: Lines, roles: readonly ColumnRole[], items: Items, unit: number): string[] {
  const cells = readCells(lines, roles, unit);
  const amounts = items.map((item) => estimateLineAmount(item) ?? 0);
  return items.flatMap((item, row) => {
    if (!item) return [];
    const missing = findMissing(cells[row] ?? [], item, amounts, row, unit);
    const nameOf = ({ name }: Money) => name || item.d;
    return [...new Set(missing.map(nameOf))].map((name) => {
      const prices = missing.filter((found) => nameOf(found) === name).map(({ won }) => formatEstimateWon(won));
      return `${name} ${[...new Set(prices)].join(' + ')}`.trim();
    });
  });
}

/** `amounts` are those of all rows. */
function findMissing(
  cells: readonly Cell[],
  item: EstimateItem,
  amounts: readonly number[],
  row: number,
  unit: number,
): Money[] {
  const amount = amounts[row] ?? 0;
  const money = cells.flatMap(moneyIn);
  const isNear = (one: number, other: number) => Math.abs(one - other) <= unit;
  const isAdded = ({ isAlone, chosen }: Money) => isAlone && (chosen === 'a' || chosen === 'extra');
  const pasted = [amount, ...money.filter(isAdded).map(({ won }) => won)].filter(Boolean);
  const isPasted = (won: number) => pasted.some((other) => isNear(won, other));
  const isPastedWithOtherVat = (won: number) => isPasted(won / 1.1) || isPasted(won * 1.1);
  const isUnitPriceOfItem = (won: number) => isNear(won, Number(item.p));

  const hasAmount = cells.some(({ chosen }) => chosen === 'a');
  const counted = cells.find(({ chosen }) => chosen === 'q')?.text ?? item.q;
  const quantity = Number(readQuantityAndUnit(counted, '')?.q || 1);
  const multiples = subsetsOf(cells.flatMap(factorsIn)).map((set) => set.reduce((all, factor) => all * factor, 1));
  const amountOf = (found: Money) => found.won * (isUnitPrice(found) ? quantity : 1);
  const numbers = money.filter(({ isAlone }) => isAlone);
  const hasTotalWithVat = numbers.some(({ won }) => isNear(won, amount * 1.1));
  const partsWith = (read: (found: Money) => number) =>
    findParts(
      numbers.map((found) => (isDiscountName(found.title) ? -Math.abs(found.won) : read(found))),
      (sum) => isPasted(sum) || isUnitPriceOfItem(sum),
    );
  const parts = partsWith(amountOf);
  // Some web shops show the price of one piece below this title, others the price of all.
  const amountInShop = (found: Money) =>
    /^상품\s?(?:금액|가격)/.test(found.title) ? found.won * quantity : amountOf(found);
  const partsInShop = partsWith(amountInShop);
  /** Such totals are beside the first or the last item of a section. */
  const isSectionTotal = (won: number) =>
    amounts.some((_, other) => isNear(won, addUp(amounts.slice(Math.min(row, other), Math.max(row, other) + 1))));

  /** Labor can cost as much as the material. If it is all that the item costs, a total follows. */
  const isOtherCost = ({ title, chosen, column }: Money) =>
    chosen !== 'p' &&
    COST_OF_ITS_OWN.test(title.replace(/\([^()]*\)|\s/g, '')) &&
    !numbers.some((other) => other.column > column && canBeSumName(other.title) && isPasted(other.won));

  const isExplained = (found: Money): boolean => {
    const { won, title, chosen } = found;
    if (!found.isAlone) {
      const isWithOtherVat = mentionsVat(found.text) && isPastedWithOtherVat(won);
      return !isCharge(found) && (isPasted(won) || isUnitPriceOfItem(won) || isWithOtherVat);
    }
    if (isAdded(found)) return true;
    // If an amount was chosen, too, it counts, so the unit price must lead to it.
    if (chosen === 'p' && !hasAmount) return amount !== 0;
    const isSame = [won, amountOf(found)].some((number) => isPasted(number) || isPastedWithOtherVat(number));
    if ((isSame && !isOtherCost(found)) || parts.has(Math.abs(amountOf(found)))) return true;
    if (partsInShop.has(Math.abs(amountInShop(found)))) return true;
    if (title && isUnitPrice(found))
      return multiples.some((factor) => isPasted(won * factor) || isPastedWithOtherVat(won * factor));
    // Profit and overheads are often a tenth, too.
    const isVat = isTaxName(title) || ((title ? canBeTaxName(title) : hasTotalWithVat) && isNear(won, amount / 10));
    return isVat || (canBeSumName(title) && isSectionTotal(won));
  };
  return money.filter((found) => !isExplained(found));
}

const isUnitPrice = ({ title, chosen, role }: Cell): boolean =>
  !title || chosen === 'p' || role === 'p' || namesUnitPrice(title);

/**
 * Returns the other numbers that can be quantities or small prices, with the names of their items. If neither amounts nor quantities
 * and unit prices are pasted, each of them can change the sum.
 */
export function listUnusedNumbers(lines: Lines, roles: readonly ColumnRole[], items: Items): string[] {
  if (roles.includes('a') || (roles.includes('q') && roles.includes('p'))) return [];
  return readCells(lines, roles, 1).flatMap((cells, row) => {
    const item = items[row];
    if (!item) return [];
    const known = [roles.includes('q') ? Number.NaN : Number(item.q || 1), estimateLineAmount(item), Number(item.p)];
    const unused = cells.filter((cell) => {
      const { text, chosen, title } = cell;
      const number = Number(readQuantityAndUnit(text, '')?.q ?? Number.NaN);
      const isOther = ['d', 'none'].includes(roleOfHeading(title) ?? '');
      return chosen === 'none' && !isOther && number > 0 && !known.includes(number) && moneyIn(cell).length === 0;
    });
    return unused.length > 0 ? `${item.d} ${unused.map(({ text }) => text).join(' ')}`.trim() : [];
  });
}

function readCells(lines: Lines, roles: readonly ColumnRole[], unit: number): Cell[][] {
  const units = unitsOfColumns(lines);
  const titles = titlesOf(lines);
  const columns = roles.map((chosen, column) => {
    const title = titles[column] ?? '';
    const role = chosen === 'q' || !title ? chosen : roleOfHeading(title);
    const isUntitledNumber = !title && chosen !== 'd' && lines.every((line) => ONLY_NUMBER.test(line[column] ?? ''));
    return { title, chosen, role, isUntitledNumber, unit: units[column] ?? unit };
  });
  return lines.map((line) => columns.map((column, index) => ({ ...column, column: index, text: line[index] ?? '' })));
}

function moneyIn(cell: Cell): Money[] {
  const { text, title, role, unit } = cell;
  if (NO_COST.test(title) || isForeignCurrency(title)) return [];
  // In a table of prices in thousands, the size 600 is still no price.
  const number = ONLY_NUMBER.test(text) ? readWon(text, role === 'd' ? 1 : unit) : null;
  if (number !== null) {
    const won = Number(number);
    return won && isPrice(won, cell) ? [{ ...cell, won, name: '', isAlone: true }] : [];
  }
  return pricesInText(text).flatMap(({ name: words, price }) => {
    // "Mirror door" is enough of "W3600 (mirror door +250,000)".
    const name = words.split(/[(,/]/).at(-1)?.trim() ?? '';
    const isArticle = /^\d+$/.test(price) && roleOfHeading(name) === 'd';
    const won = Number(readWon(price));
    const isIncluded = text.split(price)[1]?.search(/^\s*(?:포함|incl)/i) === 0;
    return won && !isArticle && !isIncluded && !NO_COST.test(name) ? [{ ...cell, won, name, isAlone: false }] : [];
  });
}

/** Old prices, payments of the same amount, bonus points and the supplier's own costs. */
const NO_COST =
  /정가|소비자가|시중가|기존|당초|할인\s*전|계약금|중도금|잔금|적립|원가|마진|(?:list|regular|original|old) price|\bwas\b|deposit|balance/i;
/** Material isn't one of them, because it is often what the unit price is for. */
const COST_OF_ITS_OWN = /(?:노무|인건|설치|시공|운반|배송|운송|철거|양중|출장|경)비$/;
const ONLY_NUMBER = /^[^\p{L}]*(?:[원천백만억\d\s,]|won|krw)*[^\p{L}]*$/iu;

/** Sizes, quantities, dates and article numbers are no prices. */
function isPrice(won: number, { text, title, role, isUntitledNumber }: Cell): boolean {
  if (role === 'q' || role === 'u' || isCode(text) || /^20\d{6}$/.test(text)) return false;
  if (/[원₩￦만억]|won|krw/i.test(text) || namesMoney(title)) return true;
  const hasComma = /\d,\d{3}/.test(text);
  return Math.abs(won) >= 10_000 ? hasComma || won % 100 === 0 : hasComma && isUntitledNumber;
}

const namesMoney = (title: string): boolean =>
  hasAmounts([roleOfHeading(title) ?? 'none']) ||
  /(?:[비료가액]|금|운임|price|cost|fee|charge|amount)$/i.test(title.replace(/\([^()]*\)|\s/g, ''));

/** For example "설치비 50,000" and "50,000 별도", but not "VAT 포함 50,000원" or "2개 x 50,000원". */
function isCharge({ name, text }: Money): boolean {
  const word = name.split(' ').at(-1) ?? '';
  const isAmount = canBeSumName(word) || mentionsVat(name) || hasAmounts([roleOfHeading(word) ?? 'none']);
  return (/\p{L}{2}/u.test(word) && !isAmount) || /별도|추가|착불|extra/i.test(withoutVatRemarks(text));
}

/** Returns the numbers, without their signs, that are added up to another one, such as material and labor. */
function findParts(numbers: readonly number[], isSum: (sum: number) => boolean): ReadonlySet<number> {
  const sets = subsetsOf(numbers.filter((number) => !isSum(number)));
  return new Set(sets.filter((set) => isSum(addUp(set))).flatMap((set) => set.map(Math.abs)));
}

/** Returns the numbers by which a unit price can be multiplied: 2 and 3 for "2 people, 3 days", and 0.9 for "10% discount". */
const factorsIn = ({ text, title }: Cell): number[] =>
  (text.match(/\d+(?:\.\d+)?/g) ?? [])
    .map(Number)
    .flatMap((number) => (/[%율]/.test(text + title) ? [number / 100, 1 - number / 100] : number));

/** Only the first numbers are combined, because their number doubles with each one. */
function subsetsOf(numbers: readonly number[]): number[][] {
  const sets: number[][] = [[]];
  for (const number of numbers.slice(0, 10)) sets.push(...sets.map((set) => [...set, number]));
  return sets;
}

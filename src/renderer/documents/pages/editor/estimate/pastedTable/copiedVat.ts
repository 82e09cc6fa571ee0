/** Finds out what a copied table says about the VAT of its prices. */
import { canBeTaxName, isDiscountName, isTaxName } from '../../../../../../shared/office/itemNames.ts';
import { excludesVat, includesVat, mentionsVat } from '../../../../../../shared/office/vatRemarks.ts';
import { estimateLineAmount } from '../../../../../../shared/pages/estimateAmounts.ts';
import { sumOf } from './pasteRows.ts';
import { type CopiedRow, isHeadingLine, isVatOf, type Lines, roundingOf, unitsOfColumns } from './tableItems.ts';

type TickedItem = Pick<CopiedRow, 'item'> & { isTicked: boolean };

/**
 * Returns the name of a pasted item that costs as much as the VAT of the others, or null. The estimate would add the VAT twice. A tenth of
 * the others can be VAT with any name, because suppliers write it in many ways. An eleventh is rather an item, unless its name says VAT.
 */
export function findPossibleVat(rows: readonly TickedItem[], unit: number): string | null {
  const items = rows.filter(({ isTicked }) => isTicked).map(({ item }) => item);
  const amounts = items.map(estimateLineAmount);
  const found = items.find(
    (item, index) =>
      // Overheads are often a tenth, too.
      !/이윤|관리비|profit|overhead/i.test(item.d) &&
      !isDiscountName(item.d) &&
      Number(item.q || 1) === 1 &&
      // In millions, many small items are about a tenth of the others.
      (canBeTaxName(item.d) || Number(amounts[index]) >= 20 * roundingOf(unit)) &&
      [amounts.slice(0, index), amounts.toSpliced(index, 1)].some((others) =>
        isVatOf(others, item, unit, canBeTaxName(item.d) ? undefined : [10]),
      ),
  );
  return found && readVatFromTotals(rows, unit) !== false ? found.d : null;
}

/** Returns whether the prices include VAT according to the totals below them, or null if these fit both answers or none. */
export function readVatFromTotals(rows: readonly TickedItem[], unit: number): boolean | null {
  const sum = sumOf(rows.filter(({ isTicked }) => isTicked).map(({ item }) => item));
  const below = rows.slice(rows.findLastIndex(({ isTicked }) => isTicked) + 1);
  const hasTotal = (total: number) =>
    below.some(({ item }) => Math.abs((estimateLineAmount(item) ?? 0) - total) <= roundingOf(unit));
  const [isExcluded, isIncluded] = [hasTotal(sum * 1.1), hasTotal(sum / 1.1)];
  // Without a word about VAT, the difference can be anything else that costs a tenth.
  const hasVat = below.some(({ item }) => mentionsVat(item.d) || canBeTaxName(item.d));
  return sum === 0 || !hasVat || isExcluded === isIncluded ? null : isIncluded;
}

/**
 * Returns whether the copied text says the opposite of the user's answer about VAT. The sum of the items can be the copied total then,
 * but the estimate would add the VAT twice, or not at all.
 */
export function contradictsVat(
  lines: Lines,
  rows: readonly TickedItem[],
  unit: number,
  isVatIncluded: boolean,
): boolean {
  const items = rows.filter(({ isTicked }) => isTicked).map(({ item }) => item);
  const sum = sumOf(items);
  const units = unitsOfColumns(lines);
  // An amount can be in the wrong column.
  const largest = Math.max(unit, ...units.map((own) => own ?? 1));
  const rounding = Math.max(roundingOf(largest), items.length / 2);
  const isNear = (amount: number, expected: number) => Math.abs(amount - expected) <= rounding;
  const numbers = lines.flatMap((line, row) =>
    line.flatMap((text, column) =>
      numbersIn(text, units[column] ?? largest).map((amount) => ({ amount, row, column })),
    ),
  );
  const headings = lines.filter(isHeadingLine);
  /** Returns whether this number or the text around it says that the prices include VAT. */
  const includes = ({ amount, row, column }: (typeof numbers)[number]): boolean | undefined => {
    const item = rows[row]?.isTicked ? rows[row].item : null;
    const total = item ? (estimateLineAmount(item) ?? 0) : sum;
    const line = lines[row]?.join(' ') ?? '';
    const titles = headings.map((heading) => heading[column] ?? '');
    const [vat, includedVat] = [total / 10, total / 11];
    const isVat = titles.some(isTaxName) || (!item && mentionsVat(line));
    if (isVat && (isNear(amount, vat) || isNear(amount, includedVat)))
      return Math.abs(amount - includedVat) < Math.abs(amount - vat);
    if (!isNear(amount, total)) return !item && isNear(amount, total + vat) ? false : undefined;
    return readVatRemark([line, ...titles]);
  };
  const said = (isItem: boolean) => numbers.filter(({ row }) => rows[row]?.isTicked === isItem).map(includes);
  const remarks = lines.filter((line, row) => !headings.includes(line) && !numbers.some((other) => other.row === row));
  // Some of these texts can be about a total with VAT, and others about one without it.
  const totals = [...said(false), ...remarks.map(readVatRemark)];
  const hasTotal = numbers.some(
    ({ amount, row }) => !rows[row]?.isTicked && [sum, sum * 1.1, sum / 1.1].some((total) => isNear(amount, total)),
  );
  if (!hasTotal && isVatMixed(lines, rows)) return true;
  return said(true).includes(!isVatIncluded) || (totals.includes(!isVatIncluded) && !totals.includes(isVatIncluded));
}

/** Returns whether two quotes were copied together, of which only one includes VAT. Both have a remark and items of their own. */
function isVatMixed(lines: Lines, rows: readonly TickedItem[]): boolean {
  const remarks = lines.flatMap((line, row) => {
    const isIncluded = rows[row]?.isTicked ? undefined : readVatRemark(line);
    return isIncluded === undefined ? [] : { row, isIncluded };
  });
  const hasItems = (start: number, end = rows.length) => rows.slice(start, end).some(({ isTicked }) => isTicked);
  return remarks.some((first) =>
    remarks.some(
      (second) =>
        first.isIncluded !== second.isIncluded &&
        hasItems(first.row, second.row) &&
        (hasItems(0, first.row) || hasItems(second.row)),
    ),
  );
}

/** Returns whether the texts say that prices include VAT, or undefined if they say nothing about it. */
export const readVatRemark = (texts: readonly string[]): boolean | undefined =>
  texts.some(includesVat) || (texts.some(excludesVat) ? false : undefined);

/** Numbers without a comma are amounts if they are long, or if the amounts are in thousands. Dates and phone numbers aren't. */
function numbersIn(text: string, unit: number): number[] {
  const numbers = text.match(/(?<![\d,./-])[1-9][\d,]*(?![\d,]|[./-]\d)/g) ?? [];
  const isAmount = (number: string) => unit > 1 || /,\d{3}|\d{5}/.test(number);
  return numbers.filter(isAmount).map((number) => Number(number.replaceAll(',', '')) * unit);
}

/** Reads copied columns that belong beside existing rows of an estimate, for example a column of prices. */
import { mentionsVat } from '../../../../../../shared/office/vatRemarks.ts';
import { estimateLineAmount } from '../../../../../../shared/pages/estimateAmounts.ts';
import { ESTIMATE_UNIT_MAX, type EstimateItem } from '../../../../../../shared/pages/pageEstimateContract.ts';
import type { EstimateItemField } from '../estimateFields.ts';
import { readQuantityAndUnit } from '../fieldText.ts';
import { pricesInText } from './pricesInText.ts';
import {
  type ColumnRole,
  type Lines,
  mentionsMoneyUnit,
  prefillRoles,
  readExtra,
  readWon,
  roleOfHeading,
  subtractDiscounts,
  withAmount,
  withoutDash,
} from './tableItems.ts';

/** Returns whether several columns begin with the names of the items, so that they are a table of their own. */
export function hasNames(lines: Lines, start: EstimateItemField): boolean {
  if (lines.every(({ length }) => length < 2)) return false;
  const first = lines.findIndex((line) => line.some((text) => /\d/.test(text)));
  return (
    start === 'd' ||
    lines.slice(0, Math.max(first, 0)).some((line) => line.some((text) => roleOfHeading(text) === 'd')) ||
    (start !== 'u' && /^\p{L}/u.test(lines[first]?.[0] ?? ''))
  );
}

/** Returns whether any cell of the first column can be a value of this field, or whether the user can choose another column. */
export const canPasteBeside = (lines: Lines, field: EstimateItemField): boolean =>
  lines.some(([text = '', ...others]) => others.length > 0 || (text.trim() && fits(text.trim(), field)));

export const isPriceColumn = (lines: Lines): boolean =>
  lines
    .slice(countHeadings(lines, 'p'))
    .every((line) => line.every((text, column) => !text.trim() || (column === 0 && fits(text, 'p'))));

/**
 * Returns the number of headings above the values, such as "단가" and "(단위: 천원)". Each line below them stands beside one row of the
 * estimate, also if it is empty.
 */
export function countHeadings(lines: Lines, start: EstimateItemField): number {
  const isHeading = (text: string) => {
    const role = roleOfHeading(text);
    // "경비" can be the heading of amounts, but also the name of an item.
    return start === 'd' ? role === 'd' : role !== undefined || isMoneyUnit(text) || isVatRemark(text);
  };
  return Math.max(
    0,
    lines.findIndex((line) => !line.some(isHeading)),
  );
}

/** Also "(50,000)", which is a negative amount, but not "(1,000원)". */
const BEGINS_WITH_NUMBER = /^[^\p{L}\d(]*\d|^\([\d,.]+\)$/u;
const isVatRemark = (text: string): boolean => mentionsVat(text) && !BEGINS_WITH_NUMBER.test(text);
/** Above a whole table, "₩1,000" is a unit, too, but here it is a price. */
export const isMoneyUnit = (text: string): boolean => mentionsMoneyUnit([text]) && !BEGINS_WITH_NUMBER.test(text);

/**
 * Returns what the columns are according to their headings, or else to their numbers. A column of numbers beside quantities can contain unit
 * prices or amounts, so it is `none` until the user chooses, unless both were copied.
 */
export function prefillFields(lines: Lines, start: EstimateItemField): ColumnRole[] {
  const headings = countHeadings(lines, start);
  const values = lines.slice(headings);
  // The existing items keep their names unless the user chooses other ones.
  const known = prefillRoles(lines).map((role) => (role === 'd' ? 'none' : role));
  if (known.some((role) => role !== 'none')) return known;
  const [first = start] = lines.slice(0, headings).flatMap(([text]) => roleOfHeading(text) ?? []);
  if (known.length === 1) return [first];

  const calculation = findCalculation(values);
  const isFitting = (column: number, field: ColumnRole) => {
    const texts = values.flatMap((line) => withoutDash(line[column]) || []);
    return texts.length > 0 && texts.every((text) => fits(text, field));
  };
  const roles = known.map((_, column): ColumnRole => {
    if (calculation) return calculation[column] ?? 'none';
    return column === 0 && isFitting(column, first) ? first : 'none';
  });
  const quantities = roles.indexOf('q');
  const units = [quantities + 1, quantities - 1].find((column) => roles[column] === 'none' && isFitting(column, 'u'));
  return quantities < 0 || units === undefined ? roles : roles.with(units, 'u');
}

/** Returns the columns with quantities, unit prices and amounts if exactly one column is the product of two others in all rows. */
function findCalculation(lines: Lines): Readonly<Record<number, ColumnRole>> | undefined {
  const rows = lines.map((line) =>
    line.map((text) => ({
      quantity: /\d/.test(text) ? Number(readQuantityAndUnit(text, '')?.q ?? Number.NaN) : Number.NaN,
      won: Number(readWon(text) ?? Number.NaN),
    })),
  );
  const columns = [...(lines[0] ?? []).keys()];
  const found = columns.flatMap((q) =>
    columns.flatMap((p) =>
      columns.flatMap((a) => {
        if (q === p || a <= Math.max(q, p)) return [];
        const numbers = rows
          .map((row) => [row[q]?.quantity, row[p]?.won, row[a]?.won] as const)
          .filter((row): row is readonly [number, number, number] => row.every((number) => number));
        // Prices in won are larger than quantities.
        const isProduct = numbers.every(
          ([quantity, price, amount]) => quantity <= Math.abs(price) && Math.round(quantity * price) === amount,
        );
        return numbers.length > 0 && isProduct ? [{ [q]: 'q', [p]: 'p', [a]: 'a' } as const] : [];
      }),
    ),
  );
  return found.length === 1 ? found[0] : undefined;
}

function fits(text: string, field: ColumnRole): boolean {
  if (field === 'u') return text.length <= ESTIMATE_UNIT_MAX && !/^[^\p{L}]*\d/u.test(text);
  if (field === 'q') return readQuantityAndUnit(text, '') !== null;
  return field === 'd' || (field !== 'none' && readWon(text) !== null);
}

export interface ChangedItem {
  item: EstimateItem;
  /** Whether any copied cell is part of the item. */
  isChanged: boolean;
  hasNewPrice: boolean;
  /** Whether the copied amount isn't the quantity multiplied by a price in whole won. */
  hasLostQuantity: boolean;
  /** The copied texts that can't be values of their fields, for example "########". The item keeps its own values then. */
  unread: string[];
}

/**
 * Writes a copied line into an item. Empty cells change nothing. `titles` are those of the columns, and `units` the numbers of won that a
 * plain number stands for.
 */
export function changeItem(
  existing: EstimateItem,
  line: Lines[number],
  chosen: readonly ColumnRole[],
  titles: readonly string[],
  units: readonly number[],
): ChangedItem {
  const roles = subtractDiscounts(chosen, titles);
  const unread: string[] = [];
  const item = { ...existing };
  const columnsOf = (role: ColumnRole) =>
    roles.flatMap((other, column) => (other === role && withoutDash(line[column]) ? [column] : []));
  const readAmounts = (role: ColumnRole) => {
    const columns = columnsOf(role);
    const amounts = columns.flatMap((column) => readWon(line[column] ?? '', units[column]) ?? []);
    if (amounts.length === columns.length) return amounts;
    unread.push(...columns.map((column) => line[column] ?? ''));
    return [];
  };

  const name = columnsOf('d')
    .map((column) => line[column])
    .join(' ');
  const [unit, quantity] = (['u', 'q'] as const).map((role) => line[columnsOf(role)[0] ?? -1]);
  if (name) item.d = name;
  if (unit) item.u = unit;
  const counted = quantity ? readQuantityAndUnit(quantity, item.u) : null;
  if (counted) Object.assign(item, counted);
  else if (quantity) unread.push(quantity);
  const [price = null] = readAmounts('p');
  if (price !== null) item.p = price;
  const amounts = readAmounts('a').map(Number);
  const extraColumns = columnsOf('extra');
  const extras = readAmounts('extra').flatMap((won, index) => {
    const column = extraColumns[index] ?? -1;
    const extra = readExtra(titles[column] ?? '', won, quantity && !counted ? null : item);
    if (extra === null) unread.push(line[column] ?? '');
    return extra ?? [];
  });
  if (extras.length > 0 && amounts.length === 0) amounts.push(estimateLineAmount(item) ?? 0);
  amounts.push(...extras);
  const hasNewPrice = price !== null || amounts.length > 0;
  const isChanged = hasNewPrice || counted !== null || Boolean(name || unit);
  const sum = amounts.reduce((before, amount) => before + amount, 0);
  const next = amounts.length > 0 ? withAmount(item, extras.length > 0 ? null : price, sum) : item;
  return { item: next, isChanged, hasNewPrice, hasLostQuantity: item.q !== '' && next.q === '', unread };
}

/** Returns true for lines of messages such as "블라인드 350,000원". They are pasted as names, so their prices aren't added up. */
export const hasPrice = (line: string): boolean => pricesInText(line).length > 0;

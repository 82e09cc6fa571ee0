/** Reads copied columns that belong beside existing rows of an estimate, for example a column of prices. */
import { mentionsVat } from '../../../../../../shared/office/vatRemarks.ts';
import {
  ESTIMATE_ITEM_FIELDS,
  ESTIMATE_UNIT_MAX,
  type EstimateItem,
} from '../../../../../../shared/pages/pageEstimateContract.ts';
import type { EstimateItemField } from '../estimateFields.ts';
import { readQuantityAndUnit } from '../fieldText.ts';
import { pricesInText } from './pricesInText.ts';
import {
  type ColumnRole,
  type Lines,
  mentionsMoneyUnit,
  prefillRoles,
  readWon,
  roleOfHeading,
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

export const isPriceColumn = (lines: Lines): boolean => fitsFields(lines.slice(countHeadings(lines, 'p')), 'p');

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

/** Returns what the columns are according to their headings, or else to the fields from `start` on if all cells fit there. */
export function prefillFields(lines: Lines, start: EstimateItemField): ColumnRole[] {
  const headings = countHeadings(lines, start);
  const columns = lines[0]?.length ?? 0;
  if (columns === 1) {
    const [role = start] = lines.slice(0, headings).flatMap(([text]) => roleOfHeading(text) ?? []);
    return [role];
  }
  const known = prefillRoles(lines);
  if (known.some((role) => role !== 'none')) return known;
  const fields = ESTIMATE_ITEM_FIELDS.slice(ESTIMATE_ITEM_FIELDS.indexOf(start));
  const isFitting = fitsFields(lines.slice(headings), start);
  return known.map((_, column) => (isFitting || column === 0 ? (fields[column] ?? 'none') : 'none'));
}

/** Returns whether all cells can be values of the fields from `start` on. */
function fitsFields(lines: Lines, start: EstimateItemField): boolean {
  const fields = ESTIMATE_ITEM_FIELDS.slice(ESTIMATE_ITEM_FIELDS.indexOf(start));
  return lines.every((line) => line.every((text, column) => !text.trim() || fits(text, fields[column])));
}

function fits(text: string, field: EstimateItemField | undefined): boolean {
  if (field === 'u') return text.length <= ESTIMATE_UNIT_MAX && !/^[^\p{L}]*\d/u.test(text);
  if (field === 'q') return readQuantityAndUnit(text, '') !== null;
  return field === 'd' || (field === 'p' && readWon(text) !== null);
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

/** Writes a copied line into an item. Empty cells change nothing. `units` are the numbers of won that a plain number stands for. */
export function changeItem(
  existing: EstimateItem,
  line: Lines[number],
  roles: readonly ColumnRole[],
  units: readonly number[],
): ChangedItem {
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
  const hasNewPrice = price !== null || amounts.length > 0;
  const isChanged = hasNewPrice || counted !== null || Boolean(name || unit);
  const sum = amounts.reduce((before, amount) => before + amount, 0);
  const next = amounts.length > 0 ? withAmount(item, price, sum) : item;
  return { item: next, isChanged, hasNewPrice, hasLostQuantity: item.q !== '' && next.q === '', unread };
}

/** Returns true for lines of messages such as "블라인드 350,000원". They are pasted as names, so their prices aren't added up. */
export const hasPrice = (line: string): boolean => pricesInText(line).length > 0;

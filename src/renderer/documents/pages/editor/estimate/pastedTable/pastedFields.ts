/** Reads cells that belong into the fields of an estimate as they are, for example a copied column of prices. */
import { includesVat } from '../../../../../../shared/office/vatRemarks.ts';
import { numberEstimateRows } from '../../../../../../shared/pages/estimateAmounts.ts';
import {
  createEmptyEstimateItem,
  ESTIMATE_ITEM_FIELDS,
  ESTIMATE_UNIT_MAX,
  type EstimateItem,
} from '../../../../../../shared/pages/pageEstimateContract.ts';
import type { EstimateItemField } from '../estimateFields.ts';
import { FIELD_FORMATS, readQuantityAndUnit } from '../fieldText.ts';
import { pricesInText } from './pricesInText.ts';
import {
  type ColumnRole,
  hasAmounts,
  type Lines,
  mentionsMoneyUnit,
  readWon,
  roleOfHeading,
  unitsOfColumns,
} from './tableItems.ts';

export interface PastedFields {
  /** The other fields keep their values, except for the unit if a quantity contains one, as in "5 m". */
  fields: readonly EstimateItemField[];
  items: EstimateItem[];
  /** Texts that were copied instead of a number, with the names of their rows. These keep their earlier values. */
  kept: string[];
}

/**
 * `start` is the field where the user pastes the first cell, and `earlier` are the items from there on. Returns null if a cell doesn't
 * fit into its field.
 */
export function readFields(
  copied: Lines,
  start: EstimateItemField,
  earlier: readonly EstimateItem[] = [],
): PastedFields | null {
  const isFilled = (line: Lines[number]) => line.some((text) => text.trim());
  // Empty cells keep names, quantities and prices beside each other if they are copied one after another.
  const lines = copied.slice(0, copied.findLastIndex(isFilled) + 1);
  const place = ESTIMATE_ITEM_FIELDS.indexOf(start);
  const fields = ESTIMATE_ITEM_FIELDS.slice(place, place + Math.max(...lines.map(({ length }) => length)));
  if (start === 'd')
    return fields.length > 1 ? null : { fields, items: lines.map(([d = '']) => itemWith({ d })), kept: [] };
  const first = lines.findIndex(isFilled);
  const headings = lines[first] ?? [];
  const hasHeadings = headings.every((text, column) => roleOfHeading(text) === fields[column]);
  // The user must say what a title such as "(단위: 천원)" is about. Above a whole table, "₩1,000" is a unit, too, but here it is a price.
  const isUnit = (text: string) => mentionsMoneyUnit([text]) && !/^[^\p{L}\d(]*\d/u.test(text);
  if (headings.some((text) => includesVat(text) || (isUnit(text) && !hasHeadings))) return null;
  const units = hasHeadings ? unitsOfColumns([headings]) : [];
  const items: EstimateItem[] = [];
  const kept: string[] = [];
  for (const line of skipHeadings(hasHeadings ? lines.slice(first + 1) : lines, earlier)) {
    const existing = earlier[items.length];
    const values = line.map((copiedText, column) => {
      const [text, field] = [copiedText.trim(), fields[column]];
      const isNumber = field === 'u' || !field || /^(?:-|.*\d.*)?$/s.test(text);
      // Above the first number, such a text can also be a heading or the name of an item.
      if (isNumber || !items.some((item) => item[field])) return readField(text, field, units[column]);
      // "########" or "free" must not erase a price.
      kept.push(`${existing?.d ?? ''} ${text}`.trim());
      return existing?.[field] ?? '';
    });
    if (values.includes(null)) return null;
    const item = itemWith(Object.fromEntries(fields.map((field, column) => [field, values[column] ?? ''])));
    const count = line[fields.indexOf('q')] ?? '';
    const counted = /\d/.test(count) ? readQuantityAndUnit(count, item.u) : item;
    if (!counted) return null;
    items.push({ ...item, q: counted.q, u: counted.u });
  }
  return { fields, items, kept };
}

/**
 * Adds an empty line for each heading between the items, such as "Kitchen", so that no copied number gets there. An empty cell that was
 * copied beside a heading stays there. Names without any quantity or price around them are items that wait for their numbers.
 */
export function skipHeadings(lines: Lines, items: readonly EstimateItem[]): Lines {
  const numbers = numberEstimateRows(items);
  const [first, last] = [numbers.indexOf(1), numbers.findLastIndex((number) => number !== null)];
  const result: string[][] = [];
  for (const line of lines) {
    const isHeading = () => numbers[result.length] === null && result.length > first && result.length < last;
    while (line.some((text) => text.trim()) && isHeading()) result.push(line.map(() => ''));
    result.push([...line]);
  }
  return result;
}

const itemWith = (values: Partial<EstimateItem>): EstimateItem => ({ ...createEmptyEstimateItem(), ...values });

function readField(text: string, field: EstimateItemField | undefined, moneyUnit: number | undefined): string | null {
  if (field === 'u') return text.length > ESTIMATE_UNIT_MAX || /^[^\p{L}]*\d/u.test(text) ? null : text;
  if (field !== 'q' && field !== 'p') return null;
  if (text === '-') return '';
  if (field === 'q') return FIELD_FORMATS.quantity.read(text);
  return FIELD_FORMATS.price.read(text) && readWon(text, moneyUnit);
}

/**
 * Returns the first line of copied numbers that belongs to an item of the estimate. Lines above it are headings. Returns null if
 * the names were copied, too.
 */
export function findFirstNumbers(
  lines: Lines,
  start: EstimateItemField,
  item: EstimateItem | undefined,
): number | null {
  const first = lines.findIndex((line) => line.every((text) => !text) || line.some((text) => /\d/.test(text)));
  const hasNames =
    lines.slice(0, first).some((line) => line.some((text) => roleOfHeading(text) === 'd')) ||
    (start !== 'u' && /^\p{L}/u.test(lines[first]?.[0] ?? ''));
  // Without a name, only what fits into the fields can belong there.
  const isBeside = start !== 'd' && (Boolean(item?.d.trim()) || readFields(lines, start) !== null);
  return isBeside && first >= 0 && !hasNames ? first : null;
}

/**
 * Returns the fields that the items keep if the copied columns have these roles. They are part of the calculation: an amount beside an
 * existing quantity is the total of several pieces.
 */
export function findKeptFields(
  items: readonly (EstimateItem | undefined)[],
  roles: readonly ColumnRole[],
): EstimateItemField[] {
  const isReplaced = (field: EstimateItemField) => roles.includes(field) || (field === 'p' && hasAmounts(roles));
  return ESTIMATE_ITEM_FIELDS.filter(
    (field) => field === 'd' || (!isReplaced(field) && items.some((item) => item?.[field].trim())),
  );
}

/** Returns true for lines of messages such as "블라인드 350,000원". They are pasted as names, so their prices aren't added up. */
export const hasPrice = (line: string): boolean => pricesInText(line).length > 0;

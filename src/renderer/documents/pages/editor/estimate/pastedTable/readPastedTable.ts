/**
 * Reads a table that was copied from a spreadsheet, a document or a message, so that its items can become rows of an estimate.
 *
 *     Item      | Size  | Qty | Unit price | Amount          Description     | Quantity | Unit | Unit price
 *     Wallpaper | Walls | 60  | 9,000      | 540,000   →     Wallpaper Walls | 60       |      | 9,000
 *     Delivery  |       |     |            | 80,000          Delivery        |          |      | 80,000
 *     Total     |       |     |            | 620,000
 *
 * A wrong total is worse than a question, so this follows a few strict rules. The headings decide what the columns are, and if
 * several can have the amounts, the user must choose one. Each pasted row has exactly the copied amount: if the quantity and
 * the price don't lead to it, the row becomes a lump sum. The dialog shows every difference from the copied total, and asks about
 * rows that can be items or totals. Don't guess any of this from further names, remarks or calculations.
 */
import { estimateLineAmount } from '../../../../../../shared/pages/estimateAmounts.ts';
import {
  ESTIMATE_DESCRIPTION_MAX,
  ESTIMATE_ITEM_FIELDS,
  ESTIMATE_ITEM_MAX,
  ESTIMATE_UNIT_MAX,
  type EstimateItem,
} from '../../../../../../shared/pages/pageEstimateContract.ts';
import type { EstimateItemField } from '../estimateFields.ts';
import { FIELD_FORMATS, kindOfField, losesDecimals } from '../fieldText.ts';
import { type Columns, findColumns, headingOf } from './copiedColumns.ts';
import { cellText, isNumber, isRounded, isSumOfNext, type Lines, wonFactor } from './copiedNumbers.ts';
import { type CopiedRow, markSums, readRows, readWon } from './copiedRows.ts';
import { sumOf } from './pasteRows.ts';
import { isSumName } from './sumNames.ts';
import { findVatInPrices, type VatInPrices } from './vatInPrices.ts';

/** More than an estimate can have, because totals are left out. */
const LINES_MAX = 2 * ESTIMATE_ITEM_MAX;

/** The rows with the amounts of one column. */
export interface Reading {
  rows: readonly CopiedRow[];
  vat: VatInPrices | null;
}

export interface PastedTable extends Reading {
  /** If there are several, the user must choose the column with the amounts. The table itself has the first one. */
  choices: readonly (Reading & { name: string })[];
  /** The fields that are pasted. The others keep their values. */
  fields: readonly EstimateItemField[];
  /** Whether nothing was guessed: these are the items of another estimate, or only names. */
  isCertain: boolean;
  /** The number of lines that were not read, because there are too many. */
  skippedLines: number;
}

/** `field` is the one where the user pastes, and `names` are those of the rows there. */
export function readPastedTable(pasted: Lines, field: EstimateItemField, names: readonly string[] = []): PastedTable {
  // Whole sheets are copied with hundreds of empty rows, which would fill the estimate.
  const end = pasted.findLastIndex((line) => line.some((text) => text.trim())) + 1;
  const copied = pasted.slice(0, end);
  const width = copied.reduce((most, { length }) => Math.max(most, length), 0);
  // In other columns, an empty cell keeps the prices beside their rows.
  const filled = field === 'd' ? copied.filter((line) => line.some((text) => text.trim())) : copied;
  const lines = filled
    .slice(0, LINES_MAX)
    .map((line) => Array.from({ length: width }, (_, column) => line[column] ?? ''));
  const skippedLines = filled.length - lines.length;
  if (field !== 'd' || width < 2) return { ...readFields(lines, field, names), skippedLines };
  const choices = findColumns(lines).map((columns) => ({ ...readItems(lines, columns), name: columns.name }));
  const { rows, vat } = choices[0] ?? { rows: [], vat: null };
  return { rows, vat, choices, fields: ESTIMATE_ITEM_FIELDS, isCertain: hasOnlyNames(rows), skippedLines };
}

function readItems(lines: Lines, columns: Columns): Reading {
  const copied = readRows(lines, columns);
  const [usual, titled] = [markSums(copied, false), markSums(copied, true)];
  const rows = provenTotal(titled) && !provenTotal(usual) ? titled : usual;
  // A total that is the sum of the items proves what the rows above it are.
  const total = provenTotal(rows);
  const end = total ? rows.indexOf(total) : 0;
  const proven = rows.map((row, index) => (row.isUnclear && index < end ? { ...row, isUnclear: false } : row));
  return { rows: proven, vat: findVatInPrices(proven) };
}

/** Returns the last total if it is the sum of the items, with or without VAT. */
function provenTotal(rows: readonly CopiedRow[]): CopiedRow | null {
  const total = findTotal(rows, ({ isUnclear }) => !isUnclear);
  const sum = sumOf(rows.flatMap(({ kind, item }) => (kind === 'item' ? item : [])));
  return total && sum > 0 && isRounded(estimateLineAmount(total.item) ?? 0, [sum, sum * 1.1]) ? total : null;
}

/** Returns the last copied total, of those that are left out. */
export function findTotal(rows: readonly CopiedRow[], isLeftOut: (row: CopiedRow, index: number) => boolean) {
  return rows.findLast(
    (row, index) => row.kind === 'sum' && (row.isUnclear || isSumName(row.item.d)) && isLeftOut(row, index),
  );
}

function hasOnlyNames(rows: readonly CopiedRow[]): boolean {
  return rows.every(
    ({ kind, item: { q, p }, leftOut }) => kind === 'item' && q === '' && p === '' && leftOut.length === 0,
  );
}

/** Reads the items of another estimate as they are. Each line has the cells of all fields. */
export function readPastedItems(lines: Lines): PastedTable {
  const rows = lines.map((cells): CopiedRow => {
    const [d = '', q = '', u = '', p = ''] = cells;
    const item = { d, q, u, p: FIELD_FORMATS.price.read(p) ?? '' };
    return { cells, kind: 'item', item, leftOut: [], isLumpSum: false };
  });
  return { rows, vat: null, choices: [], fields: ESTIMATE_ITEM_FIELDS, isCertain: true, skippedLines: 0 };
}

/** The heading that each field can have. */
const FIELD_HEADINGS = { d: 'name', q: 'quantity', u: 'unit', p: 'price' } as const;

/** Reads cells in the order of the estimate, beginning at one field, for example a column of prices. */
function readFields(copied: Lines, start: EstimateItemField, names: readonly string[]) {
  const lines = start === 'd' ? copied : copied.map((line) => line.map(cellText));
  const hasNumbers = (column: number, from: number) => {
    const texts = lines.slice(from).map((line) => line[column]?.trim() ?? '');
    return texts.some(isNumber) && texts.every((text) => !text || isNumber(text));
  };
  const [first = []] = lines;
  // Other texts, such as "별도", are in place of a price. As headings, they would move the prices up by one row.
  const hasHeading = start !== 'd' && lines.length > 1 && headingOf(first[0]) !== null;
  const headings = hasHeading ? first : [];
  const items = hasHeading ? lines.slice(1) : lines;
  // Prices also arrive in their column if they were copied without units or if the user pastes them into the unit.
  const place = ESTIMATE_ITEM_FIELDS.indexOf(start);
  const hasUnits = !hasNumbers(ESTIMATE_ITEM_FIELDS.indexOf('u') - place, lines.length - items.length);
  const fields = ESTIMATE_ITEM_FIELDS.slice(place)
    .filter((field) => field !== 'u' || hasUnits)
    .slice(0, first.length);
  const priceIn = (text: string, column: number) => readWon(text, wonFactor(headings[column] ?? ''));
  const unknownHeadings = headings.filter((text, column) => {
    const field = fields[column];
    return text.trim() && headingOf(text) !== (field ? FIELD_HEADINGS[field] : 'amount');
  });
  const above: number[] = [];
  const rows = items.map((cells, row): CopiedRow => {
    const item: EstimateItem = { d: '', q: '', u: '', p: '' };
    for (const [column, field] of fields.entries()) {
      const text = cells[column] ?? '';
      const { read } = FIELD_FORMATS[kindOfField(`items.0.${field}`)];
      // The dialog can remove the VAT.
      item[field] = (field === 'p' ? priceIn(text, column) : read(text)) ?? '';
    }
    const isPasted = (text: string, column: number) => {
      const field = fields[column];
      if (field === 'd') return text.length <= ESTIMATE_DESCRIPTION_MAX;
      if (field === 'u') return text.length <= ESTIMATE_UNIT_MAX && !isNumber(text);
      if (field) return item[field] !== '' && !losesDecimals(field === 'q' ? 'quantity' : 'price', text);
      return Number(priceIn(text, column)) === estimateLineAmount({ ...item, d: '-' });
    };
    const number = estimateLineAmount(item) ?? Number(item.q);
    const name = names[row]?.trim() ?? '';
    // The names of a copied table can already be in the estimate, with or without that of its total.
    const canBeTotal = isSumName(name) || (name === '' && row === items.length - 1);
    const isSum = canBeTotal && number > 0 && isSumOfNext(number, above.toReversed(), name ? 1 : 2);
    if (!isSum) above.push(number);
    const leftOut = cells.filter((text, column) => text.trim() && !isPasted(text.trim(), column));
    return {
      cells,
      kind: isSum ? 'sum' : 'item',
      item,
      leftOut: row === 0 ? [...unknownHeadings, ...leftOut] : leftOut,
      isLumpSum: false,
    };
  });
  const heading: CopiedRow = { ...EMPTY_ROW, cells: headings };
  return { rows, fields, choices: [], isCertain: hasOnlyNames(rows), vat: findVatInPrices([heading, ...rows]) };
}

const EMPTY_ROW: CopiedRow = {
  cells: [],
  kind: 'heading',
  item: { d: '', q: '', u: '', p: '' },
  leftOut: [],
  isLumpSum: false,
};

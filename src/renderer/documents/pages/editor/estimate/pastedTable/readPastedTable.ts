/**
 * Reads a table that was copied from a spreadsheet, a document or a message, so that its items can become rows of an estimate.
 *
 *     Item      | Size  | Qty | Unit price | Amount          Description     | Quantity | Unit | Unit price
 *     Wallpaper | Walls | 60  | 9,000      | 540,000   →     Wallpaper Walls | 60       |      | 9,000
 *     Delivery  |       |     |            | 80,000          Delivery        |          |      | 80,000
 *     Total     |       |     |            | 620,000
 *
 * 1. `copiedColumns.ts` and `copiedRows.ts` make a simple guess: which columns are the fields, and which rows are sums.
 * 2. `explainedRows.ts` compares the guess with the copied cells and the total.
 * 3. `PasteDialog.tsx` always shows the items before `pasteRows.ts` writes them, because a guess can be wrong. If the copied
 *    totals don't prove which column has the amounts (`amountSources.ts`), whether they include VAT (`vatInPrices.ts`), and
 *    whether a row is an item or a total (`isUnclear`), the user must answer that first. Don't guess it from names or remarks:
 *    that has led to wrong totals.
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
import { FIELD_FORMATS, kindOfField, plainAmount, readPrice } from '../fieldText.ts';
import { type AmountSource, addSumColumn } from './amountSources.ts';
import { type Columns, findColumns, type Heading, headingOf } from './copiedColumns.ts';
import { exactNumber, isNumber, isSumOfNext, type Lines } from './copiedNumbers.ts';
import { type CopiedRow, markSums, readRows } from './copiedRows.ts';
import { type Explanation, explainRows, findTotal } from './explainedRows.ts';
import { isSumName } from './sumNames.ts';
import { findVatInPrices, type VatInPrices } from './vatInPrices.ts';

/** More than an estimate can have, because totals are left out. */
const LINES_MAX = 2 * ESTIMATE_ITEM_MAX;

export interface PastedTable extends Explanation, Pick<Columns, 'sources' | 'isSourceClear'> {
  rows: readonly CopiedRow[];
  /** The fields that are pasted. The others keep their values. */
  fields: readonly EstimateItemField[];
  /** Whether nothing was guessed: these are the items of another estimate, or only names. */
  isCertain: boolean;
  vat: VatInPrices | null;
  /** Reads the table again with the amounts that the user has chosen. */
  withSource?: (source: AmountSource) => PastedTable;
  /** The number of lines that were not read, because there are too many. */
  skippedLines: number;
}

const NOTHING = {
  rows: [] as CopiedRow[],
  unexplained: [],
  sources: [],
  isSourceClear: true,
  difference: Infinity,
};

/** `field` is the one where the user pastes, and `names` are those of the rows there. */
export function readPastedTable(pasted: Lines, field: EstimateItemField, names: readonly string[] = []): PastedTable {
  // Whole sheets are copied with hundreds of empty rows, which would fill the estimate.
  const end = pasted.findLastIndex((line) => line.some((text) => text.trim())) + 1;
  const copied = pasted.slice(0, end);
  const width = copied.reduce((most, { length }) => Math.max(most, length), 0);
  const isTable = field === 'd' && width > 1;
  // In other columns, an empty cell keeps the prices beside their rows.
  const filled = field === 'd' ? copied.filter((line) => line.some((text) => text.trim())) : copied;
  const lines = filled
    .slice(0, LINES_MAX)
    .map((line) => Array.from({ length: width }, (_, column) => line[column] ?? ''));
  const skippedLines = filled.length - lines.length;
  if (!isTable) return readFields(lines, { start: field, names, skippedLines });
  const table = readItems(lines, skippedLines);
  // The copied total can prove that the prices are those of the whole quantity.
  const [usual, ...others] = table.sources;
  const whole = others.find(({ columns }) => columns[0] === usual?.columns[0]);
  const amounts = whole && table.difference === Infinity ? table.withSource?.(whole) : null;
  if (!whole || !amounts || amounts.difference === Infinity) return table;
  return { ...amounts, sources: [whole, ...table.sources.filter((source) => source !== whole)] };
}

function readItems(copied: Lines, skippedLines: number, source: AmountSource | null = null): PastedTable {
  const isSum = source !== null && source.columns.length > 1;
  const lines = isSum ? addSumColumn(copied, source.columns) : copied;
  const columns = findColumns(lines, isSum ? { ...source, columns: [copied[0]?.length ?? 0] } : source);
  const copiedRows = readRows(lines, columns);
  const tables = [false, true].map((hasTitles) => {
    const rows = markSums(copiedRows, hasTitles);
    return { rows, ...explainRows(rows, columns.sources) };
  });
  const least = Math.min(...tables.map(({ difference }) => difference));
  const best = tables.find(({ difference }) => difference === least) ?? NOTHING;
  // A total that is the sum of the items proves what the rows above it are.
  const total = best.difference < Infinity ? findTotal(best.rows, ({ isUnclear }) => !isUnclear) : undefined;
  const end = total ? best.rows.indexOf(total) : 0;
  return {
    ...best,
    rows: best.rows.map((row, index) => (row.isUnclear && index < end ? { ...row, isUnclear: false } : row)),
    isCertain: hasOnlyNames(best),
    fields: ESTIMATE_ITEM_FIELDS,
    vat: findVatInPrices(best.rows),
    skippedLines,
    sources: columns.sources,
    isSourceClear: columns.isSourceClear,
    withSource: (wanted) => readItems(copied, skippedLines, wanted),
  };
}

function hasOnlyNames({ rows, unexplained }: Pick<PastedTable, 'rows' | 'unexplained'>): boolean {
  const isName = ({ kind, item: { q, p } }: CopiedRow) => kind === 'item' && q === '' && p === '';
  return rows.every(isName) && unexplained.flat().length === 0;
}

/** Reads the items of another estimate as they are. Each line has the cells of all fields. */
export function readPastedItems(lines: Lines): PastedTable {
  const rows = lines.map((cells): CopiedRow => {
    const [d = '', q = '', u = '', p = ''] = cells;
    return { cells, kind: 'item', item: { d, q, u, p: FIELD_FORMATS.price.read(p) ?? '' }, isLumpSum: false };
  });
  const unexplained = rows.map(() => []);
  const fields = ESTIMATE_ITEM_FIELDS;
  return { ...NOTHING, rows, unexplained, isCertain: true, fields, vat: null, skippedLines: 0 };
}

interface PastedFields {
  start: EstimateItemField;
  names: readonly string[];
  skippedLines: number;
}

/** The heading that each field can have. */
const FIELD_HEADINGS: Readonly<Record<EstimateItemField, Heading>> = {
  d: 'name',
  q: 'quantity',
  u: 'unit',
  p: 'price',
};

/** Reads cells in the order of the estimate, beginning at one field, for example a column of prices. */
function readFields(lines: Lines, { start, names, skippedLines }: PastedFields): PastedTable {
  const hasNumbers = (column: number, from: number) => {
    const texts = lines.slice(from).map((line) => line[column]?.trim() ?? '');
    return texts.some(isNumber) && texts.every((text) => !text || isNumber(text));
  };
  const [first = []] = lines;
  const hasHeading = start !== 'd' && hasNumbers(0, 1) && Boolean(first[0]?.trim()) && !isNumber(first[0]);
  const items = hasHeading ? lines.slice(1) : lines;
  // Prices also arrive in their column if they were copied without units or if the user pastes them into the unit.
  const place = ESTIMATE_ITEM_FIELDS.indexOf(start);
  const hasUnits = !hasNumbers(ESTIMATE_ITEM_FIELDS.indexOf('u') - place, lines.length - items.length);
  const fields = ESTIMATE_ITEM_FIELDS.slice(place)
    .filter((field) => field !== 'u' || hasUnits)
    .slice(0, first.length);
  const above: number[] = [];
  const rows = items.map((cells, row): CopiedRow => {
    const item: EstimateItem = { d: '', q: '', u: '', p: '' };
    for (const [column, field] of fields.entries()) {
      // The dialog can remove the VAT.
      const read = field === 'p' ? readPrice : FIELD_FORMATS[kindOfField(`items.0.${field}`)].read;
      item[field] = read(cells[column] ?? '') ?? '';
    }
    const number = estimateLineAmount(item) ?? Number(item.q);
    const name = names[row]?.trim() ?? '';
    // The names of a copied table can already be in the estimate, with or without that of its total.
    const canBeTotal = isSumName(name) || (name === '' && row === items.length - 1);
    const isSum = canBeTotal && number > 0 && isSumOfNext(number, above.toReversed(), name ? 1 : 2);
    if (!isSum) above.push(number);
    return { cells, kind: isSum ? 'sum' : 'item', item, isLumpSum: false };
  });
  const isExplained = (text: string, field: EstimateItemField | undefined, item: EstimateItem) => {
    if (field === 'd') return text.trim().length <= ESTIMATE_DESCRIPTION_MAX;
    if (field === 'u') return text.trim().length <= ESTIMATE_UNIT_MAX && !isNumber(text);
    if (field === 'q' && text.replace(/[\s,]/g, '') === item.q) return true;
    return exactNumber(plainAmount(text)) === (field ? Number(item[field]) : estimateLineAmount(item));
  };
  // A heading such as "단가(만원)" changes the meaning of the numbers below it.
  const isExpected = (text: string, column: number) => {
    const field = fields[column];
    return headingOf(text) === (field ? FIELD_HEADINGS[field] : 'amount');
  };
  const unknownHeadings = hasHeading ? first.filter((text, column) => text.trim() && !isExpected(text, column)) : [];
  const unexplained = rows.map(({ cells, item }, row) => [
    ...(row === 0 ? unknownHeadings : []),
    ...cells.filter((text, column) => text.trim() && !isExplained(text, fields[column], item)),
  ]);
  const isCertain = hasOnlyNames({ rows, unexplained });
  const heading: CopiedRow = { cells: first, kind: 'heading', item: { d: '', q: '', u: '', p: '' }, isLumpSum: false };
  const vat = findVatInPrices(hasHeading ? [heading, ...rows] : rows);
  return { ...NOTHING, rows, fields, unexplained, isCertain, vat, skippedLines };
}

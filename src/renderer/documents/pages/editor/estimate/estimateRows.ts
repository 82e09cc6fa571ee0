/** Changes the rows of an estimate. */
import {
  estimateLineAmount,
  isEstimateEmptyRow,
  isEstimateTitleRow,
} from '../../../../../shared/pages/estimateAmounts.ts';
import { cleanEstimatePriceText } from '../../../../../shared/pages/estimateFields.ts';
import {
  createEmptyEstimateItem,
  ESTIMATE_ITEM_FIELDS,
  ESTIMATE_ITEM_MAX,
  type EstimateDocument,
  type EstimateItem,
} from '../../../../../shared/pages/pageEstimateContract.ts';
import {
  arrangeEstimateColumns,
  canBeTotal,
  type EstimateCells,
  isGrandTotal,
  isPlainNumber,
  withoutLetterGaps,
  withPricesInWon,
} from './estimateColumns.ts';
import { type EstimateItemField, writeEstimateField } from './estimateFields.ts';
import { FIELD_FORMATS, kindOfField, losesDecimals } from './fieldText.ts';
import { isMarkedSum, isSumOfRows, itemTakenForSum, withLumpSumsAsPrices } from './lumpSums.ts';
import { type ItemTakenForSum, type PasteReport, reportPaste } from './pasteReport.ts';

export function insertEstimateRow(data: EstimateDocument, row: number): EstimateDocument {
  return { ...data, items: data.items.toSpliced(row, 0, createEmptyEstimateItem()) };
}

export function moveEstimateRow(data: EstimateDocument, row: number, step: -1 | 1): EstimateDocument {
  const moved = data.items.slice(row, row + 1);
  return { ...data, items: data.items.toSpliced(row, 1).toSpliced(row + step, 0, ...moved) };
}

/** More than an estimate can have, because totals are left out. */
const PASTED_MAX = 2 * ESTIMATE_ITEM_MAX;
/** Recognizing the columns of a whole database would take too long. */
const LINES_MAX = 10 * ESTIMATE_ITEM_MAX;

export interface PasteResult {
  data: EstimateDocument;
  /** The number of texts that can't be read as a quantity or price. */
  skippedCells: number;
  /** The number of quantities and prices that lost decimals. */
  shortenedNumbers: number;
  /** The number of rows whose calculated amount differs from the copied one. */
  changedAmounts: number;
  /** The number of rows that didn't fit into the estimate. */
  skippedRows: number;
  /** Set if the sum differs from the copied total, for example because the table contains a summary and its details. */
  differentTotal: { sum: number; total: number } | null;
  /** The names of the earlier rows that were overwritten. */
  replaced: string[];
  report: PasteReport;
}

/**
 * Writes cells from a spreadsheet into the rows, beginning at one field, and adds rows if necessary. If the user pastes into
 * an empty row, for example to add a section, the filled rows below it are kept. Correct totals are left out, because the
 * estimate calculates them.
 */
export function pasteEstimateCells(
  data: EstimateDocument,
  start: { row: number; field: EstimateItemField },
  allLines: readonly (readonly string[])[],
): PasteResult {
  const copiedLines = allLines.slice(0, LINES_MAX);
  const width = Math.max(...copiedLines.map(({ length }) => length));
  // A title can have a single cell. The price of the row that it overwrites must not remain.
  const wholeLines = copiedLines.map((line) => Array.from({ length: width }, (_, column) => line[column] ?? ''));
  const lines = withPricesInWon(wholeLines.map((line) => line.map(withoutLetterGaps)));
  const firstCells = lines.map(([text = '']) => text.trim()).filter(Boolean);
  // Prices without a unit also arrive in their column if the user pastes them into the unit.
  const isPrice = start.field === 'u' && firstCells.length > 0 && firstCells.every(isPlainNumber);
  const startField = isPrice ? 'p' : start.field;
  const arranged = arrangeEstimateColumns(lines, startField);
  const fields = ESTIMATE_ITEM_FIELDS.slice(arranged ? 0 : ESTIMATE_ITEM_FIELDS.indexOf(startField));
  const copiedRows = arranged?.rows ?? lines;
  const rowsWithSummary = withLumpSumsAsPrices(copiedRows.slice(0, PASTED_MAX), fields);
  const rows = rowsWithSummary.filter((line) => line !== null);
  const keepsRows = start.field === 'd' && isEstimateEmptyRow(data.items[start.row]);
  let next = data;
  let skippedCells = 0;
  let shortenedNumbers = 0;
  const overwritten: EstimateItem[] = [];
  const replaced: { name: string; index: number }[] = [];
  for (const [index, copied] of rows.entries()) {
    const [quantityPlace, pricePlace] = [fields.indexOf('q'), fields.indexOf('p')];
    const line = moveSignToPrice(copied, quantityPlace, pricePlace);
    const row = start.row + index;
    const earlierRow = next.items[row];
    if (!earlierRow || (keepsRows && !isEstimateEmptyRow(earlierRow))) next = insertEstimateRow(next, row);
    else overwritten.push(earlierRow);
    const earlier = next.items[row];
    const hasName = line[fields.indexOf('d')] !== undefined;
    for (const [place, field] of fields.entries()) {
      const text = line[place];
      if (text === undefined) continue;
      const key = `items.${row}.${field}`;
      const value = FIELD_FORMATS[kindOfField(key)].read(text);
      // A price such as "to be agreed" can't be read, and the one that was there belongs to the earlier item.
      if (value !== null || hasName) next = writeEstimateField(next, key, value ?? '');
      if (value === null && text.trim()) skippedCells += 1;
      if (value && losesDecimals(kindOfField(key), copied[place] ?? '')) shortenedNumbers += 1;
    }
    const quantity = line[fields.indexOf('q')] ?? '';
    const { q: keptQuantity, p: price } = next.items[row] ?? {};
    // Without a quantity, the new price would be a lump sum, and a quantity that was there belongs to the previous price.
    // With 0, the row has no amount.
    const isNewPrice = Boolean(line[fields.indexOf('p')]?.trim());
    if (FIELD_FORMATS.quantity.read(quantity) === null && price && (isNewPrice || !keptQuantity))
      next = writeEstimateField(next, `items.${row}.q`, '0');
    const filled = ESTIMATE_ITEM_FIELDS.filter((field) => earlier?.[field].trim());
    const [first] = filled;
    if (first && filled.some((field) => earlier?.[field] !== next.items[row]?.[field]))
      replaced.push({ name: earlier?.[first] ?? '', index });
  }
  const amounts = next.items.slice(start.row, start.row + rows.length).map(estimateLineAmount);
  const copiedTotals = new Set<number>();
  let changedAmounts = 0;
  for (const [index, line] of rows.entries()) {
    const [row, copied] = [start.row + index, line[fields.length]];
    const [text, amount, sum] = [
      next.items[row]?.d ?? '',
      amounts[index] ?? null,
      Number(cleanEstimatePriceText(copied)),
    ];
    // Copied amounts can have decimals, which are cut off here.
    if (!isPlainNumber(copied) || Math.abs(sum - (amount ?? 0)) <= 1) continue;
    if (amount !== null) changedAmounts += 1;
    else if (isMarkedSum(text) || (canBeTotal(text) && isSumOfRows(amounts, index, text, sum, true)))
      copiedTotals.add(row);
  }
  const sum = amounts.reduce<number>((before, amount) => before + (amount ?? 0), 0);
  const totals = rows.flatMap(
    (line) => (isGrandTotal(line[0]) && Number(cleanEstimatePriceText(line[fields.length]))) || [],
  );
  const total = Math.max(0, ...totals);
  // Several rooms can have totals of their own, and a total can be there twice.
  const sumsOfTotals = [totals, [...new Set(totals)]].map((each) => each.reduce((before, next) => before + next, 0));
  const isCorrect = [...totals, ...sumsOfTotals].some((each) =>
    [1, 1.1].some((factor) => Math.abs(sum * factor - each) <= rows.length),
  );
  // The estimate has its own total, and the client would see the copied ones without an amount.
  const count = rows.length - copiedTotals.size;
  // The totals need no rows, so the last overwritten rows remain, for example those of the next section.
  const lastItem = rows.findLastIndex((_, index) => !copiedTotals.has(start.row + index));
  const firstKept = start.field === 'd' ? count : lastItem + 1;
  const kept = overwritten.slice(firstKept).filter((item) => !isEstimateEmptyRow(item));
  const items = next.items.filter((_, row) => !copiedTotals.has(row)).toSpliced(start.row + count, 0, ...kept);
  const pasted = rowsWithSummary.map((cells) => {
    if (!cells) return null;
    const row = start.row + rows.indexOf(cells);
    const item = fields.length === ESTIMATE_ITEM_FIELDS.length ? itemTakenForSum(cells) : null;
    const removedAbove = [...copiedTotals].filter((total) => total < row).length;
    return { cells, item: next.items[row] ?? null, takenForSum: item && { item, row: row - removedAbove } };
  });
  // The last pasted rows are left out if they don't fit, not the rows below them.
  const excess = Math.max(0, items.length - ESTIMATE_ITEM_MAX);
  const firstExcess = start.row + count - excess;
  const end = excess > 0 ? pasted.findIndex((row) => row?.item === items[firstExcess]) : -1;
  return {
    data: { ...next, items: items.toSpliced(firstExcess, excess) },
    skippedCells,
    shortenedNumbers,
    changedAmounts,
    replaced: replaced.filter(({ index }) => index < firstKept).map(({ name }) => name),
    skippedRows: allLines.length - copiedLines.length + Math.max(0, copiedRows.length - PASTED_MAX) + excess,
    differentTotal: total && changedAmounts === 0 && !isCorrect ? { sum, total } : null,
    report: reportPaste(
      end < 0 ? pasted : pasted.slice(0, end),
      arranged ?? {
        lines,
        header: [],
        above: [],
        knownColumns: new Set([fields.indexOf('q'), fields.indexOf('p'), fields.length]),
      },
    ),
  };
}

/** Adds rows that were taken for sums by mistake. The estimate can have changed since they were pasted. */
export function addItemsTakenForSums(
  data: EstimateDocument,
  rows: readonly ItemTakenForSum[],
): { data: EstimateDocument; skippedRows: number } {
  let items = data.items;
  let skippedRows = 0;
  let inserted = 0;
  for (const { item, row } of rows) {
    const place = row + inserted;
    const title = items[place];
    if (title?.d === item.d && isEstimateTitleRow(title)) items = items.with(place, { ...title, p: item.p });
    else if (items.length < ESTIMATE_ITEM_MAX) {
      items = items.toSpliced(place, 0, item);
      inserted += 1;
    } else skippedRows += 1;
  }
  return { data: { ...data, items }, skippedRows };
}

/**
 * Spreadsheets can contain discounts as -1 × 50,000, but the quantities of an estimate are never negative. Without its
 * quantity, the discount would be added to the total.
 */
function moveSignToPrice(line: EstimateCells, quantityPlace: number, pricePlace: number): EstimateCells {
  const quantity = line[quantityPlace] ?? '';
  const price = Number(FIELD_FORMATS.price.read(line[pricePlace] ?? ''));
  const isNegative = /^-\d/.test(cleanEstimatePriceText(quantity));
  if (!isNegative || !price) return line;
  const positive = quantity.replace(/^[^\d.]+|\)$/g, '');
  return line.with(quantityPlace, positive).with(pricePlace, String(-price));
}

/** Writes a copied table into the rows of an estimate. */
import { estimateLineAmount, isEstimateEmptyRow } from '../../../../../../shared/pages/estimateAmounts.ts';
import { cleanEstimatePriceText } from '../../../../../../shared/pages/estimateFields.ts';
import {
  ESTIMATE_ITEM_FIELDS,
  ESTIMATE_ITEM_MAX,
  type EstimateDocument,
  type EstimateItem,
} from '../../../../../../shared/pages/pageEstimateContract.ts';
import { type EstimateItemField, writeEstimateField } from '../estimateFields.ts';
import { insertEstimateRow } from '../estimateRows.ts';
import { FIELD_FORMATS, kindOfField, losesDecimals } from '../fieldText.ts';
import { findDifferentSum } from './amountColumn.ts';
import {
  findDifferentTotal,
  findDiscountInTotal,
  findVatInPrices,
  isRoundedSum,
  type VatInPrices,
} from './copiedTotals.ts';
import { isMarkedSum, isSumOfRows, itemTakenForSum } from './lumpSums.ts';
import { type PasteReport, reportPaste } from './pasteReport.ts';
import { NO_TITLES, type PastedTable, readPastedTable } from './readPastedTable.ts';
import { canBeTotal, isDiscountName, isGrandTotal, isTaxName } from './rowNames.ts';
import { type EstimateCells, isPlainNumber, type Lines } from './tableCells.ts';
import { WITH_VAT } from './unnamedSums.ts';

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
  /** Set if copied prices include VAT. Those of an estimate don't: it adds the VAT, or says that the total is without it. */
  vatInPrices: VatInPrices | null;
  /** The names of the earlier rows that were overwritten. */
  replaced: string[];
  report: PasteReport;
}

type Fields = readonly EstimateItemField[];

/**
 * Writes cells from a spreadsheet into the rows, beginning at one field, and adds rows if necessary. If the user pastes into
 * an empty row, for example to add a section, the filled rows below it are kept. Correct totals are left out, because the
 * estimate calculates them.
 */
export function pasteEstimateCells(
  data: EstimateDocument,
  start: { row: number; field: EstimateItemField },
  lines: Lines,
): PasteResult {
  const pasteWith = (isDiscount: (name?: string) => boolean) =>
    pasteTable(data, start, readPastedTable(lines, start.field, isDiscount));
  const result = pasteWith(isDiscountName);
  const { differentTotal, report } = result;
  if (report.isConfirmed) return result;
  // The copied total shows if something with a name like a discount is an item, and the other way around.
  const withoutDiscounts = report.subtracted.length > 0 ? pasteWith(() => false) : result;
  if (withoutDiscounts.report.isConfirmed) return withoutDiscounts;
  const discount = differentTotal ? findDiscountInTotal(report.possibleDiscounts, differentTotal) : undefined;
  return discount ? pasteWith((name) => isDiscountName(name) || name === discount.d) : result;
}

/** Writes the items of another estimate as they are. Each line has the cells of all fields. */
export function pasteEstimateItems(data: EstimateDocument, row: number, lines: Lines): PasteResult {
  const table = { rows: lines, lines, fields: ESTIMATE_ITEM_FIELDS, ...NO_TITLES, skippedLines: 0 };
  const knownColumns = new Set(ESTIMATE_ITEM_FIELDS.keys());
  const result = pasteTable(data, { row, field: 'd' }, { ...table, knownColumns });
  const nothing = { leftOut: [], possibleSums: [], subtracted: [], possibleDiscounts: [] };
  return { ...result, differentTotal: null, vatInPrices: null, report: { ...result.report, ...nothing } };
}

function pasteTable(
  data: EstimateDocument,
  start: { row: number; field: EstimateItemField },
  table: PastedTable,
): PasteResult {
  const { fields } = table;
  const rows = table.rows.filter((line) => line !== null);
  const { next, overwritten, replaced } = writeRows(data, start, rows, fields);
  const written = next.items.slice(start.row, start.row + rows.length);
  const { totals, changedAmounts } = compareAmounts(written, rows, fields);
  // The estimate has its own total, and the client would see the copied ones without an amount.
  const count = rows.length - totals.size;
  // The totals need no rows, so the last overwritten rows remain, for example those of the next section.
  const firstKept = start.field === 'd' ? count : rows.findLastIndex((_, index) => !totals.has(index)) + 1;
  const kept = overwritten.slice(firstKept).filter((item) => !isEstimateEmptyRow(item));
  const items = next.items.toSpliced(
    start.row,
    rows.length,
    ...written.filter((_, index) => !totals.has(index)),
    ...kept,
  );
  const pasted = table.rows.map((cells) => {
    if (!cells) return null;
    const index = rows.indexOf(cells);
    const item = fields.length === ESTIMATE_ITEM_FIELDS.length ? itemTakenForSum(cells) : null;
    const row = start.row + index - [...totals].filter((total) => total < index).length;
    const isCorrectTotal = totals.has(index);
    const title = isCorrectTotal ? null : (written[index] ?? null);
    return { cells, item: written[index] ?? null, takenForSum: item && { item, row, title }, isCorrectTotal };
  });
  const sum = written.reduce((before, item) => before + (estimateLineAmount(item) ?? 0), 0);
  const priced = table.lines.flatMap((line, index) => {
    const item = pasted[index]?.item;
    return item && estimateLineAmount(item) ? { item, line } : [];
  });
  const leftOut = table.lines.filter((_, index) => !estimateLineAmount(pasted[index]?.item));
  // The last pasted rows are left out if they don't fit, not the rows below them.
  const lost = countLostTexts(rows, fields);
  const excess = Math.max(0, items.length - ESTIMATE_ITEM_MAX);
  const firstExcess = start.row + count - excess;
  const end = excess > 0 ? pasted.findIndex((row) => row?.item === items[firstExcess]) : -1;
  const report = reportPaste(end < 0 ? pasted : pasted.slice(0, end), table);
  const differentTotal =
    findDifferentTotal(written.map(estimateLineAmount), rows, fields.length, totals) ??
    (fields.includes('d') && lost.skippedCells === 0 ? findDifferentSum(table.lines, table.header, sum) : null);
  return {
    data: { ...next, items: items.toSpliced(firstExcess, excess) },
    ...lost,
    changedAmounts,
    replaced: replaced.filter(({ index }) => index < firstKept).map(({ name }) => name),
    skippedRows: table.skippedLines + excess,
    differentTotal,
    vatInPrices: findVatInPrices(priced, [...table.titles, ...leftOut], sum),
    report,
  };
}

function writeRows(
  data: EstimateDocument,
  start: { row: number; field: EstimateItemField },
  rows: readonly EstimateCells[],
  fields: Fields,
) {
  const keepsRows = start.field === 'd' && isEstimateEmptyRow(data.items[start.row]);
  let next = data;
  const overwritten: EstimateItem[] = [];
  const replaced: { name: string; index: number }[] = [];
  for (const [index, cells] of rows.entries()) {
    const row = start.row + index;
    const earlier = next.items[row];
    if (!earlier || (keepsRows && !isEstimateEmptyRow(earlier))) {
      next = writeRow(insertEstimateRow(next, row), row, cells, fields);
      continue;
    }
    overwritten.push(earlier);
    next = writeRow(next, row, cells, fields);
    const filled = ESTIMATE_ITEM_FIELDS.filter((field) => earlier[field].trim());
    const [first] = filled;
    if (first && filled.some((field) => earlier[field] !== next.items[row]?.[field]))
      replaced.push({ name: earlier[first], index });
  }
  return { next, overwritten, replaced };
}

function writeRow(data: EstimateDocument, row: number, copied: EstimateCells, fields: Fields): EstimateDocument {
  const cells = moveSignToPrice(copied, fields);
  const hasName = cells[fields.indexOf('d')] !== undefined;
  let next = data;
  for (const [place, field] of fields.entries()) {
    const text = cells[place];
    if (text === undefined) continue;
    const key = `items.${row}.${field}`;
    const value = FIELD_FORMATS[kindOfField(key)].read(text);
    // A price such as "to be agreed" can't be read, and the one that was there belongs to the earlier item.
    if (value !== null || hasName) next = writeEstimateField(next, key, value ?? '');
  }
  const quantity = cells[fields.indexOf('q')] ?? '';
  const { q: keptQuantity, p: price } = next.items[row] ?? {};
  // Without a quantity, the new price would be a lump sum, and a quantity that was there belongs to the previous price.
  // With 0, the row has no amount.
  const isNewPrice = Boolean(cells[fields.indexOf('p')]?.trim());
  const isUnclear = FIELD_FORMATS.quantity.read(quantity) === null && price && (isNewPrice || !keptQuantity);
  return isUnclear ? writeEstimateField(next, `items.${row}.q`, '0') : next;
}

/** Counts the quantities and prices that can't be read, and those that lose decimals. */
function countLostTexts(rows: readonly EstimateCells[], fields: Fields) {
  let [skippedCells, shortenedNumbers] = [0, 0];
  for (const copied of rows) {
    const cells = moveSignToPrice(copied, fields);
    for (const [place, field] of fields.entries()) {
      const kind = kindOfField(`items.0.${field}`);
      const value = FIELD_FORMATS[kind].read(cells[place] ?? '');
      if (value === null) skippedCells += 1;
      if (value && losesDecimals(kind, copied[place] ?? '')) shortenedNumbers += 1;
    }
  }
  return { skippedCells, shortenedNumbers };
}

/** Compares the calculated amounts with the copied ones. Returns the rows that are correct totals. */
function compareAmounts(written: readonly EstimateItem[], rows: readonly EstimateCells[], fields: Fields) {
  const amounts = written.map(estimateLineAmount);
  const totals = new Set<number>();
  const all = amounts.reduce<number>((before, amount) => before + (amount ?? 0), 0);
  // Below prices with VAT, there can be the sum without it and the tax.
  const isTax = (amount: number) => Math.abs(amount - all / 11) <= 1;
  const hasTax = rows.some(
    (cells) => isTaxName(cells[0] ?? '') && isTax(Number(cleanEstimatePriceText(cells[fields.length]))),
  );
  const isPart = (amount: number) => hasTax && (isTax(amount) || Math.abs(amount - all / WITH_VAT) <= 1);
  let changedAmounts = 0;
  for (const [index, cells] of rows.entries()) {
    const copied = cells[fields.length];
    const [text, amount] = [written[index]?.d ?? '', amounts[index] ?? null];
    const sum = Number(cleanEstimatePriceText(copied));
    // Copied amounts can have decimals, which are cut off here.
    if (!isPlainNumber(copied) || Math.abs(sum - (amount ?? 0)) <= 1) continue;
    if (amount !== null) changedAmounts += 1;
    else if (isMarkedSum(text)) totals.add(index);
    else if (canBeTotal(text) && (isPart(sum) || isSumOfRows(amounts, index, text, sum, true))) totals.add(index);
    else if (isGrandTotal(text) && (isRoundedSum(sum, all) || isRoundedSum(sum, all * WITH_VAT))) totals.add(index);
  }
  return { totals, changedAmounts };
}

/**
 * Spreadsheets can contain discounts as -1 × 50,000, but the quantities of an estimate are never negative. Without its
 * quantity, the discount would be added to the total.
 */
function moveSignToPrice(line: EstimateCells, fields: Fields): EstimateCells {
  const [quantityPlace, pricePlace] = [fields.indexOf('q'), fields.indexOf('p')];
  const quantity = line[quantityPlace] ?? '';
  const price = Number(FIELD_FORMATS.price.read(line[pricePlace] ?? ''));
  const isNegative = /^-\d/.test(cleanEstimatePriceText(quantity));
  if (!isNegative || !price) return line;
  const positive = quantity.replace(/^[^\d.]+|\)$/g, '');
  return line.with(quantityPlace, positive).with(pricePlace, String(-price));
}

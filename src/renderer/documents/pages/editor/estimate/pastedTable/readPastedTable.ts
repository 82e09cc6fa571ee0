/**
 * Reads a table that was copied from a spreadsheet, a document or a message, so that its items can become rows of an estimate.
 *
 *     Item      | Size  | Qty | Unit price | Amount          Description     | Quantity | Unit | Unit price
 *     Wallpaper | Walls | 60  | 9,000      | 540,000   →     Wallpaper Walls | 60       |      | 9,000
 *     Delivery  |       |     |            | 80,000          Delivery        |          |      | 80,000
 *     Total     |       |     |            | 620,000
 *
 * 1. `pricesInWon.ts` converts prices such as "54만원", and tables in units of 1,000 won.
 * 2. `tableColumns.ts` finds the columns, by their names (`tableHeader.ts`) or by their numbers (`columnsOfNumbers.ts`).
 *    `countedTexts.ts` finds quantities with any unit, such as "3개월".
 * 3. `arrangedTable.ts` removes the header and puts the cells of each line into the order of the estimate (`arrangedRow.ts`).
 * 4. `lumpSums.ts` tells lump sums, which need a price, from totals and taxes, which the estimate calculates. Most have a
 *    common name (`rowNames.ts`), and the others are the sum of other rows (`unnamedSums.ts`).
 *    Payments can follow the last total (`paymentRows.ts`).
 *
 * Then `pasteEstimateCells.ts` writes the rows. `pasteReport.ts`, `copiedTotals.ts` and `amountColumn.ts` compare them with the
 * copied numbers. If anything is unclear, `PasteDialog.tsx` asks the user before the estimate changes, with the remarks of
 * `pasteRemarks.ts` and the choices of `pasteChoices.ts`.
 */
import { ESTIMATE_ITEM_FIELDS, ESTIMATE_ITEM_MAX } from '../../../../../../shared/pages/pageEstimateContract.ts';
import type { EstimateItemField } from '../estimateFields.ts';
import { type ArrangedTable, arrangeTable } from './arrangedTable.ts';
import { withLumpSumsAsPrices } from './lumpSums.ts';
import { withPricesInWon } from './pricesInWon.ts';
import { withoutLetterGaps } from './rowNames.ts';
import { type EstimateCells, isPlainNumber, type Lines } from './tableCells.ts';

/** More than an estimate can have, because totals are left out. */
const PASTED_MAX = 2 * ESTIMATE_ITEM_MAX;
/** Recognizing the columns of a whole database would take too long. */
const LINES_MAX = 10 * ESTIMATE_ITEM_MAX;

export interface PastedTable extends Omit<ArrangedTable, 'rows'> {
  /** The fields of the first cells in each row. The copied amount follows them. */
  fields: readonly EstimateItemField[];
  /** Null stands for a line that is left out, because it belongs to a summary. */
  rows: readonly (EstimateCells | null)[];
  /** The number of lines that were not read, because there are too many. */
  skippedLines: number;
}

/** The titles of a table whose columns can't be recognized. */
export const NO_TITLES = { header: [], above: [], titles: [] };

/** `field` is the one where the user pastes. `isDiscount` recognizes discounts without a sign by their name. */
export function readPastedTable(
  pasted: Lines,
  field: EstimateItemField,
  isDiscount: (name?: string) => boolean,
): PastedTable {
  const copied = withoutEmptyEnd(pasted);
  const copiedLines = copied.slice(0, LINES_MAX);
  const width = Math.max(...copiedLines.map(({ length }) => length));
  // A title can have a single cell. The price of the row that it overwrites must not remain.
  const wholeLines = copiedLines.map((line) => Array.from({ length: width }, (_, column) => line[column] ?? ''));
  const lines = withPricesInWon(wholeLines.map((line) => line.map(withoutLetterGaps)));
  const firstCells = lines.map(([text = '']) => text.trim()).filter(Boolean);
  // Prices without a unit also arrive in their column if the user pastes them into the unit.
  const isPrice = field === 'u' && firstCells.length > 0 && firstCells.every(isPlainNumber);
  const start = isPrice ? 'p' : field;
  const arranged = arrangeTable(lines, start, isDiscount);
  const fields = ESTIMATE_ITEM_FIELDS.slice(arranged ? 0 : ESTIMATE_ITEM_FIELDS.indexOf(start));
  const plainColumns = new Set([fields.indexOf('q'), fields.indexOf('p'), fields.length]);
  const { rows, ...table } = arranged ?? { rows: lines, lines, ...NO_TITLES, knownColumns: plainColumns };
  return {
    ...table,
    fields,
    rows: withLumpSumsAsPrices(rows.slice(0, PASTED_MAX), fields),
    skippedLines: copied.length - copiedLines.length + Math.max(0, rows.length - PASTED_MAX),
  };
}

/** Whole sheets are copied with hundreds of empty rows, which would fill the estimate. Empty cells alone clear others. */
function withoutEmptyEnd(lines: Lines): Lines {
  const last = lines.findLastIndex((line) => line.some((cell) => cell.trim()));
  return last < 0 ? lines : lines.slice(0, last + 1);
}

/** Extracts the first cells of a sheet for its card on a board. */
import { isRecord, recordOf } from '../records/looseValues.ts';
import { memberOf } from '../records/memberOf.ts';
import { cellText } from './cellText.ts';
import { argbFromCss } from './cssColors.ts';
import {
  type CellRange,
  type CellSnapshot,
  type CellStyle,
  isRowOrColumnHidden,
  type WorkbookSnapshot,
} from './workbookSnapshot.ts';

export interface ExcerptCell {
  text: string;
  isNumber: boolean;
  isBold: boolean;
  background: string | undefined;
  /** The size of merged cells. The excerpt contains only the first of them. */
  columnSpan?: number;
  rowSpan?: number;
  /** True if the cell shows the old result of a formula. */
  isOutdated?: boolean;
}

const ROWS = 12;
const COLUMNS = 6;
const BOOLEAN = 3;
const WHITE = 'FFFFFFFF';

/**
 * Leaves out empty rows at the end and empty columns on the right. Hidden rows and columns are left out, too: they often
 * contain costs, and clients see the card.
 */
export function excerptOf({ sheetOrder, sheets, styles = {}, hasOldResults }: WorkbookSnapshot): ExcerptCell[][] {
  const sheet = sheetOrder.map((id) => memberOf(sheets, id)).find((one) => one && one.hidden !== 1);
  const columns = firstVisible(sheet?.columnData, COLUMNS);
  const rows = firstVisible(sheet?.rowData, ROWS);
  const cells = rows.map((row) =>
    columns.map((column) => {
      const cell = sheet?.cellData?.[row]?.[column];
      const isOutdated = hasOldResults && Boolean(cell?.f || cell?.si);
      return { ...readCell(cell, styles), ...(isOutdated && { isOutdated }) };
    }),
  );
  const lastRow = cells.findLastIndex((row) => row.some(({ text }) => text));
  const last = Math.max(...cells.map((row) => row.findLastIndex(({ text }) => text)));
  const shownRows = rows.slice(0, lastRow + 1);
  const shownColumns = columns.slice(0, last + 1);
  return shownRows.map((row, y) =>
    shownColumns.flatMap((column) => {
      const cell = cells[y]?.[columns.indexOf(column)] as ExcerptCell;
      const merged = sheet?.mergeData?.find((range) => isInside(range, row, column));
      if (!merged) return cell;
      const mergedRows = shownRows.filter((other) => isInside(merged, other, column));
      const mergedColumns = shownColumns.filter((other) => isInside(merged, row, other));
      if (mergedRows[0] !== row || mergedColumns[0] !== column) return [];
      return { ...cell, columnSpan: mergedColumns.length, rowSpan: mergedRows.length };
    }),
  );
}

const isInside = ({ startRow, endRow, startColumn, endColumn }: CellRange, row: number, column: number) =>
  row >= startRow && row <= endRow && column >= startColumn && column <= endColumn;

/** Returns the indexes of the first rows or columns that aren't hidden. */
function firstVisible(lines: unknown, count: number): number[] {
  const facts = recordOf(lines);
  const visible: number[] = [];
  for (let index = 0; visible.length < count; index += 1) {
    if (!isRowOrColumnHidden(facts[index])) visible.push(index);
  }
  return visible;
}

function readCell(cell: CellSnapshot | null | undefined, styles: WorkbookSnapshot['styles']): ExcerptCell {
  const style = (isRecord(cell?.s) ? cell.s : styles?.[String(cell?.s)]) as CellStyle | null | undefined;
  // The formulas of an AI program have no results until somebody who can edit the sheet sees its card.
  const value = cell?.t === BOOLEAN ? Boolean(cell.v) : (cell?.v ?? cell?.f);
  const words = recordOf(recordOf(cell?.p).body).dataStream;
  const text = typeof words === 'string' ? words.trim() : cellText(value, style?.n?.pattern);
  return {
    text: isInvisible(style) ? '' : text,
    isNumber: typeof value === 'number',
    isBold: style?.bl === 1,
    background: style?.bg?.rgb ?? undefined,
  };
}

/**
 * Returns whether a text has the color of its background. Many people hide costs by writing them in white. Cards use their
 * own text color and would show them to clients, and in a PDF file, clients could select and read them.
 */
export function isInvisible(style: CellStyle | null | undefined): boolean {
  const color = argbFromCss(style?.cl?.rgb);
  return color !== undefined && color === (argbFromCss(style?.bg?.rgb) ?? WHITE);
}

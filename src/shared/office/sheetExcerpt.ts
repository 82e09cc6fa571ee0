/** Extracts the first cells of a sheet for its card on a board. */
import { isRecord, recordOf } from '../records/looseValues.ts';
import { cellText } from './cellText.ts';
import type { CellSnapshot, CellStyle, WorkbookSnapshot } from './workbookSnapshot.ts';

export interface ExcerptCell {
  text: string;
  isNumber: boolean;
  isBold: boolean;
  background: string | undefined;
}

const ROWS = 12;
const COLUMNS = 6;
const BOOLEAN = 3;

/** Leaves out empty rows at the end and empty columns on the right. */
export function excerptOf({ sheetOrder, sheets, styles = {} }: WorkbookSnapshot): ExcerptCell[][] {
  const sheet = sheetOrder.map((id) => sheets[id]).find((one) => one && one.hidden !== 1);
  const rows = Array.from({ length: ROWS }, (_, row) =>
    Array.from({ length: COLUMNS }, (__, column) => readCell(sheet?.cellData?.[row]?.[column], styles)),
  );
  const lastRow = rows.findLastIndex((row) => row.some(({ text }) => text));
  const lastColumn = Math.max(...rows.map((row) => row.findLastIndex(({ text }) => text)));
  return rows.slice(0, lastRow + 1).map((row) => row.slice(0, lastColumn + 1));
}

function readCell(cell: CellSnapshot | null | undefined, styles: WorkbookSnapshot['styles']): ExcerptCell {
  const style = (isRecord(cell?.s) ? cell.s : styles?.[String(cell?.s)]) as CellStyle | null | undefined;
  // An AI program leaves formulas without results. The editor calculates them, but saves them only with an edit.
  const value = cell?.t === BOOLEAN ? Boolean(cell.v) : (cell?.v ?? cell?.f);
  const words = recordOf(recordOf(cell?.p).body).dataStream;
  return {
    text: typeof words === 'string' ? words.trim() : cellText(value, style?.n?.pattern),
    isNumber: typeof value === 'number',
    isBold: style?.bl === 1,
    background: style?.bg?.rgb ?? undefined,
  };
}

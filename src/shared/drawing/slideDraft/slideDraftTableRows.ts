/** Reads the cells of a table element. The first row determines the number of columns. */
import { SLIDE_DRAFT_LIMITS } from './slideDraftFormat.ts';
import type { DraftFields } from './slideDraftReader.ts';

/**
 * Each row has `columnCount` cells.
 */
interface TableRows {
  rows: string[][];
  columnCount: number;
}

/**
 * Shared by all refused tables and therefore frozen.
 */
const NOTHING: TableRows = Object.freeze({ rows: [], columnCount: 0 });
const { tableRows: MAX_ROWS, tableColumns: MAX_COLUMNS, tableCellChars: MAX_CELL_CHARS } = SLIDE_DRAFT_LIMITS;

export function readTableRows(fields: DraftFields): TableRows {
  const { rows: values } = fields.record;
  // For problems that concern the table as a whole. The cells aren't read then.
  const refuse = (text: string) => {
    fields.problem('rows', text);
    return NOTHING;
  };
  if (!Array.isArray(values) || values.length === 0) return refuse('표 내용(rows)은 한 줄 이상의 배열이어야 합니다');
  if (values.length > MAX_ROWS) return refuse(`표는 ${MAX_ROWS}줄까지입니다(지금 ${values.length}줄)`);
  // A first row that isn't a list counts as 0 columns and is refused by the next check.
  const columnCount = Array.isArray(values[0]) ? values[0].length : 0;
  if (columnCount < 1 || columnCount > MAX_COLUMNS) return refuse(`표 칸 수는 1~${MAX_COLUMNS}개여야 합니다`);

  const rows = values.map((row: unknown, rowIndex) => {
    // A row of the wrong length is reported once and replaced by blank cells, so its own cells
    // aren't checked. With 3 columns in the first row, a row of 2 or 4 cells is refused.
    if (!Array.isArray(row) || row.length !== columnCount) {
      fields.problem(`rows[${rowIndex}]`, `${rowIndex + 1}번째 줄의 칸 수가 첫 줄(${columnCount}칸)과 다릅니다`);
      return Array<string>(columnCount).fill('');
    }
    return row.map((cell: unknown, column) => {
      const text = textOfCell(cell);
      const name = `${rowIndex + 1}줄 ${column + 1}칸은`;
      // The path counts rows and columns from 0, the message from 1: "rows[2][0]" is row 3, column
      // 1.
      if (text === null) fields.problem(`rows[${rowIndex}][${column}]`, `${name} 글자여야 합니다`);
      else if (text.length > MAX_CELL_CHARS) {
        fields.problem(`rows[${rowIndex}][${column}]`, `${name} ${MAX_CELL_CHARS}자까지입니다`);
      }
      return text ?? '';
    });
  });
  return { rows, columnCount };
}

/**
 * Null if the widths are missing or were refused. `columnCount` must come from readTableRows for
 * the same table.
 */
export function readColumnWidths(fields: DraftFields, columnCount: number): number[] | null {
  const { columnWidths: widths } = fields.record;
  if (!fields.has('columnWidths')) return null;
  // The widths can have any sum, such as 2, 1, 1 for three columns. The array of the input itself
  // is returned, not a copy, so changing one changes the other.
  if (Array.isArray(widths) && widths.length === columnCount && widths.every(isPositive)) return widths;
  fields.problem('columnWidths', `columnWidths는 칸 수(${columnCount})만큼의 양수 배열이어야 합니다`);
  return null;
}

/**
 * Numbers are accepted and written as JavaScript prints them, so 12.50 becomes "12.5". A null cell
 * is blank, while the result null means that the cell is invalid, such as true or a list.
 */
function textOfCell(cell: unknown): string | null {
  if (typeof cell === 'string') return cell;
  if (typeof cell === 'number') return String(cell);
  return cell === null || cell === undefined ? '' : null;
}

function isPositive(width: unknown): width is number {
  // JSON can contain numbers that are too large, such as 1e999, which JSON.parse turns into
  // Infinity.
  return typeof width === 'number' && width > 0 && Number.isFinite(width);
}

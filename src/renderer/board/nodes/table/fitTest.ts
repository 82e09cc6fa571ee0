import type { Size } from '../../../../shared/board/model.ts';
import type { TableModel, VisibleTableCell } from '../../../../shared/board/table/tableModel.ts';
import { edgesOf } from './tableEdges.ts';

/** The padding and border of a cell. */
const AROUND = { width: 17, height: 9 };
const LINE_HEIGHT = 1.4;

/**
 * Returns a test that is true only if a cell is certainly large enough for its text. It assumes that every letter is as
 * wide as it is high, because measuring thousands of cells would take longer than rendering them.
 */
export function createFitTest(table: TableModel, size: Size): (cell: VisibleTableCell) => boolean {
  const columns = edgesOf(table.columnWidths, size.width);
  const rows = edgesOf(table.rowHeights, size.height);
  return ({ row, column, rowSpan, columnSpan, cell: { text, fontSize } }) => {
    if (!text) return true;
    const width = (columns[column + columnSpan] ?? 0) - (columns[column] ?? 0) - AROUND.width;
    const height = (rows[row + rowSpan] ?? 0) - (rows[row] ?? 0) - AROUND.height;
    const letters = Math.floor(width / fontSize);
    if (letters < 1) return false;
    const lines = text.split('\n').reduce((sum, line) => sum + Math.max(1, Math.ceil(line.length / letters)), 0);
    return lines * fontSize * LINE_HEIGHT <= height;
  };
}

import { memo, type ReactNode } from 'react';
import { CellView, type DrawnCell } from './CellView.tsx';

interface TableRowProps {
  cells: readonly DrawnCell[];
  /** Rendered in the first selected cell. */
  editor: ReactNode;
}

/** Typing in a cell rerenders only its row. Comparing thousands of cells here is faster than letting React do it. */
export const TableRow = memo(function TableRow({ cells, editor }: TableRowProps) {
  return cells.map((cell) => (
    <CellView key={cell.column} {...cell}>
      {cell.hasEditor && editor}
    </CellView>
  ));
}, isSameRow);

function isSameRow(before: TableRowProps, after: TableRowProps): boolean {
  return (
    before.editor === after.editor &&
    before.cells.length === after.cells.length &&
    before.cells.every((cell, index) => isSameCell(cell, after.cells[index]))
  );
}

function isSameCell(before: DrawnCell, after: DrawnCell | undefined): boolean {
  return (
    before.cell === after?.cell &&
    before.row === after.row &&
    before.column === after.column &&
    before.rowSpan === after.rowSpan &&
    before.columnSpan === after.columnSpan &&
    before.isSelected === after.isSelected &&
    before.isWriting === after.isWriting &&
    before.isClipped === after.isClipped &&
    before.hasEditor === after.hasEditor &&
    before.isAwaited === after.isAwaited
  );
}

/**
 * Computes the columns of table cells when some are merged. The editor's rows list only the cells that begin in them.
 */
import { finiteNumberOf, type LooseRecord } from '../../../src/shared/records/looseValues.ts';

export interface CellPlace {
  column: number;
  /** Number of columns and rows that the cell covers. */
  colSpan: number;
  rowSpan: number;
}

/** Word's limit. */
const MAX_COLUMNS = 63;

/** Returns a table in which exactly one cell covers each position. `empty` creates the cells for gaps. */
export function placeCells<Cell>(
  rows: readonly (readonly { cell: Cell; props: LooseRecord }[])[],
  empty: () => Cell,
): { columns: number; rows: (Cell & CellPlace)[][] } {
  const taken = rows.map(() => new Set<number>());
  const placed = rows.map((row, index) =>
    row.map(({ cell, props }) => {
      let column = 0;
      while (taken[index]?.has(column)) column += 1;
      const next = [...(taken[index] ?? [])].filter((other) => other > column);
      const colSpan = spanOf(props.colspan, Math.min(MAX_COLUMNS, ...next) - column);
      const rowSpan = spanOf(props.rowspan, rows.length - index);
      for (const below of taken.slice(index, index + rowSpan)) {
        for (let covered = column; covered < column + colSpan; covered += 1) below.add(covered);
      }
      return { ...cell, column, colSpan, rowSpan };
    }),
  );
  const columns = Math.max(0, ...taken.flatMap((row) => [...row].map((column) => column + 1)));
  const filled = placed.map((row, index) => {
    const open = Array.from({ length: columns }, (_, column) => column).filter((column) => !taken[index]?.has(column));
    const fillers = open.map((column) => ({ ...empty(), column, colSpan: 1, rowSpan: 1 }));
    return [...row, ...fillers].sort((one, other) => one.column - other.column);
  });
  return { columns, rows: filled };
}

function spanOf(value: unknown, most: number): number {
  return Math.max(1, Math.min(Math.floor(finiteNumberOf(value) ?? 1), most));
}

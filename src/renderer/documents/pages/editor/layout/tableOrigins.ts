/** Finds out where the rows and cells of a table were before an edit, so that their formats can be moved. */
import type { Node } from 'prosemirror-model';
import { TableMap } from 'prosemirror-tables';
import type { Mappable } from 'prosemirror-transform';
import type { CellPlace } from './cellGrids.ts';

export interface TableOrigins {
  /** The old index of each row in the new table, or null for a new row. */
  rows: (number | null)[];
  cells: (CellPlace | null)[][];
}

/** A table and the document position before it. */
export interface PlacedTable {
  node: Node;
  position: number;
}

/** A row or column that the user drags by its handle. */
export interface TableDrag {
  orientation: 'row' | 'col';
  from: number;
  to: number;
}

export function originsAfterEdit(before: PlacedTable, after: PlacedTable, mapping: Mappable): TableOrigins {
  const [oldRows, newRows] = [rowsOf(before), rowsOf(after)];
  const [oldCells, newCells] = [oldRows.flatMap(({ cells }) => cells), newRows.flatMap(({ cells }) => cells)];
  const rows = withReplacedRows(
    followNodes(
      oldRows.map(({ position }) => position),
      newRows.map(({ position }) => position),
      mapping,
    ),
    oldRows.length,
  );
  const places = oldRows.flatMap(({ cells }, row) => cells.map((_, cell): CellPlace => [row, cell]));
  const origins = followNodes(oldCells, newCells, mapping);
  const cells = newRows.map((row, rowIndex) => {
    const own = origins
      .splice(0, row.cells.length)
      .map((origin) => (origin === null ? null : (places[origin] ?? null)));
    const oldRow = rows[rowIndex] ?? null;
    if (oldRow === null || own.some(Boolean)) return own;
    // The editor has replaced the whole row, for example to add a column at the end, so the cells correspond by index.
    return own.map((_, cell): CellPlace | null => (oldRows[oldRow]?.cells[cell] === undefined ? null : [oldRow, cell]));
  });
  return { rows, cells };
}

/** The editor rebuilds the table after a drag, so the origins can only be calculated from the drag itself. */
export function originsAfterDrag(table: Node, { orientation, from, to }: TableDrag): TableOrigins {
  const { width, height, map } = TableMap.get(table);
  const grid = Array.from({ length: height }, (_, row) => map.slice(row * width, (row + 1) * width));
  const rows = Array.from(grid.keys());
  if (orientation === 'row') {
    move(grid, from, to);
    move(rows, from, to);
  } else {
    const columns = [...new Set(grid[0])].map((cell) => grid[0]?.indexOf(cell) ?? 0);
    for (const row of grid) move(row, columns[from] ?? from, columns[to] ?? to);
  }
  const places = new Map<number, CellPlace>();
  table.forEach((row, rowOffset, rowIndex) => {
    row.forEach((_, cellOffset, cellIndex) => void places.set(rowOffset + 1 + cellOffset, [rowIndex, cellIndex]));
  });
  // A merged cell covers several positions of the grid, but belongs only to its first row.
  const seen = new Set<number>();
  const cells = grid.map((row) =>
    row.filter((cell) => !seen.has(cell) && seen.add(cell)).map((cell) => places.get(cell) ?? null),
  );
  return { rows, cells };
}

function rowsOf({ node, position }: PlacedTable): { position: number; cells: number[] }[] {
  const rows: { position: number; cells: number[] }[] = [];
  node.forEach((row, offset) => {
    const start = position + 1 + offset;
    const cells: number[] = [];
    row.forEach((_, cellOffset) => void cells.push(start + 1 + cellOffset));
    rows.push({ position: start, cells });
  });
  return rows;
}

/** Returns the old index for each new position, or null. */
function followNodes(before: readonly number[], after: readonly number[], mapping: Mappable): (number | null)[] {
  const origins: (number | null)[] = after.map(() => null);
  const indexOf = new Map(after.map((position, index) => [position, index]));
  const mapped = before.map((position) => mapping.mapResult(position));
  // A deleted node is mapped to the next one, so match the existing nodes first. The remaining ones were converted to
  // another type, for example to a header cell.
  for (const isDeleted of [false, true]) {
    mapped.forEach(({ pos, deletedAfter }, origin) => {
      const index = indexOf.get(pos);
      if (index !== undefined && deletedAfter === isDeleted) origins[index] ??= origin;
    });
  }
  return origins;
}

/** Matches rows that were replaced between two existing rows by their order. */
function withReplacedRows(origins: readonly (number | null)[], oldCount: number): (number | null)[] {
  let previous = -1;
  return origins.map((origin, row) => {
    const next = origins.slice(row).find((known) => known !== null) ?? oldCount;
    const found = origin ?? (previous + 1 < next ? previous + 1 : null);
    previous = found ?? previous;
    return found;
  });
}

function move<Item>(items: Item[], from: number, to: number): void {
  items.splice(to, 0, ...items.splice(from, 1));
}

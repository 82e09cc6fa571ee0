/** Finds out where the rows and cells of a table were before an edit, so that their formats can be moved. */
import type { Node } from 'prosemirror-model';
import { TableMap } from 'prosemirror-tables';
import type { Mappable } from 'prosemirror-transform';
import type { CellPlace } from './cellGrids.ts';
import { cutsMergedCell } from './mergedCells.ts';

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

/** The editor moves a single row or column. The rest of a merged cell would shift the cells beside it. */
export function dragCutsMergedCell(table: Node, drag: TableDrag): boolean {
  const map = TableMap.get(table);
  const { from, to } = draggedLines(map, drag);
  const edge = to > from ? to + 1 : to;
  const whole = { top: 0, left: 0, bottom: map.height, right: map.width };
  const [line, before] =
    drag.orientation === 'row'
      ? [
          { ...whole, top: from, bottom: from + 1 },
          { ...whole, bottom: edge },
        ]
      : [
          { ...whole, left: from, right: from + 1 },
          { ...whole, right: edge },
        ];
  return from !== to && (cutsMergedCell(map, line) || cutsMergedCell(map, before));
}

/** The editor counts columns by the cells of the first row. */
function draggedLines({ map, width }: TableMap, { orientation, from, to }: TableDrag): { from: number; to: number } {
  if (orientation === 'row') return { from, to };
  const first = map.slice(0, width);
  const columns = [...new Set(first)].map((cell) => first.indexOf(cell));
  return { from: columns[from] ?? from, to: columns[to] ?? to };
}

/** The editor rebuilds the table after a drag, so the origins can only be calculated from the drag itself. */
export function originsAfterDrag(table: Node, drag: TableDrag): TableOrigins {
  const tableMap = TableMap.get(table);
  const { width, height, map } = tableMap;
  const { from, to } = draggedLines(tableMap, drag);
  const grid = Array.from({ length: height }, (_, row) => map.slice(row * width, (row + 1) * width));
  const rows = Array.from(grid.keys());
  if (drag.orientation === 'row') {
    move(grid, from, to);
    move(rows, from, to);
  } else {
    for (const row of grid) move(row, from, to);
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

/**
 * Adds and deletes rows. The commands of the table library ignore cells to the right of one that spans several rows and
 * columns. Their texts would be lost, or move to other columns.
 */
import type { Command } from 'prosemirror-state';
import { selectedCellRect } from './tableCommands.ts';

export const addRowAbove: Command = (state, dispatch) => addRow(selectedCellRect(state)?.top)(state, dispatch);
export const addRowBelow: Command = (state, dispatch) => addRow(selectedCellRect(state)?.bottom)(state, dispatch);

function addRow(row: number | undefined): Command {
  return (state, dispatch) => {
    const area = selectedCellRect(state);
    if (!area || row === undefined) return false;
    const { map, table, tableStart } = area;
    const { tableHeader, tableCell, tableRow } = state.schema.nodes;
    const cellsOf = (line: number) => map.map.slice(line * map.width, (line + 1) * map.width);
    const typeOf = (cell: number | undefined) => (cell === undefined ? tableCell : table.nodeAt(cell)?.type);
    const above = row > 0 ? cellsOf(row - 1) : [];
    const below = cellsOf(row);
    // The new cells belong to a header column like those beside them, but don't continue a header row.
    const model = [above, below].find((line) => line.some((cell) => typeOf(cell) !== tableHeader)) ?? [];
    const isSpanned = (column: number) => above[column] !== undefined && above[column] === below[column];
    const columns = Array.from({ length: map.width }, (_, column) => column);
    const cells = columns.flatMap((column) =>
      isSpanned(column) ? [] : (typeOf(model[column])?.createAndFill() ?? []),
    );
    const change = state.tr;
    for (const cell of new Set(above.filter((_, column) => isSpanned(column))))
      change.setNodeAttribute(tableStart + cell, 'rowspan', table.nodeAt(cell)?.attrs.rowspan + 1);
    if (tableRow) change.insert(state.doc.resolve(tableStart).posAtIndex(row), tableRow.create(null, cells));
    dispatch?.(change);
    return true;
  };
}

/** Merged cells stay as long as one of their rows does. */
export const deleteRows: Command = (state, dispatch) => {
  const area = selectedCellRect(state);
  if (!area || area.bottom - area.top === area.map.height) return false;
  const { map, table, tableStart, top, bottom } = area;
  const change = state.tr;
  // Start in the last column, so that the positions of the remaining cells stay valid.
  for (const position of [...new Set(map.map)].sort((first, second) => map.colCount(second) - map.colCount(first))) {
    const cell = table.nodeAt(position);
    const place = map.findCell(position);
    const isAbove = place.top < top;
    if (!cell || place.bottom <= top || place.top >= bottom || (!isAbove && place.bottom <= bottom)) continue;
    const rowspan = (isAbove ? top - place.top : 0) + Math.max(0, place.bottom - bottom);
    if (isAbove) change.setNodeAttribute(tableStart + position, 'rowspan', rowspan);
    else {
      const copy = cell.type.create({ ...cell.attrs, rowspan }, cell.content, cell.marks);
      change.insert(tableStart + map.positionAt(bottom, place.left, table), copy);
    }
  }
  const rows = state.doc.resolve(tableStart);
  dispatch?.(change.delete(rows.posAtIndex(top), rows.posAtIndex(bottom)));
  return true;
};

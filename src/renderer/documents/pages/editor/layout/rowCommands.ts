/**
 * Deletes rows. The command of the table library ignores cells to the right of one that spans several rows and columns. Their
 * texts would be lost, or move to other columns.
 */
import type { Command } from 'prosemirror-state';
import { selectedCellRect } from './tableCommands.ts';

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

/**
 * Removes the rows that merged cells cover completely, for example after merging two whole rows, or after deleting the
 * last column that was not merged. The editor adds an empty cell to such a row, because rows can't be empty, and then
 * adds a column to all other rows.
 */
import { createExtension } from '@blocknote/core';
import type { Node } from 'prosemirror-model';
import { Plugin, type Transaction } from 'prosemirror-state';
import { isForeign } from '../showBlocks.ts';
import { changedTables } from './followTables.ts';
import type { PlacedTable } from './tableOrigins.ts';

export const coveredRows = createExtension(() => ({
  key: 'coveredRows',
  // The table extension would add the column first.
  runsBefore: ['default'],
  prosemirrorPlugins: [
    new Plugin({
      appendTransaction(transactions, before, after) {
        if (!transactions.some(({ docChanged }) => docChanged) || transactions.some(isForeign)) return null;
        const change = after.tr;
        // Start with the last table, so that the positions of the others stay valid.
        for (const table of changedTables(after.doc, before.doc).toReversed()) removeRows(change, table);
        return change.docChanged ? change : null;
      },
    }),
  ],
}));

/** `removeRow` of the table library is wrong for rows with several merged cells, one of which spans columns, too. */
function removeRows(change: Transaction, { node: table, position }: PlacedTable): void {
  const covered = coveredRowsOf(table);
  if (covered.length === 0) return;
  const rowPositions: number[] = [];
  table.forEach((row, rowOffset, index) => {
    const rowPosition = position + 1 + rowOffset;
    rowPositions.push(rowPosition);
    row.forEach(({ attrs: { rowspan } }, cellOffset) => {
      const removed = covered.filter((below) => below > index && below < index + rowspan).length;
      if (removed > 0) change.setNodeAttribute(rowPosition + 1 + cellOffset, 'rowspan', rowspan - removed);
    });
  });
  for (const row of covered.toReversed()) {
    const start = rowPositions[row] ?? 0;
    change.delete(start, start + table.child(row).nodeSize);
  }
}

function coveredRowsOf(table: Node): number[] {
  const width = table.firstChild ? widthOf(table.firstChild) : 0;
  const covered = Array.from({ length: table.childCount }, () => 0);
  const rows: number[] = [];
  table.forEach((row, _offset, index) => {
    if (covered[index] === width && isEmpty(row)) rows.push(index);
    row.forEach(({ attrs: { colspan, rowspan } }) => {
      for (let below = index + 1; below < Math.min(index + rowspan, covered.length); below += 1)
        covered[below] = (covered[below] ?? 0) + colspan;
    });
  });
  return rows;
}

/** In tables from other programs, merged cells can overlap rows with text, which must not be lost. */
function isEmpty(row: Node): boolean {
  return row.childCount < 2 && !row.firstChild?.firstChild?.childCount;
}

function widthOf(row: Node): number {
  let width = 0;
  row.forEach(({ attrs }) => {
    width += attrs.colspan;
  });
  return width;
}

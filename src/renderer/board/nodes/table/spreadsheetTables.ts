/** Corrects tables that were copied in Excel, so that they arrive as they look there. */
import { visibleCells } from './visibleCells.ts';

/**
 * Returns whether anything was changed. Excel also copies hidden rows and columns, which often contain costs that clients
 * must not see. And it writes a text that is wider than its cell as a merged cell, like several empty cells in a row.
 */
export function correctSpreadsheetTables(body: HTMLElement): boolean {
  let hasChanged = false;
  for (const cell of body.querySelectorAll<HTMLTableCellElement>('td[style*="mso-ignore:colspan" i]')) {
    if (cell.colSpan < 2 || cell.querySelector('table')) continue;
    cell.after(...Array.from({ length: cell.colSpan - 1 }, () => cell.ownerDocument.createElement('td')));
    cell.removeAttribute('colspan');
    hasChanged = true;
  }
  for (const table of body.querySelectorAll('table')) {
    if (table.querySelector('table') || table.parentElement?.closest('table')) continue;
    if (removeHiddenCells(table)) hasChanged = true;
  }
  return hasChanged;
}

function removeHiddenCells(table: HTMLTableElement): boolean {
  const isShown = ({ style }: HTMLElement) => style.display !== 'none';
  const rows = [...table.rows].map(isShown);
  const columns = [...table.querySelectorAll('col')].flatMap((column) =>
    Array.from({ length: column.span }, () => isShown(column)),
  );
  if (![...rows, ...columns].includes(false) || !rows.includes(true)) return false;
  // Not `Math.max(...widths)`: it throws an error for more than about 100,000 rows.
  const width = [...table.rows].reduce((widest, { cells }) => {
    const own = [...cells].reduce((sum, { colSpan }) => sum + colSpan, 0);
    return Math.max(widest, own);
  }, 0);
  // The cells beyond the listed columns are visible.
  while (columns.length < width) columns.push(true);
  for (const column of table.querySelectorAll('col')) column.remove();
  const linesOf = (shown: readonly boolean[]) => ({
    indexes: [...shown.keys()],
    isVisible: (index: number) => shown[index] ?? true,
  });
  const { html } = visibleCells(table.outerHTML, linesOf(rows), linesOf(columns));
  table.outerHTML = html;
  return true;
}

/** Corrects tables that were copied in Excel, so that they arrive as they look there. */
import { visibleCells } from './visibleCells.ts';

/**
 * Returns whether anything was changed. Excel also copies hidden rows and columns, which often contain costs that clients
 * must not see. And it writes a text that is wider than its cell as a merged cell, like several empty cells in a row.
 */
export function correctSpreadsheetTables(body: HTMLElement): boolean {
  let hasChanged = splitWideTexts(body);
  for (const table of body.querySelectorAll('table')) {
    if (table.querySelector('table') || table.parentElement?.closest('table')) continue;
    const lines = linesWithHidden(table);
    if (!lines) continue;
    table.outerHTML = visibleCells(table.outerHTML, lines.rows, lines.columns).html;
    hasChanged = true;
  }
  return hasChanged;
}

/** How many rows without text at the end of a table are left out. */
export const LONG_EMPTY_REST = 100;

/**
 * If whole columns of a sheet were copied, the table has a thousand rows, of which only the first ones contain text.
 * Shorter empty parts stay, because they may be meant to be filled in. Returns whether anything was removed.
 */
export function removeEmptyRest(body: HTMLElement): boolean {
  let hasChanged = false;
  for (const table of body.querySelectorAll('table')) {
    const rows = [...table.rows];
    const isFilled = (cell: HTMLTableCellElement) => Boolean(cell.textContent.trim()) || cell.querySelector('img');
    const height = rows.findLastIndex((row) => [...row.cells].some(isFilled)) + 1;
    if (rows.length - height < LONG_EMPTY_REST) continue;
    hasChanged = true;
    for (const row of rows.slice(Math.max(height, 1))) row.remove();
    if (table.querySelector('[colspan]:not([colspan="1"]), [rowspan]:not([rowspan="1"])')) continue;
    const width = Math.max(1, ...rows.map((row) => [...row.cells].findLastIndex(isFilled) + 1));
    for (const row of table.rows) for (const cell of [...row.cells].slice(width)) cell.remove();
    for (const column of [...table.querySelectorAll('col')].slice(width)) column.remove();
  }
  return hasChanged;
}

function splitWideTexts(body: HTMLElement): boolean {
  let hasChanged = false;
  for (const cell of body.querySelectorAll<HTMLTableCellElement>('td[style*="mso-ignore:colspan" i]')) {
    if (cell.colSpan < 2 || cell.querySelector('table')) continue;
    cell.after(...Array.from({ length: cell.colSpan - 1 }, () => cell.ownerDocument.createElement('td')));
    cell.removeAttribute('colspan');
    hasChanged = true;
  }
  return hasChanged;
}

/** Returns the rows and columns for `visibleCells`, or null if none are hidden. */
function linesWithHidden(table: HTMLTableElement) {
  const isShown = ({ style }: HTMLElement) => style.display !== 'none';
  const rows = [...table.rows].map(isShown);
  const columns = [...table.querySelectorAll('col')].flatMap((column) =>
    Array.from({ length: column.span }, () => isShown(column)),
  );
  if (![...rows, ...columns].includes(false) || !rows.includes(true)) return null;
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
  return { rows: linesOf(rows), columns: linesOf(columns) };
}

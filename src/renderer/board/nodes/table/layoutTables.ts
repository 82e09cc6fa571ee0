/**
 * Replaces the tables that mails use for their layout with the content of their cells. Otherwise, the price list in them
 * would become a single cell.
 */
export function withoutLayoutTables(html: string): string {
  if ((html.match(/<table/gi)?.length ?? 0) < 2) return html;
  const { body, documentElement } = new DOMParser().parseFromString(html, 'text/html');
  const nested = [...body.querySelectorAll<HTMLTableElement>('table:has(table), table table')];
  let hasChanged = false;
  for (const table of nested.reverse()) {
    if (!isLayout(table)) continue;
    const cells = [...table.querySelectorAll(':scope > caption, :scope > * > tr > :is(td, th)')].filter(isFilled);
    const blocks = cells.map((cell) => {
      const block = body.ownerDocument.createElement('div');
      block.append(...cell.childNodes);
      return block;
    });
    table.replaceWith(...blocks);
    hasChanged = true;
  }
  return hasChanged ? documentElement.outerHTML : html;
}

/**
 * Returns whether the table has only one column, or at least no text beside the tables in it. Layouts can also have single rows
 * with a date or links, but two such rows below each other are a table of their own.
 */
function isLayout(table: HTMLTableElement): boolean {
  const isWide = (row: HTMLTableRowElement | undefined) => [...(row?.cells ?? [])].filter(isFilled).length > 1;
  const wide = [...table.rows].filter(isWide);
  if (wide.length === 0) return true;
  const isData = wide.some((row) => row.querySelector('table') || isWide(table.rows[row.rowIndex + 1]));
  return table.querySelector('table') !== null && !isData;
}

const isFilled = (cell: Element) => cell.textContent.trim() !== '' || cell.querySelector('img') !== null;

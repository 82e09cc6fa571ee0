interface Lines {
  /** The indexes of the copied rows or columns in the sheet. */
  indexes: readonly number[];
  isVisible: (index: number) => boolean;
}

/** Removes hidden rows and columns from a copied table, so that hidden costs don't get into a mail. */
export function visibleCells(html: string, rows: Lines, columns: Lines): { html: string; plain: string } {
  const { body } = new DOMParser().parseFromString(html, 'text/html');
  const shownRows = rows.indexes.filter(rows.isVisible);
  const shownColumns = columns.indexes.filter(columns.isVisible);
  const [lastRow = 0, lastColumn = 0] = [rows.indexes.at(-1), columns.indexes.at(-1)];
  const covered = new Set<string>();
  /** The remaining cells, by their first visible row and column. */
  const cells = new Map<string, HTMLTableCellElement>();
  const lines = [...body.querySelectorAll('tr')];
  for (const [index, line] of lines.entries()) {
    const row = rows.indexes[index] ?? 0;
    const rest = [...line.cells];
    for (const column of columns.indexes) {
      if (covered.has(`${row} ${column}`)) continue;
      const cell = rest.shift();
      if (!cell) break;
      const { rowSpan, colSpan } = cell;
      // Web pages can contain cells that span thousands of rows and columns, far beyond the end of the table.
      const [rowEnd, columnEnd] = [Math.min(row + rowSpan, lastRow + 1), Math.min(column + colSpan, lastColumn + 1)];
      for (let r = row; r < rowEnd; r++) for (let c = column; c < columnEnd; c++) covered.add(`${r} ${c}`);
      const cellRows = visibleIn(rows, row, rowSpan);
      const cellColumns = visibleIn(columns, column, colSpan);
      if (cellRows.length === 0 || cellColumns.length === 0) continue;
      if (rowSpan > 1) cell.rowSpan = cellRows.length;
      if (colSpan > 1) cell.colSpan = cellColumns.length;
      cells.set(`${cellRows[0]} ${cellColumns[0]}`, cell);
    }
  }
  for (const [index, line] of lines.entries()) {
    const row = rows.indexes[index] ?? 0;
    if (rows.isVisible(row)) line.replaceChildren(...shownColumns.flatMap((c) => cells.get(`${row} ${c}`) ?? []));
    else line.remove();
  }
  for (const [index, column] of [...body.querySelectorAll('col')].entries())
    if (!columns.isVisible(columns.indexes[index] ?? 0)) column.remove();
  const plain = shownRows.map((r) => shownColumns.map((c) => plainText(cells.get(`${r} ${c}`))).join('\t')).join('\n');
  return { html: body.innerHTML, plain };
}

/** Returns the visible rows or columns of a cell. */
function visibleIn({ indexes, isVisible }: Lines, start: number, span: number): number[] {
  // Searching for each single cell would freeze the window when a large sheet is copied.
  const covered = span === 1 ? [start] : indexes.filter((index) => index >= start && index < start + span);
  return covered.filter(isVisible);
}

function plainText(cell: HTMLTableCellElement | undefined): string {
  if (!cell) return '';
  const copy = cell.cloneNode(true) as HTMLTableCellElement;
  for (const lineBreak of copy.querySelectorAll('br, p + p')) lineBreak.before('\n');
  const text = copy.textContent;
  return /[\n\t"]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text;
}

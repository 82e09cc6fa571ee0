/** Keeps the column widths of pasted tables. The editor only reads its own attribute, and gives all columns the same width. */
import { type CellWidth, columnWidthsOf, MAX_COLUMNS, ROOM, withRoomForWords } from '../../import/columnWidths.ts';

const PIXELS: Readonly<Record<string, number>> = { px: 1, pt: 96 / 72, in: 96, cm: 96 / 2.54, mm: 96 / 25.4 };

interface PlacedCell {
  cell: HTMLTableCellElement;
  column: number;
}

export function withColumnWidths(html: string): string {
  if (!/<table/i.test(html) || !/width/i.test(html)) return html;
  const { body, documentElement } = new DOMParser().parseFromString(html, 'text/html');
  let isChanged = false;
  for (const table of body.querySelectorAll('table')) {
    const cells = placedCells(table);
    const count = cells.reduce((most, { cell, column }) => Math.max(most, column + cell.colSpan), 0);
    if (count > MAX_COLUMNS || table.querySelector('[colwidth]')) continue;
    const widths = columnWidthsOf(count, [
      ...cells.map(({ cell, column }) => ({ column, colspan: cell.colSpan, width: widthOf(cell) })),
      ...columnElements(table),
    ]);
    if (count === 0 || widths.some((width) => width <= 0)) continue;
    const scale = Math.min(1, ROOM / widths.reduce((sum, width) => sum + width, 0));
    const textsOf = (column: number) =>
      cells
        .filter((placed) => placed.column === column && placed.cell.colSpan === 1)
        .map(({ cell }) => cell.textContent);
    const shown = withRoomForWords(
      widths.map((width) => width * scale),
      textsOf,
    ).map(Math.round);
    for (const { cell, column } of cells)
      cell.setAttribute('colwidth', shown.slice(column, column + cell.colSpan).join(','));
    isChanged = true;
  }
  return isChanged ? documentElement.outerHTML : html;
}

function placedCells({ rows }: HTMLTableElement): PlacedCell[] {
  /** The number of rows that each column is still covered by a cell above. */
  const covered: number[] = [];
  return [...rows].flatMap((row) => {
    let column = 0;
    const cells = [...row.cells].map((cell) => {
      while (covered[column]) column += 1;
      const placed = { cell, column };
      for (const end = column + cell.colSpan; column < end; column += 1) covered[column] = cell.rowSpan;
      return placed;
    });
    for (const [index, count] of covered.entries()) covered[index] = Math.max(0, (count ?? 0) - 1);
    return cells;
  });
}

function columnElements(table: HTMLTableElement): CellWidth[] {
  let next = 0;
  return [...table.querySelectorAll<HTMLTableColElement>(':scope > colgroup > col')].flatMap((element) => {
    const width = widthOf(element);
    const first = next;
    next += element.span;
    return Array.from({ length: element.span }, (_, index) => ({ column: first + index, colspan: 1, width }));
  });
}

/** Returns 0 if the width is unknown or a percentage. */
function widthOf(element: HTMLElement): number {
  const [, size, unit = 'px'] =
    /^([\d.]+)(px|pt|in|cm|mm)?$/.exec(element.style.width || (element.getAttribute('width') ?? '')) ?? [];
  return Number(size ?? 0) * (PIXELS[unit] ?? 0);
}

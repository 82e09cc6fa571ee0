/*
 * Turns a table element into the entries of a page table. Each cell is read by the function that
 * the caller passes in, while sizes, spans and header rows are worked out here. The widths of all
 * cells are gathered along the way, and the column widths are derived from them once the rows are
 * read.
 */
import type { XmlElement } from '../../../../../shared/office/xmlElements.ts';
import { type CellWidth, columnWidthsOf, MAX_COLUMNS } from '../columnWidths.ts';
import type { ImportedEntry } from '../documentPieces.ts';
import { type CellText, type ImportedCell, tableEntry } from '../tableBlock.ts';
import { attributeNamed, childNamed, childrenNamed, numberNamed } from '../xmlNames.ts';

const UNITS_PER_PIXEL = 75;
const VERTICAL = { CENTER: 'middle', BOTTOM: 'bottom' } as const;

/** Reads the text and format of a cell. */
export type ReadCell = (cell: XmlElement) => CellText & Pick<ImportedCell, 'backgroundColor' | 'borders'>;

export function hwpxTable(table: XmlElement, readCell: ReadCell): ImportedEntry[] {
  const widths: CellWidth[] = [];
  let headerRows = 0;
  const rows = childrenNamed(table, 'tr').map((row, index) => {
    const sources = childrenNamed(row, 'tc');
    const isHeader = sources.length > 0 && sources.every((cell) => attributeNamed(cell, 'header') === '1');
    // Counts only header rows without a gap from the top. If row 0 is plain, a header in row 1
    // isn't counted.
    if (isHeader && headerRows === index) headerRows += 1;
    let height = 0;
    const cells = sources.map((source): ImportedCell => {
      const size = childNamed(source, 'cellSz');
      const span = numberNamed(childNamed(source, 'cellSpan'), 'colSpan');
      // A missing span is raised to 1, and a huge one is limited.
      const colspan = Math.min(MAX_COLUMNS, Math.max(1, span));
      const rowspan = Math.max(1, numberNamed(childNamed(source, 'cellSpan'), 'rowSpan'));
      const column = numberNamed(childNamed(source, 'cellAddr'), 'colAddr');
      widths.push({ column, colspan, width: numberNamed(size, 'width') / UNITS_PER_PIXEL });
      // A cell over several rows says nothing about the height of this one, so it is left out.
      if (rowspan === 1) height = Math.max(height, numberNamed(size, 'height') / UNITS_PER_PIXEL);
      const vertical = attributeNamed(childNamed(source, 'subList'), 'vertAlign') as keyof typeof VERTICAL;
      return { ...readCell(source), column, colspan, rowspan, verticalAlignment: VERTICAL[vertical] ?? 'top' };
    });
    return { cells, height };
  });
  const columns = Math.min(MAX_COLUMNS, numberNamed(table, 'colCnt'));
  return tableEntry({ rows, headerRows, columnWidths: columnWidthsOf(columns, widths) });
}

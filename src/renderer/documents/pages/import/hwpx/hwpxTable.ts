import type { XmlElement } from '../../../../../shared/office/xmlElements.ts';
import type { ImportedEntry } from '../documentPieces.ts';
import { type ImportedCell, tableEntry } from '../tableBlock.ts';
import { attributeNamed, childNamed, childrenNamed, numberNamed } from '../xmlNames.ts';

const UNITS_PER_PIXEL = 75;
const VERTICAL = { CENTER: 'middle', BOTTOM: 'bottom' } as const;

/** Reads the text and format of a cell. */
export type ReadCell = (cell: XmlElement) => Pick<ImportedCell, 'paragraphs' | 'alignment' | 'backgroundColor'>;

export function hwpxTable(table: XmlElement, readCell: ReadCell): ImportedEntry[] {
  const columnWidths = Array.from({ length: Math.min(200, numberNamed(table, 'colCnt')) }, () => 0);
  let headerRows = 0;
  const rows = childrenNamed(table, 'tr').map((row, index) => {
    const cells = childrenNamed(row, 'tc');
    const isHeader = cells.length > 0 && cells.every((cell) => attributeNamed(cell, 'header') === '1');
    if (isHeader && headerRows === index) headerRows += 1;
    return cells.map((cell): ImportedCell => {
      const list = childNamed(cell, 'subList');
      const colspan = Math.max(1, numberNamed(childNamed(cell, 'cellSpan'), 'colSpan'));
      const column = numberNamed(childNamed(cell, 'cellAddr'), 'colAddr');
      const width = numberNamed(childNamed(cell, 'cellSz'), 'width') / UNITS_PER_PIXEL;
      if (colspan === 1 && column < columnWidths.length) columnWidths[column] ||= width;
      return {
        ...readCell(cell),
        colspan,
        rowspan: Math.max(1, numberNamed(childNamed(cell, 'cellSpan'), 'rowSpan')),
        verticalAlignment: VERTICAL[attributeNamed(list, 'vertAlign') as keyof typeof VERTICAL] ?? 'top',
      };
    });
  });
  return tableEntry({ rows, headerRows, columnWidths });
}

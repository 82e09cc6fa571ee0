import type { XmlElement } from '../../../../../shared/office/xmlElements.ts';
import type { ImportedEntry, Piece } from '../documentPieces.ts';
import { pageColorName } from '../pageColors.ts';
import { type ImportedCell, tableEntry } from '../tableBlock.ts';
import { attributeNamed, childNamed, childrenNamed, localName, numberNamed } from '../xmlNames.ts';
import { docxAlignment } from './docxParagraph.ts';
import { isOn } from './docxStyles.ts';

const TWIPS_PER_PIXEL = 15;
const VERTICAL = { center: 'middle', bottom: 'bottom' } as const;

type ReadParagraphs = (cell: XmlElement) => (readonly Piece[])[];

export function docxTable(table: XmlElement, readParagraphs: ReadParagraphs): ImportedEntry[] {
  const grid = childrenNamed(childNamed(table, 'tblGrid'), 'gridCol').map((column) => numberNamed(column, 'w'));
  /** The merged cells that the next rows may continue, by column. */
  const open = new Map<number, ImportedCell>();
  let headerRows = 0;
  const sources = partsOf(table, 'tr');
  const rows = sources.map((row, index) => {
    const properties = childNamed(row, 'trPr');
    const header = childNamed(properties, 'tblHeader');
    if (header && isOn(attributeNamed(header, 'val')) && headerRows === index) headerRows += 1;
    const cells: ImportedCell[] = [];
    const continued: ImportedCell[] = [];
    let column = 0;
    const addGap = (name: string) => {
      const width = numberNamed(childNamed(properties, name), 'val');
      if (width > 0) cells.push(emptyCell(width));
      column += width;
    };
    addGap('gridBefore');
    for (const source of partsOf(row, 'tc')) {
      const looks = childNamed(source, 'tcPr');
      const colspan = Math.max(1, numberNamed(childNamed(looks, 'gridSpan'), 'val'));
      const merge = childNamed(looks, 'vMerge');
      const above = merge && (attributeNamed(merge, 'val') ?? 'continue') !== 'restart' ? open.get(column) : undefined;
      if (above) continued.push(above);
      else {
        const vertical = attributeNamed(childNamed(looks, 'vAlign'), 'val') as keyof typeof VERTICAL;
        const cell: ImportedCell = {
          paragraphs: readParagraphs(source),
          colspan,
          rowspan: 1,
          alignment: docxAlignment([childNamed(source, 'p', 'pPr')]),
          verticalAlignment: VERTICAL[vertical] ?? 'top',
          backgroundColor: pageColorName(attributeNamed(childNamed(looks, 'shd'), 'fill')),
        };
        cells.push(cell);
        if (merge) open.set(column, cell);
        else open.delete(column);
      }
      column += colspan;
    }
    addGap('gridAfter');
    // Don't count rows without cells of their own, because they would be invisible on a page.
    if (cells.length > 0) for (const cell of continued) cell.rowspan += 1;
    return cells;
  });
  return tableEntry({ rows, headerRows, columnWidths: grid.map((width) => width / TWIPS_PER_PIXEL) });
}

/** Rows and cells can be nested in content controls. */
function partsOf(parent: XmlElement, name: string): XmlElement[] {
  return parent.children.flatMap((child) => {
    if (localName(child) === name) return [child];
    const isWrapper = ['sdt', 'sdtContent', 'customXml', 'ins'].includes(localName(child));
    return isWrapper ? partsOf(child, name) : [];
  });
}

function emptyCell(colspan: number): ImportedCell {
  return {
    paragraphs: [],
    colspan,
    rowspan: 1,
    alignment: undefined,
    verticalAlignment: 'top',
    backgroundColor: null,
  };
}

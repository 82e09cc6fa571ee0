import type { XmlElement } from '../../../../../shared/office/xmlElements.ts';
import { type CellWidth, columnWidthsOf, MAX_COLUMNS } from '../columnWidths.ts';
import type { ImportedEntry } from '../documentPieces.ts';
import { cellColor } from '../pageColors.ts';
import { type CellText, type ImportedCell, tableEntry } from '../tableBlock.ts';
import { attributeNamed, childNamed, childrenNamed, localName, numberNamed } from '../xmlNames.ts';
import { docxBorders } from './docxBorders.ts';
import { docxCellStyles } from './docxCellStyles.ts';
import { firstWith, isOn } from './docxStyles.ts';

const TWIPS_PER_PIXEL = 15;
/** The width of a table without a width of its own, in pixels, and in the unit of relative widths. */
const TABLE_WIDTH = 600;
const FULL_WIDTH = 5000;
const VERTICAL = { center: 'middle', bottom: 'bottom' } as const;

interface TableContext {
  /** `styles` are the parts of the table style that apply to the cell. */
  readText: (cell: XmlElement, styles: readonly XmlElement[]) => CellText;
  /** Returns the table style with that id, followed by its base styles. */
  stylesOf: (id: string | undefined) => readonly XmlElement[];
}

export function docxTable(table: XmlElement, { readText, stylesOf }: TableContext): ImportedEntry[] {
  const styles = stylesOf(attributeNamed(childNamed(table, 'tblPr', 'tblStyle'), 'val'));
  const bordersOf = docxBorders(table, styles);
  const grid = childrenNamed(childNamed(table, 'tblGrid'), 'gridCol').map(
    (column) => numberNamed(column, 'w') / TWIPS_PER_PIXEL,
  );
  /** The merged cells that the next rows may continue, by column. */
  const open = new Map<number, ImportedCell>();
  const properties = new Map<ImportedCell, XmlElement | undefined>();
  let headerRows = 0;
  // With change tracking, the file still contains deleted rows.
  const sources = partsOf(table, 'tr').filter((row) => !childNamed(row, 'trPr', 'del'));
  const stylesOfCell = docxCellStyles(table, styles, { rows: sources.length, columns: grid.length });
  const widths: CellWidth[] = [];
  const rows = sources.map((row, index) => {
    const ofRow = childNamed(row, 'trPr');
    const header = childNamed(ofRow, 'tblHeader');
    if (header && isOn(attributeNamed(header, 'val')) && headerRows === index) headerRows += 1;
    const cells: ImportedCell[] = [];
    const continued: ImportedCell[] = [];
    let column = 0;
    const addGap = (name: string) => {
      const width = Math.min(MAX_COLUMNS, numberNamed(childNamed(ofRow, name), 'val'));
      if (width > 0) cells.push(emptyCell(column, width));
      column += width;
    };
    addGap('gridBefore');
    for (const source of partsOf(row, 'tc')) {
      const looks = childNamed(source, 'tcPr');
      const colspan = Math.min(MAX_COLUMNS, Math.max(1, numberNamed(childNamed(looks, 'gridSpan'), 'val')));
      const left = cells.at(-1);
      // Older files keep the empty cells that a wide cell covers.
      if (left && isContinued(childNamed(looks, 'hMerge'))) {
        left.colspan += colspan;
        column += colspan;
        continue;
      }
      widths.push({ column, colspan, width: lengthIn(childNamed(looks, 'tcW')) });
      const merge = childNamed(looks, 'vMerge');
      const above = isContinued(merge) ? open.get(column) : undefined;
      if (above) continued.push(above);
      else {
        const vertical = attributeNamed(childNamed(looks, 'vAlign'), 'val') as keyof typeof VERTICAL;
        const cellStyles = stylesOfCell({ row: index, column, colspan });
        const fills = [looks, ...cellStyles.map((style) => childNamed(style, 'tcPr'))];
        const cell: ImportedCell = {
          ...readText(source, cellStyles),
          column,
          colspan,
          rowspan: 1,
          verticalAlignment: VERTICAL[vertical] ?? 'top',
          backgroundColor: cellColor(attributeNamed(firstWith(fills, 'shd'), 'fill')),
          borders: '',
        };
        properties.set(cell, looks);
        cells.push(cell);
        if (merge) open.set(column, cell);
        else open.delete(column);
      }
      column += colspan;
    }
    addGap('gridAfter');
    // Don't count rows without cells of their own, because they would be invisible on a page.
    if (cells.length > 0) for (const cell of continued) cell.rowspan += 1;
    return { cells, height: numberNamed(childNamed(ofRow, 'trHeight'), 'val') / TWIPS_PER_PIXEL };
  });
  const columns = Math.max(grid.length, ...widths.map(({ column, colspan }) => column + colspan));
  // Only now is it known how far the merged cells reach.
  for (const [index, { cells }] of rows.entries()) {
    for (const cell of cells.filter((each) => properties.has(each))) {
      const { column, colspan, rowspan } = cell;
      const edges = [index === 0, column + colspan === columns, index + rowspan === rows.length, column === 0];
      cell.borders = bordersOf(properties.get(cell), edges);
    }
  }
  const isGridComplete = grid.length === columns && grid.every((width) => width > 0);
  return tableEntry({ rows, headerRows, columnWidths: isGridComplete ? grid : columnWidthsOf(columns, widths) });
}

function isContinued(merge: XmlElement | undefined): boolean {
  return merge !== undefined && (attributeNamed(merge, 'val') ?? 'continue') !== 'restart';
}

/** Returns 0 for automatic widths. */
function lengthIn(width: XmlElement | undefined): number {
  const type = attributeNamed(width, 'type') ?? 'dxa';
  if (type === 'pct') {
    const text = attributeNamed(width, 'w') ?? '';
    return TABLE_WIDTH * (text.endsWith('%') ? Number.parseFloat(text) / 100 : numberNamed(width, 'w') / FULL_WIDTH);
  }
  return type === 'dxa' ? numberNamed(width, 'w') / TWIPS_PER_PIXEL : 0;
}

/** Rows and cells can be nested in content controls. */
function partsOf(parent: XmlElement, name: string): XmlElement[] {
  return parent.children.flatMap((child) => {
    if (localName(child) === name) return [child];
    const isWrapper = ['sdt', 'sdtContent', 'customXml', 'ins'].includes(localName(child));
    return isWrapper ? partsOf(child, name) : [];
  });
}

function emptyCell(column: number, colspan: number): ImportedCell {
  return {
    column,
    paragraphs: [],
    colspan,
    rowspan: 1,
    alignment: undefined,
    verticalAlignment: 'top',
    backgroundColor: null,
    borders: 'nnnn',
  };
}

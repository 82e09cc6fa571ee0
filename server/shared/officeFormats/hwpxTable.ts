/** Writes a table of a Hangul document. The word processor makes rows higher if their text needs more space. */
import type { ShapeBook } from './hwpxShapeBook.ts';
import type { BorderFill } from './hwpxTemplate/shapes.ts';
import { hwpxRun } from './hwpxText.ts';
import type { FlowRun, FlowTable, FlowTableCell } from './pageFlow.ts';
import { fitPicturesInCell, sumOf, tableColumnWidths, tableScale } from './tableColumnWidths.ts';
import { element } from './xml.ts';

interface TableSurroundings {
  shapes: ShapeBook;
  nextParagraphId(): number;
  nextObjectId(): number;
  /** Returns a part of a line that shows the picture. */
  pictureRun(picture: NonNullable<FlowRun['picture']>): string;
}

interface CellSurroundings {
  row: number;
  width: number;
  height: number;
  isHeader: boolean;
  headerColumns: number;
  textHeight: number;
  scale: number;
}

/** The unit of lengths is 1/7200 inch: 75 per screen pixel. `TEXT_WIDTH` is the text width of an A4 page. */
export const UNITS_PER_PX = 75;
export const TEXT_WIDTH = 42_520;

const TABLE_ROOM = { unitsPerPixel: UNITS_PER_PX, textWidth: TEXT_WIDTH, minShrunkWidth: 1400 };
/** On the left and right of the text in a table cell. It shrinks with the table. */
const CELL_MARGIN = 510;
const LINE_HEIGHT = 1400;
/** About half a page. */
const MAX_KEPT_HEIGHT = 32_000;
/** In hundredths of a point. */
const TEXT_HEIGHT = 1000;
const MIN_TEXT_HEIGHT = 500;
const HEADER_FILL = 'EBECED';
const ALL_SIDES = { left: true, right: true, top: true, bottom: true };
const CELL_VALIGN = { middle: 'CENTER', bottom: 'BOTTOM' } as const;
const CELL_ALIGN = { left: 'LEFT', center: 'CENTER', right: 'RIGHT', justify: 'JUSTIFY' } as const;

export function hwpxTable(
  { columnWidths, headerRows, headerColumns = 0, rowHeights = [], rows, zoom }: FlowTable,
  surroundings: TableSurroundings,
): string {
  const heights = rows.map((_, row) => Math.max(LINE_HEIGHT, Math.round((rowHeights[row] ?? 0) * UNITS_PER_PX)));
  const widths = tableColumnWidths(columnWidths, TABLE_ROOM, zoom);
  const scale = tableScale(columnWidths, TABLE_ROOM, zoom);
  const textHeight = Math.max(MIN_TEXT_HEIGHT, Math.floor(TEXT_HEIGHT * scale));
  const rowsXml = rows.map((cells, row) => {
    const isHeader = row < headerRows;
    const cellsXml = cells.map((cell) => {
      const width = sumOf(widths.slice(cell.column, cell.column + cell.colSpan));
      const height = sumOf(heights.slice(row, row + cell.rowSpan));
      return cellXml(cell, { row, width, height, isHeader, headerColumns, textHeight, scale }, surroundings);
    });
    return element('hp:tr', {}, ...cellsXml);
  });
  /** Such a row must be split, or its end would be cut off. */
  const mayFillPage = ({ runs, column, colSpan }: FlowTable['rows'][number][number]) => {
    const width = sumOf(widths.slice(column, column + colSpan)) - 2 * CELL_MARGIN * scale;
    const lines = runs
      .flatMap(({ text }) => text.split('\n'))
      .map((line) => Math.ceil((line.length * textHeight) / width));
    return runs.some(({ picture }) => picture) || sumOf(lines) * LINE_HEIGHT > MAX_KEPT_HEIGHT;
  };
  const borderFill = surroundings.shapes.fillId(ALL_SIDES);
  return element(
    'hp:tbl',
    {
      id: surroundings.nextObjectId(),
      zOrder: 0,
      numberingType: 'TABLE',
      textWrap: 'TOP_AND_BOTTOM',
      textFlow: 'BOTH_SIDES',
      lock: 0,
      dropcapstyle: 'None',
      // "TABLE" keeps each row on one page.
      pageBreak: Math.max(...heights) > MAX_KEPT_HEIGHT || rows.flat().some(mayFillPage) ? 'CELL' : 'TABLE',
      repeatHeader: Number(headerRows > 0),
      rowCnt: rows.length,
      colCnt: widths.length,
      cellSpacing: 0,
      borderFillIDRef: borderFill,
      noAdjust: 0,
    },
    sizeXml(sumOf(widths), sumOf(heights)),
    positionXml({ treatAsChar: 0, horzRelTo: 'COLUMN' }),
    marginXml('hp:outMargin', 283, 283),
    marginXml('hp:inMargin', Math.round(CELL_MARGIN * scale), 141),
    ...rowsXml,
  );
}

export function sizeXml(width: number, height: number): string {
  return element('hp:sz', { width, widthRelTo: 'ABSOLUTE', height, heightRelTo: 'ABSOLUTE', protect: 0 });
}

export function positionXml({ treatAsChar, horzRelTo }: { treatAsChar: number; horzRelTo: string }): string {
  return element('hp:pos', {
    treatAsChar,
    affectLSpacing: 0,
    flowWithText: 1,
    allowOverlap: 0,
    holdAnchorAndSO: 0,
    vertRelTo: 'PARA',
    horzRelTo,
    vertAlign: 'TOP',
    horzAlign: 'LEFT',
    vertOffset: 0,
    horzOffset: 0,
  });
}

export function marginXml(name: string, sides: number, ends: number): string {
  return element(name, { left: sides, right: sides, top: ends, bottom: ends });
}

function linesOf({ borders = {} }: Pick<FlowTableCell, 'borders'>): Partial<BorderFill> {
  const lines = { default: true, none: false, thick: 'thick', dotted: 'dotted' } as const;
  return Object.fromEntries(Object.entries(borders).map(([side, kind]) => [side, lines[kind]]));
}

function cellXml(
  cell: FlowTable['rows'][number][number],
  { row, width, height, isHeader, headerColumns, textHeight, scale }: CellSurroundings,
  surroundings: TableSurroundings,
): string {
  const { column, colSpan, rowSpan } = cell;
  const { shapes, nextParagraphId, pictureRun } = surroundings;
  const bold = isHeader || column < headerColumns;
  const fill = cell.background ?? (bold ? HEADER_FILL : null);
  const borderFill = shapes.fillId({ ...ALL_SIDES, ...linesOf(cell), fill });
  const paraId = shapes.paraId({ align: CELL_ALIGN[cell.align] });
  const looks = { height: textHeight, bold, italic: false, color: cell.color };
  const runs = fitPicturesInCell(cell.runs, scale, (width - 2 * CELL_MARGIN * scale) / UNITS_PER_PX).map((run) =>
    run.picture ? pictureRun(run.picture) : hwpxRun(run, looks, shapes),
  );
  const paragraph = element(
    'hp:p',
    { id: nextParagraphId(), paraPrIDRef: paraId, styleIDRef: 0, pageBreak: 0, columnBreak: 0, merged: 0 },
    ...(runs.length > 0 ? runs : [element('hp:run', { charPrIDRef: 0 })]),
  );
  return element(
    'hp:tc',
    {
      name: '',
      header: Number(isHeader),
      hasMargin: 0,
      protect: 0,
      editable: 0,
      dirty: 0,
      borderFillIDRef: borderFill,
    },
    element(
      'hp:subList',
      {
        id: '',
        textDirection: 'HORIZONTAL',
        lineWrap: 'BREAK',
        vertAlign: cell.valign ? CELL_VALIGN[cell.valign] : 'TOP',
        linkListIDRef: 0,
        linkListNextIDRef: 0,
        textWidth: 0,
        textHeight: 0,
        hasTextRef: 0,
        hasNumRef: 0,
      },
      paragraph,
    ),
    element('hp:cellAddr', { colAddr: column, rowAddr: row }),
    element('hp:cellSpan', { colSpan, rowSpan }),
    element('hp:cellSz', { width, height }),
    marginXml('hp:cellMargin', 0, 0),
  );
}

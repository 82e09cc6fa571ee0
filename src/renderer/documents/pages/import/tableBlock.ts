/** Converts tables of Word and Hangul files to tables of a page. */
import type { PageBlock } from '../../../../shared/pages/pageBlocks.ts';
import { CELL_BORDERS_PROP, serializeBorderGrid } from '../../../../shared/pages/pageCellBorders.ts';
import { PAGE_CELL_FORMAT_PROP, serializeCellFormats } from '../../../../shared/pages/pageCellFormats.ts';
import { PAGE_ROW_HEIGHTS_PROP, serializeRowHeights } from '../../../../shared/pages/pageRowHeights.ts';
import { withRoomForWords } from './columnWidths.ts';
import {
  commonSize,
  entriesOfParagraph,
  type ImportedEntry,
  inlineItems,
  type LinePiece,
  type ParagraphForm,
  type Piece,
  plainText,
} from './documentPieces.ts';
import { linePiecesOf } from './linePieces.ts';

export interface CellText {
  /** The pieces of each paragraph. */
  paragraphs: (readonly Piece[])[];
  alignment: unknown;
}

export interface ImportedCell extends CellText {
  /** The first column of the cell. */
  column: number;
  colspan: number;
  rowspan: number;
  verticalAlignment: 'top' | 'middle' | 'bottom';
  backgroundColor: string | null;
  /** A letter for each side, as in the borders of a page: "----" is a cell with ordinary lines. */
  borders: string;
}

export interface ImportedRow {
  cells: ImportedCell[];
  /** In pixels, 0 if unknown. */
  height: number;
}

export interface ImportedTable {
  rows: ImportedRow[];
  headerRows: number;
  /** In pixels, 0 if unknown. */
  columnWidths: number[];
}

const CELL_CODES = { top: null, middle: 'm', bottom: 'b' };

/** All rows of a page are at least as high. */
const MIN_ROW_HEIGHT = 34;

export function tableEntry({ rows, headerRows, columnWidths }: ImportedTable): ImportedEntry[] {
  const filled = rows.filter(({ cells }) => cells.length > 0);
  if (filled.length === 0) return [];
  const content = contentOfFrame(filled);
  if (content) return content;
  const formats = filled.map(({ cells }) => cells.map(({ verticalAlignment }) => CELL_CODES[verticalAlignment]));
  const borders = filled.map(({ cells }) => cells.map((cell) => (cell.borders === '----' ? null : cell.borders)));
  const heights = filled.map(({ height }) => (height > MIN_ROW_HEIGHT ? height : null));
  const widths = withRoomForWords(columnWidths, (column) =>
    filled.flatMap(({ cells }) => cells.filter((cell) => cell.column === column && cell.colspan === 1).map(textOfCell)),
  );
  const tableContent = {
    type: 'tableContent',
    columnWidths: widths.map((width) => (width > 0 ? Math.round(width) : null)),
    headerRows: Math.min(headerRows, filled.length),
    rows: filled.map(({ cells }) => ({ cells: cells.map(cellBlock) })),
  };
  const block: PageBlock = {
    type: 'table',
    props: {
      [PAGE_CELL_FORMAT_PROP]: serializeCellFormats(formats),
      [CELL_BORDERS_PROP]: serializeBorderGrid(borders),
      [PAGE_ROW_HEIGHTS_PROP]: serializeRowHeights(heights),
    },
    content: tableContent,
  };
  return [titleEntry(filled, block) ?? { block }];
}

/**
 * Some forms consist of one large frame that contains all their tables. A cell can't contain tables, so the frame is
 * left out. Returns null for other tables.
 */
function contentOfFrame(rows: readonly ImportedRow[]): ImportedEntry[] | null {
  const [cell, ...others] = rows.flatMap((row) => row.cells);
  if (!cell || others.length > 0) return null;
  const hasTable = cell.paragraphs
    .flat()
    .some((piece) => piece.kind === 'blocks' && piece.entries.some(({ block }) => block.type === 'table'));
  if (!hasTable) return null;
  return cell.paragraphs.flatMap((pieces) => entriesOfParagraph(pieces, { type: 'paragraph', props: {} }));
}

/** Many documents have their title in a frame. Cells have only one font size, so it would look like any other text. */
function titleEntry(rows: readonly ImportedRow[], frame: PageBlock): ImportedEntry | null {
  const cells = rows.flatMap((row) => row.cells);
  if (cells.length > rows.length) return null;
  const [title, ...others] = cells.filter(({ paragraphs }) =>
    linesOf(paragraphs).some((piece) => piece.kind === 'picture' || piece.text.trim()),
  );
  if (!title || others.length > 0) return null;
  const line = linesOf(title.paragraphs);
  const props = alignmentOf(title);
  return { block: { type: 'paragraph', props, content: inlineItems(line) }, size: commonSize(line), frame };
}

function textOfCell({ paragraphs }: ImportedCell): string {
  return linesOf(paragraphs)
    .map((piece) => (piece.kind === 'text' ? piece.text : ' '))
    .join('');
}

function cellBlock(cell: ImportedCell): object {
  const { paragraphs, colspan, rowspan, backgroundColor } = cell;
  return {
    type: 'tableCell',
    props: { colspan, rowspan, ...alignmentOf(cell), ...(backgroundColor && { backgroundColor }) },
    content: inlineItems(linesOf(paragraphs)),
  };
}

function alignmentOf({ alignment }: ImportedCell): { textAlignment?: string } {
  return typeof alignment === 'string' ? { textAlignment: alignment } : {};
}

/** Joins the paragraphs of a cell into one text with line breaks. */
function linesOf(paragraphs: readonly (readonly Piece[])[]): LinePiece[] {
  const lines = paragraphs.map((pieces) =>
    pieces.flatMap((piece) => {
      if (piece.kind === 'picture' && piece.caption) return [piece, plainText(`\n${piece.caption}`)];
      if (piece.kind === 'text' || piece.kind === 'picture') return piece;
      return piece.kind === 'blocks' ? linePiecesOf(piece.entries.map(({ block }) => block)) : [];
    }),
  );
  while (lines.length > 1 && lines.at(-1)?.length === 0) lines.pop();
  return lines.flatMap((line, index) => (index > 0 ? [plainText('\n'), ...line] : line));
}

/** Cells of a page can't contain lists, so bullets and numbers are added as text. */
export function cellTextOf(
  paragraphs: readonly { form: Pick<ParagraphForm, 'list' | 'props'>; pieces: readonly Piece[] }[],
): CellText {
  // Empty lines often have another alignment than the text below.
  const { form } = paragraphs.find(({ pieces }) => pieces.length > 0) ?? paragraphs[0] ?? {};
  return {
    paragraphs: paragraphs.map(({ form: { list }, pieces }) =>
      list ? [plainText(`${list.number?.text ?? '•'} `), ...pieces] : pieces,
    ),
    alignment: form?.props.textAlignment,
  };
}

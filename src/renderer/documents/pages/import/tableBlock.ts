/** Converts tables of Word and Hangul files to tables of a page. */
import type { PageBlock } from '../../../../shared/pages/pageBlocks.ts';
import { PAGE_CELL_FORMAT_PROP, serializeCellFormats } from '../../../../shared/pages/pageCellFormats.ts';
import {
  type ImportedEntry,
  inlineItems,
  type ListPlace,
  type PicturePiece,
  type Piece,
  type TextPiece,
} from './documentPieces.ts';
import { plainTextOf } from './finishBlocks.ts';

export interface ImportedCell {
  /** The pieces of each paragraph. */
  paragraphs: (readonly Piece[])[];
  colspan: number;
  rowspan: number;
  alignment: string | undefined;
  verticalAlignment: 'top' | 'middle' | 'bottom';
  backgroundColor: string | null;
}

export interface ImportedTable {
  rows: ImportedCell[][];
  headerRows: number;
  /** In pixels. */
  columnWidths: number[];
}

const CELL_CODES = { top: null, middle: 'm', bottom: 'b' };

export function tableEntry({ rows, headerRows, columnWidths }: ImportedTable): ImportedEntry[] {
  const filled = rows.filter((cells) => cells.length > 0);
  if (filled.length === 0) return [];
  const formats = filled.map((cells) => cells.map(({ verticalAlignment }) => CELL_CODES[verticalAlignment]));
  const content = {
    type: 'tableContent',
    columnWidths: columnWidths.map((width) => (width > 0 ? Math.round(width) : null)),
    headerRows: Math.min(headerRows, filled.length),
    rows: filled.map((cells) => ({ cells: cells.map(cellBlock) })),
  };
  const block: PageBlock = {
    type: 'table',
    props: { [PAGE_CELL_FORMAT_PROP]: serializeCellFormats(formats) },
    content,
  };
  return [{ block }];
}

function cellBlock({ paragraphs, colspan, rowspan, alignment, backgroundColor }: ImportedCell): object {
  return {
    type: 'tableCell',
    props: {
      colspan,
      rowspan,
      ...(alignment && { textAlignment: alignment }),
      ...(backgroundColor && { backgroundColor }),
    },
    content: inlineItems(linesOf(paragraphs)),
  };
}

/** Joins the paragraphs of a cell into one text with line breaks. */
function linesOf(paragraphs: readonly (readonly Piece[])[]): (TextPiece | PicturePiece)[] {
  const lines = paragraphs.map((pieces) =>
    pieces.flatMap((piece) => {
      if (piece.kind === 'text' || piece.kind === 'picture') return piece;
      return piece.kind === 'blocks' ? plainText(plainTextOf(piece.entries.map(({ block }) => block))) : [];
    }),
  );
  while (lines.length > 1 && lines.at(-1)?.length === 0) lines.pop();
  return lines.flatMap((line, index) => (index > 0 ? [plainText('\n'), ...line] : line));
}

/** Cells of a page can't contain lists, so bullets and numbers are added as text. */
export function withListMarks(
  paragraphs: readonly { form: { list?: ListPlace }; pieces: readonly Piece[] }[],
): (readonly Piece[])[] {
  let number = 0;
  return paragraphs.map(({ form: { list }, pieces }) => {
    number = list?.isOrdered ? number + 1 : 0;
    return list ? [plainText(list.isOrdered ? `${number}. ` : '• '), ...pieces] : pieces;
  });
}

function plainText(text: string): TextPiece {
  return { kind: 'text', text, styles: {}, href: null, size: null };
}

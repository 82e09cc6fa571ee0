/** Converts blocks to text and images, because table cells and captions of a page can only contain lines. */
import { PAGE_INLINE_IMAGE_TYPE, type PageBlock } from '../../../../shared/pages/pageBlocks.ts';
import { listOf, recordOf } from '../../../../shared/records/looseValues.ts';
import { type LinePiece, plainText } from './documentPieces.ts';

export function linePiecesOf(blocks: readonly PageBlock[]): LinePiece[] {
  const lines = blocks.map(({ type, props, content }) => (type === 'image' ? pictureOf(props) : piecesIn(content)));
  return join(
    lines.filter((line) => line.some((piece) => piece.kind === 'picture' || piece.text)),
    '\n',
  );
}

export function plainTextOf(blocks: readonly PageBlock[]): string {
  return linePiecesOf(blocks)
    .map((piece) => (piece.kind === 'text' ? piece.text : ''))
    .join('');
}

/** Reads the content of a paragraph or a table. */
function piecesIn(content: unknown): LinePiece[] {
  if (Array.isArray(content)) {
    return content.map(recordOf).flatMap(({ type, text, props, content: linked }) => {
      if (type === PAGE_INLINE_IMAGE_TYPE) return pictureOf(props);
      return typeof text === 'string' ? [plainText(text)] : piecesIn(linked);
    });
  }
  const rows = listOf(recordOf(content).rows).map((row) => listOf(recordOf(row).cells));
  return join(
    rows.map((cells) =>
      join(
        cells.map((cell) => piecesIn(recordOf(cell).content)),
        '\t',
      ),
    ),
    '\n',
  );
}

function pictureOf(props: unknown): LinePiece[] {
  const { importedImage, previewWidth, caption } = recordOf(props);
  const width = Number(previewWidth) || 0;
  return [
    { kind: 'picture', image: Number(importedImage), width, height: 0, isFloating: false },
    ...(caption ? [plainText(`\n${caption}`)] : []),
  ];
}

function join(parts: readonly LinePiece[][], separator: string): LinePiece[] {
  return parts.flatMap((part, index) => (index > 0 ? [plainText(separator), ...part] : part));
}

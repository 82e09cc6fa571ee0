/** The common format for Word and Hangul files: pieces of paragraphs, which are converted to blocks of a page. */
import type { PageBlock } from '../../../../shared/pages/pageBlocks.ts';
import { PAGE_INLINE_IMAGE_TYPE } from '../../../../shared/pages/pageBlocks.ts';
import type { ImageView } from './imageView.ts';
import type { ListNumber } from './listNumbers.ts';

/** An image that has to be stored. `importedImage` contains its index wherever it is shown. */
export interface ImportedImage {
  name: string;
  bytes: Uint8Array<ArrayBuffer>;
  /** Only if the document shows a part of the image, or rotates it. */
  view?: ImageView;
}

/** What a page can't show. */
export type OmissionKind =
  ('image' | 'chart' | 'diagram' | 'drawing' | 'video' | 'object') | ('formField' | 'comment' | 'headerFooter');

export interface ImportedDocument {
  blocks: PageBlock[];
  images: ImportedImage[];
  /** An entry for each object that is missing on the page. Tell the user about them. */
  omissions: OmissionKind[];
}

export interface TextStyles {
  bold?: true;
  italic?: true;
  underline?: true;
  strike?: true;
  textColor?: string;
  backgroundColor?: string;
}

export interface TextPiece {
  kind: 'text';
  text: string;
  styles: TextStyles;
  href: string | null;
  /** The font size in points. */
  size: number | null;
}

export interface PicturePiece {
  kind: 'picture';
  image: number;
  /** In pixels, 0 if unknown. */
  width: number;
  height: number;
  /** True if it is positioned outside the line. These pictures follow the text of their paragraph. */
  isFloating: boolean;
  caption?: string;
}

export type LinePiece = TextPiece | PicturePiece;

/** `blocks` are tables and text boxes, which a file can contain within a line. */
export type Piece = LinePiece | { kind: 'pageBreak' } | { kind: 'blocks'; entries: ImportedEntry[] };

export interface ListPlace {
  level: number;
  /** Null for a bullet. */
  number: ListNumber | null;
}

export interface ImportedEntry {
  block: PageBlock;
  list?: ListPlace;
  /** The font size, if all of the text has the same. */
  size?: number | null;
  /** Only for a text in a frame: the table that shows the frame. It is used unless the text is a heading. */
  frame?: PageBlock;
}

export interface ParagraphForm {
  type: string;
  props: Record<string, string | number>;
  list?: ListPlace;
}

/** In pixels. Higher images get their own block. */
const INLINE_HEIGHT = 64;
/** Beside a text, for example a seal of 25 mm. */
const INLINE_HEIGHT_BESIDE_TEXT = 100;
/** The number of characters in an empty line for a signature. */
const BLANK_LENGTH = 20;

/** Splits a paragraph into several blocks if it contains images, tables or page breaks. */
export function entriesOfParagraph(given: readonly Piece[], form: ParagraphForm): ImportedEntry[] {
  const entries: ImportedEntry[] = [];
  const floating: ImportedEntry[] = [];
  let line: LinePiece[] = [];
  let { type, list } = form;
  let pieces = given;
  if (type === 'heading') {
    // Headings of a page have no numbers, so they become a part of the text.
    if (list?.number) pieces = [plainText(`${list.number.text} `), ...given];
    list = undefined;
  }
  const hasText = given.some((piece) => piece.kind === 'text' && piece.text.trim());
  const endLine = () => {
    const hasContent = line.some((piece) => piece.kind === 'picture' || piece.text.trim());
    if (hasContent) {
      const { props } = form;
      entries.push({
        block: { type, props, content: inlineItems(line) },
        size: commonSize(line),
        ...(list && { list }),
      });
      // Text after an image in a list item belongs to the item, but must not get another bullet.
      if (list) [type, list] = ['paragraph', undefined];
    }
    line = [];
  };
  for (const piece of pieces) {
    if (piece.kind === 'text') line.push(piece);
    else if (piece.kind === 'picture' && isInline(piece, hasText)) line.push(piece);
    else if (piece.kind === 'picture' && piece.isFloating) floating.push({ block: imageBlock(piece, form) });
    else {
      endLine();
      if (piece.kind === 'picture') entries.push({ block: imageBlock(piece, form) });
      else if (piece.kind === 'pageBreak') entries.push({ block: { type: 'pageBreak' } });
      else entries.push(...piece.entries);
    }
  }
  endLine();
  entries.push(...floating);
  if (entries.length > 0) return entries;
  // An empty list item has a number, too. Without it, the following ones would be numbered differently.
  const block = { type: list ? type : 'paragraph', props: form.props, content: [] };
  return [list ? { block, list } : { block }];
}

function isInline({ height, caption, isFloating }: PicturePiece, hasText: boolean): boolean {
  const limit = hasText ? INLINE_HEIGHT_BESIDE_TEXT : isFloating ? 0 : INLINE_HEIGHT;
  return height > 0 && height <= limit && !caption;
}

function imageBlock({ image, width, caption }: PicturePiece, { props }: ParagraphForm): PageBlock {
  const { textAlignment } = props;
  return {
    type: 'image',
    props: {
      url: '',
      importedImage: image,
      ...(width > 0 && { previewWidth: Math.round(width) }),
      ...(caption && { caption }),
      ...((textAlignment === 'center' || textAlignment === 'right') && { textAlignment }),
    },
  };
}

/** Merges neighboring texts with the same style. Office programs split texts, for example at every spell check. */
export function inlineItems(line: readonly LinePiece[]): object[] {
  const items: object[] = [];
  let last: { key: string; item: { text: string } } | undefined;
  for (const piece of line) {
    if (piece.kind === 'picture') {
      const props = { url: '', importedImage: piece.image, previewWidth: Math.round(piece.width) || 16 };
      items.push({ type: PAGE_INLINE_IMAGE_TYPE, props });
      last = undefined;
      continue;
    }
    const { text, styles, href } = piece;
    const key = JSON.stringify([href, styles]);
    if (last?.key === key) {
      last.item.text += text;
      continue;
    }
    const item = { type: 'text', text, styles };
    items.push(href ? { type: 'link', href, content: [item] } : item);
    last = { key, item };
  }
  return items;
}

/** Pages show no line along a tab. Contracts have such lines for signatures. */
export function tabText({ hasLine = false, isUnderlined = false }): string {
  if (isUnderlined) return '\u00a0'.repeat(BLANK_LENGTH);
  return hasLine ? '_'.repeat(BLANK_LENGTH) : '\t';
}

export function plainText(text: string): TextPiece {
  return { kind: 'text', text, styles: {}, href: null, size: null };
}

export function commonSize(line: readonly LinePiece[]): number | null {
  const sizes = new Set(
    line.flatMap((piece) => (piece.kind === 'text' && piece.size && piece.text.trim() ? [piece.size] : [])),
  );
  return sizes.size === 1 ? ([...sizes][0] ?? null) : null;
}

/** Returns null for addresses that the program does not open in the browser. */
export function linkAddress(address: string | null | undefined): string | null {
  const url = URL.parse(address ?? '');
  return url && ['http:', 'https:', 'mailto:'].includes(url.protocol) ? url.href : null;
}

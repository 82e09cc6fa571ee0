/**
 * Converts the nested blocks of a page into a flat list in reading order, as word processors need it. List numbers and
 * bullets become text, so that Word and Hangul show the same ones.
 */

import { codedError } from '../../../src/shared/errors/codedError.ts';
import { PAGE_INLINE_IMAGE_TYPE, type PageBlock } from '../../../src/shared/pages/pageBlocks.ts';
import {
  type BorderKind,
  CELL_BORDERS_PROP,
  cellBordersOf,
  parseBorderGrid,
} from '../../../src/shared/pages/pageCellBorders.ts';
import { darkCellFill } from '../../../src/shared/pages/pageCellFills.ts';
import { cellFormatOf, PAGE_CELL_FORMAT_PROP, parseCellFormats } from '../../../src/shared/pages/pageCellFormats.ts';
import { PAGE_ROW_HEIGHTS_PROP, parseRowHeights, type RowHeights } from '../../../src/shared/pages/pageRowHeights.ts';
import {
  PAGE_SPACING_PROP,
  type PageSpacing,
  parsePageSpacing,
} from '../../../src/shared/pages/pageSpacingContract.ts';
import { PAGE_TABLE_ZOOM_PROP, pageTableZoomOf } from '../../../src/shared/pages/pageTableZoom.ts';
import {
  finiteNumberOf,
  isRecord,
  type LooseRecord,
  listOf,
  recordOf,
  textOf,
} from '../../../src/shared/records/looseValues.ts';
import { isSafeLink } from '../../../src/shared/records/safeLinks.ts';
import type { VettedPicture } from './pictureInfo.ts';
import { type CellPlace, placeCells } from './tableCells.ts';

export type FlowAlign = 'left' | 'center' | 'right' | 'justify';
export type FlowRole = 'body' | 'heading1' | 'heading2' | 'heading3' | 'quote' | 'callout';

/** Colors are six upper-case hexadecimal digits, or null. */
export interface FlowRun {
  text: string;
  bold: boolean;
  italic: boolean;
  underline: boolean;
  strike: boolean;
  color: string | null;
  background: string | null;
  /** The address, if the text is a link. */
  href?: string;
  /** A picture within the line, such as a seal. The text is empty then. */
  picture?: Omit<FlowPicture, 'type'>;
}

export interface FlowCell {
  align: FlowAlign;
  color: string | null;
  background: string | null;
  runs: FlowRun[];
}

export interface FlowParagraph extends FlowCell {
  type: 'paragraph';
  role: FlowRole;
  /** Number of indent levels. */
  indent: number;
  /** Number, bullet or checkbox of a list item. */
  prefix: string | null;
  /** The paragraph's own indent in points. `first` is relative to `left`, and negative for a hanging indent. */
  margin?: Pick<PageSpacing, 'left' | 'first'>;
}

export interface FlowTableCell extends FlowCell {
  /** Missing if the cell has the lines of the table. */
  borders?: Readonly<Partial<Record<'top' | 'right' | 'bottom' | 'left', BorderKind>>>;
  valign?: 'middle' | 'bottom';
}

export interface FlowTable {
  type: 'table';
  headerRows: number;
  /** The number of columns that look like headers; missing if there are none. */
  headerColumns?: number;
  /** The number of rows at the end that stay on one page, such as totals; missing if there are none. */
  footerRows?: number;
  /** In screen pixels; null if not set. */
  columnWidths: (number | null)[];
  /** In screen pixels; null if the text determines the height. */
  rowHeights?: RowHeights;
  /** The size of the table compared to other text. */
  zoom?: number;
  /** Each row lists only the cells that begin in it, by column. */
  rows: (FlowTableCell & CellPlace)[][];
}

export interface FlowPicture {
  type: 'picture';
  picture: VettedPicture;
  /** In screen pixels; 0 if not set. */
  width: number;
}

export type FlowItem = FlowParagraph | FlowTable | FlowPicture | { type: 'divider' } | { type: 'pageBreak' };

/** The page editor's colors by name. */
export const TEXT_COLORS: Readonly<Record<string, string>> = Object.freeze({
  gray: '9B9A97',
  brown: '64473A',
  red: 'E03E3E',
  orange: 'D9730D',
  yellow: 'DFAB01',
  green: '4D6461',
  blue: '0B6E99',
  purple: '6940A5',
  pink: 'AD1A72',
});

export const BACKGROUND_COLORS: Readonly<Record<string, string>> = Object.freeze({
  gray: 'EBECED',
  brown: 'E9E5E3',
  red: 'FBE4E4',
  orange: 'F6E9D9',
  yellow: 'FBF3DB',
  green: 'DDEDEA',
  blue: 'DDEBF1',
  purple: 'EAE4F2',
  pink: 'F4DFEB',
});

const LINK_COLOR = '0563C1';
const WHITE = 'FFFFFF';
const ALIGNMENTS = ['left', 'center', 'right', 'justify'] as const;
const CALLOUT_BACKGROUND = new Map<unknown, string | undefined>([
  ['info', BACKGROUND_COLORS.blue],
  ['tip', BACKGROUND_COLORS.green],
  ['warning', BACKGROUND_COLORS.yellow],
]);
/** One bullet per depth. Deeper lists start over with the first. */
const BULLETS = ['•', '◦', '▪', '▫'];
const HEADINGS = ['heading1', 'heading2', 'heading3'] as const;

type Pictures = ReadonlyMap<unknown, VettedPicture>;

export function pageFlow(
  blocks: readonly PageBlock[],
  { pictures = new Map() }: { pictures?: Pictures } = {},
): FlowItem[] {
  const flow = flowOf(blocks, { depth: 0, isInListItem: false }, pictures);
  // The editor keeps an empty paragraph at the end of every page.
  while (flow.length > 1 && isEmptyParagraph(flow.at(-1))) flow.pop();
  return flow;
}

interface BlockPlace {
  depth: number;
  isInListItem: boolean;
}

function flowOf(blocks: readonly PageBlock[], place: BlockPlace, pictures: Pictures): FlowItem[] {
  let number = 0;
  return blocks.flatMap((block) => {
    const picture = block.type === 'image' ? pictures.get(block.id) : undefined;
    number = listNumberOf(block, number);
    const items = picture ? pictureItems(picture, recordOf(block.props)) : [itemOf(block, place, number, pictures)];
    const below = { depth: place.depth + 1, isInListItem: block.type.endsWith('ListItem') };
    return [...items, ...flowOf(block.children ?? [], below, pictures)];
  });
}

/** Returns 0 for other blocks. A list that continues after a paragraph or an image can start with a higher number. */
function listNumberOf({ type, props }: PageBlock, last: number): number {
  if (type !== 'numberedListItem') return 0;
  return last > 0 ? last + 1 : finiteNumberOf(recordOf(props).start) || 1;
}

function itemOf(block: PageBlock, { depth, isInListItem }: BlockPlace, number: number, pictures: Pictures): FlowItem {
  const props = recordOf(block.props);
  const paragraph = (more: Partial<FlowParagraph>) => paragraphOf(block, more, pictures);
  const listItem = (prefix: string) => paragraph({ indent: depth + 1, prefix });
  switch (block.type) {
    case 'heading':
      return paragraph({ role: HEADINGS[Math.min(3, finiteNumberOf(props.level) || 1) - 1] ?? 'heading1' });
    case 'paragraph':
      // In a list item, it starts below the text of the item, not below its number.
      return paragraph({ indent: depth + Number(isInListItem), ...marginOf(props) });
    case 'bulletListItem':
      return listItem(BULLETS[depth % BULLETS.length] ?? '•');
    case 'numberedListItem':
      return listItem(`${number}.`);
    case 'checkListItem':
      return listItem(props.checked ? '☑' : '☐');
    case 'quote':
      return paragraph({ role: 'quote', indent: 1 });
    case 'callout': {
      const background = CALLOUT_BACKGROUND.get(props.tone) ?? BACKGROUND_COLORS.blue ?? null;
      return paragraph({ role: 'callout', background });
    }
    case 'table':
      return tableItem(recordOf(block.content), props, pictures);
    case 'divider':
    case 'pageBreak':
      return { type: block.type };
    default:
      // Fail instead of writing a file that lacks a part of the page.
      throw codedError('office_page_block_unsupported');
  }
}

function paragraphOf(block: PageBlock, more: Partial<FlowParagraph>, pictures: Pictures): FlowParagraph {
  const looks = cellOf(block.props, block.content, pictures);
  return { type: 'paragraph', role: 'body', indent: 0, prefix: null, ...looks, ...more };
}

/** Contracts need it: the lines of an article start below its text, not below its number. */
function marginOf(props: LooseRecord): Pick<FlowParagraph, 'margin'> {
  const { left, first } = parsePageSpacing(props[PAGE_SPACING_PROP]);
  return left || first ? { margin: { left, first } } : {};
}

function tableItem(content: LooseRecord, props: LooseRecord, pictures: Pictures): FlowTable {
  const { rows: given, headerRows, headerCols, footerRows, columnWidths } = content;
  const borders = parseBorderGrid(props[CELL_BORDERS_PROP]);
  const formats = parseCellFormats(props[PAGE_CELL_FORMAT_PROP]);
  const cells = listOf(given).map((row, rowIndex) =>
    listOf(recordOf(row).cells).map((cell, index) => {
      const lines = cellBordersOf(borders[rowIndex]?.[index]);
      const { valign } = cellFormatOf(formats[rowIndex]?.[index]);
      const looks = { ...(lines && { borders: lines }), ...(valign !== 'top' && { valign }) };
      return { cell: { ...tableCell(cell, pictures), ...looks }, props: recordOf(recordOf(cell).props) };
    }),
  );
  const { columns, rows } = placeCells(cells, () => tableCell(null, pictures));
  const zoom = pageTableZoomOf(props[PAGE_TABLE_ZOOM_PROP]);
  const rowHeights = parseRowHeights(props[PAGE_ROW_HEIGHTS_PROP]).map((height) => height && height * zoom);
  return {
    type: 'table',
    headerRows: Number.isInteger(headerRows) ? (headerRows as number) : 0,
    ...(typeof headerCols === 'number' && headerCols > 0 && { headerColumns: headerCols }),
    ...(typeof footerRows === 'number' && { footerRows }),
    columnWidths: Array.from({ length: columns }, (_, column) => {
      const width = listOf(columnWidths)[column];
      return typeof width === 'number' && Number.isFinite(width) && width > 0 ? width : null;
    }),
    ...(rowHeights.length > 0 && { rowHeights }),
    ...(zoom !== 1 && { zoom }),
    rows,
  };
}

/** Expects a record: callers convert cells that are plain lists. */
function tableCell(cell: unknown, pictures: Pictures): FlowTableCell {
  const { props, content } = recordOf(cell);
  const looks = cellOf(props, content, pictures);
  const fill = darkCellFill(recordOf(props).backgroundColor);
  return fill ? { ...looks, background: fill.slice(1).toUpperCase(), color: looks.color ?? WHITE } : looks;
}

function pictureItems(picture: VettedPicture, { previewWidth, caption }: LooseRecord): FlowItem[] {
  const item: FlowItem = { type: 'picture', picture, width: finiteNumberOf(previewWidth) ?? 0 };
  const text = textOf(caption);
  if (!text) return [item];
  const content = [{ type: 'text', text }];
  return [item, paragraphOf({ type: 'paragraph', props: { textAlignment: 'center' }, content }, {}, new Map())];
}

function cellOf(props: unknown, content: unknown, pictures: Pictures): FlowCell {
  const { textAlignment, textColor, backgroundColor } = recordOf(props);
  return {
    align: ALIGNMENTS.find((known) => known === textAlignment) ?? 'left',
    color: colorOf(TEXT_COLORS, textColor),
    background: colorOf(BACKGROUND_COLORS, backgroundColor),
    runs: runsOf(content, pictures),
  };
}

function runsOf(content: unknown, pictures: Pictures): FlowRun[] {
  return listOf(content).flatMap((item) => {
    if (!isRecord(item)) return [];
    if (item.type === PAGE_INLINE_IMAGE_TYPE) {
      const { id, previewWidth } = recordOf(item.props);
      const picture = pictures.get(id);
      return picture ? { ...runOf('', {}), picture: { picture, width: finiteNumberOf(previewWidth) ?? 0 } } : [];
    }
    if (item.type === 'link') return runsOf(item.content, pictures).map((run) => linked(run, textOf(item.href)));
    return item.type === 'text' && typeof item.text === 'string' && item.text ? runOf(item.text, item.styles) : [];
  });
}

/** Office programs open any address on a click, so only those of web pages and emails are written. */
function linked(run: FlowRun, address: string): FlowRun {
  return isSafeLink(address) ? { ...run, href: address, underline: true, color: run.color ?? LINK_COLOR } : run;
}

function runOf(text: string, styles: unknown): FlowRun {
  const { bold, italic, underline, strike, textColor, backgroundColor } = recordOf(styles);
  return {
    text,
    bold: bold === true,
    italic: italic === true,
    underline: underline === true,
    strike: strike === true,
    color: colorOf(TEXT_COLORS, textColor),
    background: colorOf(BACKGROUND_COLORS, backgroundColor),
  };
}

function colorOf(palette: Readonly<Record<string, string>>, name: unknown): string | null {
  return typeof name === 'string' && Object.hasOwn(palette, name) ? (palette[name] ?? null) : null;
}

function isEmptyParagraph(item: FlowItem | undefined): boolean {
  return item?.type === 'paragraph' && item.runs.length === 0 && item.prefix === null;
}

/** Arranges photos, captions and small tables that were copied together, so that each photo keeps its caption. */
import type { BoardNode, Point, Size } from '../../../../shared/board/model.ts';
import { EMPTY_CELL, newTableSize } from '../../../../shared/board/table/tableModel.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { createScene } from '../../../board/canvas/scene.ts';
import { type CopiedPart, copiedParts, partsWithMarkedPhotos } from '../../../board/clipboard/copiedParts.ts';
import { readFullImages } from '../../../board/clipboard/readTransfer.ts';
import { plainTextOf } from '../../../board/text/sanitizeBoardHtml.ts';
import { sizeOfNewText } from '../../../board/text/sizeOfNewText.ts';
import type { CopiedFromBoard } from '../../../project/pictures/copiedFromBoard.ts';
import { markScaleOf } from '../objects/style.ts';
import { createTableObject } from '../objects/table.ts';
import { MIN_TABLE_TEXT } from '../tools/drawingTools.ts';
import { boardScaleOn } from './boardObjects.ts';
import { tableWithRoom } from './photosInCells.ts';

/** In board units, like everything that is copied from boards. */
const IMAGE = { width: 320, height: 240 };
const GAP = 24;
const LINE = 32;
/** About as tall as its photo. Longer texts belong to an article, and would make everything too small to read. */
const MAX_CAPTION_LENGTH = 300;
/** For the same reason. */
const MAX_TABLE = { width: 2 * IMAGE.width, height: 1.5 * IMAGE.height };
/** Longer captions would need several lines. */
const MAX_LINE_LENGTH = 40;

/** Matches if there is nothing between a heading and the end. */
const TITLE = /<\/h[1-6]>(?:\s|<[^>]*>)*$/i;

type Caption = Exclude<CopiedPart, { kind: 'image' }>;

interface CaptionLook {
  width: number;
  textAlign: 'left' | 'center';
}

/** Returns null unless photos are in tables, or separate several texts and tables that are small enough. */
export function captionedImages(html: string, page: Size): Omit<CopiedFromBoard, 'readHtml'> | null {
  const parts = copiedParts(html);
  const isInTable = parts.some((part) => part.kind === 'image' && part.isInTable);
  const nodes = isInTable ? photosOnTables(partsWithMarkedPhotos(html), page) : besideCaptions(parts, html);
  if (!nodes) return null;
  const images = readFullImages(html);
  const readImages = async () => [...(await images)];
  const text = parts.flatMap((part) => (part.kind === 'image' ? [] : plainTextOf(part.textHtml))).join('\n');
  return {
    ...{ text, strokes: [], cards: [], hasImages: true, isPlain: false, boardId: '' as ProjectId },
    scene: createScene(nodes),
    readImages,
    readImagesById: async () => new Map((await images).map((file, index) => [idOf(index), file])),
  };
}

const idOf = (index: number) => `image_${index}`;

function besideCaptions(parts: readonly CopiedPart[], html: string): BoardNode[] | null {
  const around = captionsAroundImages(parts);
  if (around.filter(({ length }) => length > 0).length < 2 || !around.flat().every(isSmall)) return null;
  return arranged(around, TITLE.test(html.slice(0, html.search(/<img/i))));
}

/**
 * Places everything below each other, and the photos of a table on its cells, because cells only contain text. Returns null
 * if there is too much of it to be readable on the page.
 */
function photosOnTables(copied: readonly CopiedPart[], page: Size): BoardNode[] | null {
  const isTooLarge = (part: CopiedPart) => (part.kind === 'table' ? !part.table.isWhole : isLongText(part));
  if (copied.some(isTooLarge)) return null;
  const parts = copied.map((part) => (part.kind === 'table' ? { ...part, ...tableWithRoom(part.table.table) } : part));
  const textWidth = Math.max(...parts.map((part) => (part.kind === 'table' ? part.size.width : IMAGE.width)));
  const nodes: BoardNode[] = [];
  let [count, top] = [0, 0];
  for (const part of parts) {
    const position = { x: 0, y: top };
    const id = `${part.kind}_${nodes.length}`;
    if (part.kind === 'image') {
      nodes.push(imageNode(idOf(count++), position));
      top += IMAGE.height + GAP;
    } else if (part.kind === 'text') {
      const data = { textHtml: part.textHtml, textStyle: { textAlign: 'left' } };
      const node = { id, type: 'textNode', position, style: { width: textWidth, height: LINE }, data };
      nodes.push(node);
      top += sizeOfNewText(node).height + GAP;
    } else {
      nodes.push({ id, type: 'tableNode', position, style: part.size, data: { table: part.table } });
      for (const { x, y, ...size } of part.photos)
        nodes.push({ ...imageNode(idOf(count++), { x, y: top + y }), style: size });
      top += part.size.height + GAP;
    }
  }
  const { scale } = boardScaleOn(page, { width: textWidth, height: top - GAP });
  return EMPTY_CELL.fontSize * scale < MIN_TABLE_TEXT * markScaleOf(page) ? null : nodes;
}

/** Returns what is before, between and after the photos. So there is one more entry than there are photos. */
function captionsAroundImages(parts: readonly CopiedPart[]): Caption[][] {
  const around: Caption[][] = [[]];
  for (const part of parts) {
    if (part.kind === 'image') around.push([]);
    else around.at(-1)?.push(part);
  }
  return around;
}

function isLongText(part: CopiedPart): boolean {
  return part.kind === 'text' && plainTextOf(part.textHtml).length > MAX_CAPTION_LENGTH;
}

/** Only short lines are centered. Captions beside each other must look the same. */
function alignmentOf(captions: readonly Caption[] = []): CaptionLook['textAlign'] {
  const isShortLine = ({ kind, textHtml }: Caption) => {
    const text = plainTextOf(textHtml);
    return kind === 'table' || (text.length <= MAX_LINE_LENGTH && !text.includes('\n') && !textHtml.includes('<li'));
  };
  return captions.every(isShortLine) ? 'center' : 'left';
}

function isSmall(caption: Caption): boolean {
  if (caption.kind === 'text') return !isLongText(caption);
  const { width, height } = newTableSize(caption.table.table);
  return caption.table.isWhole && width <= MAX_TABLE.width && height <= MAX_TABLE.height;
}

function arranged(around: readonly Caption[][], hasTitle: boolean): BoardNode[] {
  const count = around.length - 1;
  const isFilled = ({ length }: readonly Caption[] = []) => length > 0;
  // With a text at both ends, each text could belong to the photo above or below it, unless the first one is a title.
  const isUnclear = around.every(isFilled) && !hasTitle;
  const columns = isUnclear ? 1 : Math.ceil(Math.sqrt(count));
  const isBelow = isFilled(around.at(-1));
  const tables = around.flat().flatMap((caption) => (caption.kind === 'table' ? caption.table.table : []));
  const columnWidth = Math.max(IMAGE.width, ...tables.map((table) => newTableSize(table).width));
  const nodes: BoardNode[] = [];
  let [top, bottom] = [0, 0];
  const add = (node: BoardNode, height: number): number => {
    nodes.push(node);
    const end = node.position.y + height;
    bottom = Math.max(bottom, end + GAP);
    return end;
  };
  const addCaption = (caption: Caption, position: Point, { width, textAlign }: CaptionLook): number => {
    const id = `${caption.kind}_${nodes.length}`;
    if (caption.kind === 'table') {
      const { table } = caption.table;
      const size = newTableSize(table);
      // Rows with long texts are higher.
      const { height } = createTableObject(table, size);
      const style = { width: size.width, height };
      return add({ id, type: 'tableNode', position, style, data: { table } }, height + GAP);
    }
    const { textHtml } = caption;
    const data = { textHtml, textStyle: { textAlign } };
    const node = { id, type: 'textNode', position, style: { width, height: LINE }, data };
    return add(node, sizeOfNewText(node).height);
  };
  const look = { width: columnWidth, textAlign: alignmentOf(around.slice(isBelow ? 1 : 0).flat()) };
  const addCaptions = (captions: readonly Caption[] = [], { x, y }: Point, ownLook: CaptionLook = look): number =>
    captions.reduce((end, caption) => addCaption(caption, { x, y: end }, ownLook), y);
  if (isBelow) {
    const width = columns * (columnWidth + GAP) - GAP;
    addCaptions(around[0], { x: 0, y: 0 }, { width, textAlign: alignmentOf(around[0]) });
  }
  for (let index = 0; index < count; index += 1) {
    if (index % columns === 0) top = bottom;
    const x = (index % columns) * (columnWidth + GAP);
    const y = isBelow ? top : addCaptions(around[index], { x, y: top });
    const end = add(imageNode(idOf(index), { x, y }), IMAGE.height);
    if (isBelow) addCaptions(around[index + 1], { x, y: isUnclear ? end + GAP : end });
  }
  return nodes;
}

const imageNode = (id: string, position: Point): BoardNode => ({
  ...{ id, type: 'mediaNode', position, style: IMAGE },
  data: { assetId: id },
});

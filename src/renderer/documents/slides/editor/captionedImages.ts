/** Arranges photos and captions that were copied together from a page or website, so that each photo keeps its caption. */
import type { BoardNode, Point } from '../../../../shared/board/model.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { createScene } from '../../../board/canvas/scene.ts';
import { readFullImages, textsAroundImages } from '../../../board/clipboard/readTransfer.ts';
import { plainTextOf } from '../../../board/text/sanitizeBoardHtml.ts';
import { sizeOfNewText } from '../../../board/text/sizeOfNewText.ts';
import type { CopiedFromBoard } from '../../../project/pictures/copiedFromBoard.ts';

/** In board units, like everything that is copied from boards. */
const IMAGE = { width: 320, height: 240 };
const GAP = 24;
const LINE = 32;
/** About as tall as its photo. Longer texts belong to an article, and would make everything too small to read. */
const MAX_CAPTION_LENGTH = 300;

/** Matches if there is nothing between a heading and the end. */
const TITLE = /<\/h[1-6]>(?:\s|<[^>]*>)*$/i;

/** Returns null unless photos separate several texts that are short enough. */
export function captionedImages(html: string): Omit<CopiedFromBoard, 'readHtml'> | null {
  const texts = textsAroundImages(html);
  const words = texts.map(plainTextOf);
  if (words.filter(Boolean).length < 2 || words.some(({ length }) => length > MAX_CAPTION_LENGTH)) return null;
  const images = readFullImages(html);
  const readImages = async () => [...(await images)];
  return {
    ...{ text: words.join('\n'), strokes: [], cards: [], hasImages: true, isPlain: false, boardId: '' as ProjectId },
    scene: createScene(arranged(texts, TITLE.test(html.slice(0, html.search(/<img/i))))),
    readImages,
    readImagesById: async () => new Map((await images).map((file, index) => [idOf(index), file])),
  };
}

const idOf = (index: number) => `image_${index}`;

/** `texts` are those before, between and after the photos. */
function arranged(texts: readonly string[], hasTitle: boolean): BoardNode[] {
  const count = texts.length - 1;
  // With a text at both ends, each text could belong to the photo above or below it, unless the first one is a title.
  const isUnclear = texts.every(Boolean) && !hasTitle;
  const columns = isUnclear ? 1 : Math.ceil(Math.sqrt(count));
  const isBelow = Boolean(texts.at(-1));
  const nodes: BoardNode[] = [];
  let [top, bottom] = [0, 0];
  const add = (node: BoardNode, height: number): number => {
    nodes.push(node);
    const end = node.position.y + height;
    bottom = Math.max(bottom, end + GAP);
    return end;
  };
  const addText = (textHtml: string | undefined, position: Point, width = IMAGE.width): number => {
    if (!textHtml) return position.y;
    const style = { width, height: LINE };
    const node = { id: `text_${nodes.length}`, type: 'textNode', position, style, data: { textHtml } };
    return add(node, sizeOfNewText(node).height);
  };
  if (isBelow) addText(texts[0], { x: 0, y: 0 }, columns * (IMAGE.width + GAP) - GAP);
  for (let index = 0; index < count; index += 1) {
    if (index % columns === 0) top = bottom;
    const x = (index % columns) * (IMAGE.width + GAP);
    const y = isBelow ? top : addText(texts[index], { x, y: top });
    const end = add(imageNode(idOf(index), { x, y }), IMAGE.height);
    if (isBelow) addText(texts[index + 1], { x, y: isUnclear ? end + GAP : end });
  }
  return nodes;
}

const imageNode = (id: string, position: Point): BoardNode => ({
  ...{ id, type: 'mediaNode', position, style: IMAGE },
  data: { assetId: id },
});

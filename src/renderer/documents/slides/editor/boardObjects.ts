/** Converts items that were copied on a board to objects of a page, with the same arrangement and texts. */
import { type FabricObject, Path, type Textbox } from 'fabric';
import { containsPoint, overlaps, type Rect, unionOf } from '../../../../shared/board/geometry/rects.ts';
import type { BoardNode, FlowStroke, Point, Size } from '../../../../shared/board/model.ts';
import { DEFAULT_TEXT_STYLE, SHAPE_DEFAULTS } from '../../../../shared/board/nodes/nodeFactories.ts';
import { SLIDE_DRAFT_FONTS } from '../../../../shared/drawing/slideDraft/slideDraftFormat.ts';
import { finiteNumberOf, textOf } from '../../../../shared/records/looseValues.ts';
import { visibleCharacters } from '../../../../shared/records/texts.ts';
import type { Scene, SceneItem } from '../../../board/canvas/scene.ts';
import { clipToText, isImage, nodeToHtml } from '../../../board/clipboard/boardClip.ts';
import { frameOf } from '../../../board/nodes/frame/frameOf.ts';
import { fillOf, opacityOf } from '../../../board/nodes/nodeData.ts';
import { defaultTextColorOf } from '../../../board/nodes/nodeTraits.ts';
import { shapeOf } from '../../../board/nodes/shape/shapeOf.ts';
import { isOpenShape, lineEnds, type ShapeKind, shapeTextArea } from '../../../board/nodes/shape/shapes.ts';
import { stickerOf } from '../../../board/nodes/sticker/stickerOf.ts';
import { tableOfNode } from '../../../board/nodes/table/tableOfNode.ts';
import { strokeBounds, strokePath } from '../../../board/strokes/flowStrokes.ts';
import { captionColorOf } from '../../../board/text/captionColor.ts';
import { plainTextOf, withListMarkers } from '../../../board/text/sanitizeBoardHtml.ts';
import { textStyleOf } from '../../../board/text/textStyle.ts';
import type { CopiedFromBoard } from '../../../project/pictures/copiedFromBoard.ts';
import { newObjectId } from '../canvas/markupObject.ts';
import { boxOf, freeShifts, moved } from '../objects/geometry.ts';
import { createLineObject } from '../objects/lines.ts';
import { createShape, type Shape } from '../objects/shapes.ts';
import { BOLD, DEFAULT_STYLE, type MarkupStyle, markScaleOf, withAlpha } from '../objects/style.ts';
import { createTableObject } from '../objects/table.ts';
import { createText } from '../tools/drawingTools.ts';

/** Texts of the usual size on a board get the usual size on an A4 page. */
const BOARD_SCALE = DEFAULT_STYLE.fontSize / DEFAULT_TEXT_STYLE.fontSize;

export interface BoardContent {
  scene: Scene;
  /** From bottom to top. Frames are not included, but their titles are. */
  items: readonly SceneItem[];
  strokes: readonly FlowStroke[];
  bounds: Rect;
}

/** On an A4 page, 8 points. Smaller texts could not be read on paper. */
const MIN_FONT_SIZE = 16;
/** The next smaller font size to try, as a part of the last one. */
const SMALLER = 0.8;
/** Around everything, as a part of the shorter side of the page. */
const MARGIN = 0.05;
/** The space above a frame in which the board shows its title. */
const FRAME_TITLE_HEIGHT = 28;
const STICKER_PADDING = 12;

/** Returns null if slides can show nothing of it. */
export function boardContentOf({
  scene,
  strokes,
  cards,
}: Pick<CopiedFromBoard, 'scene' | 'strokes' | 'cards'>): BoardContent | null {
  const others = new Set(cards.filter(isUnknownToSlides));
  const items = scene.items.flatMap((item) => {
    if (others.has(item.node)) return [];
    if (item.node.type !== 'frameNode') return [item];
    const title = { ...item, y: item.y - FRAME_TITLE_HEIGHT, height: FRAME_TITLE_HEIGHT };
    return frameOf(item.node).label ? [title] : [];
  });
  const bounds = unionOf([...items, ...strokes.map(strokeBounds)]);
  return bounds && { scene, items, strokes, bounds };
}

/** `cards` also contain shapes without text, which slides can show. */
export const isUnknownToSlides = ({ type }: BoardNode): boolean => type !== 'shapeNode';

/** Returns the size of a board unit on the page. */
export function boardScaleOn(page: Size, { width, height }: Size): { scale: number; margin: number } {
  const margin = Math.min(page.width, page.height) * MARGIN;
  const fitting = Math.min((page.width - 2 * margin) / width, (page.height - 2 * margin) / height);
  return { scale: Math.min(BOARD_SCALE * markScaleOf(page), fitting), margin };
}

/** Returns whether these are only texts, and some would be too small to read if they kept their arrangement. */
export function isTooSmallText({ items, strokes }: BoardContent, scale: number, markScale: number): boolean {
  const isText = ({ node }: SceneItem) => node.type === 'frameNode' || (node.type === 'textNode' && !fillColorOf(node));
  const isSmall = ({ node }: SceneItem) => textStyleOf(node).fontSize * scale < MIN_FONT_SIZE * markScale;
  return strokes.length === 0 && items.every(isText) && items.some(isSmall);
}

/** Returns the texts in reading order, without the names of cards that slides can't show. */
export function textWithoutCards({ scene, cards }: Pick<CopiedFromBoard, 'scene' | 'cards'>): string {
  return clipToText({ nodes: scene.items.map(({ node }) => node).filter((node) => !cards.includes(node)) });
}

/** Returns the object of a text that was copied alone, in its usual size on a page with this `markScale`. */
export function textCopiedAlone(
  { scene, items, strokes }: BoardContent,
  { markScale, style }: { markScale: number; style: MarkupStyle },
): Textbox | null {
  const [item] = items;
  if (!item || items.length + strokes.length > 1 || item.node.type !== 'textNode' || fillColorOf(item.node))
    return null;
  const scale = BOARD_SCALE * markScale;
  const box = { x: 0, y: 0, width: item.width * scale, height: item.height * scale };
  return textObject(item.node, { box, scale, scene, style });
}

interface BoardPart {
  id: string;
  /** The place on the page. */
  box: Rect;
  /** Empty for images. */
  objects: FabricObject[];
}

/** Returns everything from bottom to top. `start` is the top left corner on the page. */
export function boardParts(
  { scene, items, strokes, bounds }: BoardContent,
  { start, scale, style, page }: { start: Point; scale: number; style: MarkupStyle; page: Size },
): BoardPart[] {
  const onPage = ({ x, y, width, height }: Rect): Rect => ({
    x: start.x + (x - bounds.x) * scale,
    y: start.y + (y - bounds.y) * scale,
    width: width * scale,
    height: height * scale,
  });
  const boxes = items.filter(({ node }) => !isLine(node)).map(onPage);
  const fixed = items.filter(({ node }) => !isTextOnly(node) && !isLine(node)).map(onPage);
  const texts: Rect[] = [];
  const parts = items.map((item) => {
    const box = onPage(item);
    const objects = itemObjects(item.node, { box, scale, scene, style, room: { page, boxes, fixed, texts } });
    if (isTextOnly(item.node)) texts.push(...objects.map(boxOf));
    return { id: item.id, box, objects };
  });
  const lines = strokes.map((stroke) => {
    const box = onPage(strokeBounds(stroke));
    return { id: stroke.id, box, objects: [strokeObject(stroke, box, scale)] };
  });
  return [...parts, ...lines];
}

interface Room {
  page: Size;
  /** The places of all items before texts are enlarged. */
  boxes: readonly Rect[];
  /** The places of photos and other items that aren't texts. */
  fixed: readonly Rect[];
  /** The places of the texts that are already on the page. */
  texts: readonly Rect[];
}

interface ItemPlace {
  box: Rect;
  scale: number;
  scene: Scene;
  style: MarkupStyle;
  /** For texts that are enlarged to be readable. Without it, texts keep their size. */
  room?: Room;
}

const isTextOnly = ({ type }: BoardNode) => type === 'textNode' || type === 'frameNode';
const isLine = (node: BoardNode) => node.type === 'shapeNode' && isOpenShape(shapeOf(node).shape);

function itemObjects(node: BoardNode, place: ItemPlace): FabricObject[] {
  const { box, scale } = place;
  if (isImage(node)) return [];
  const table = node.type === 'tableNode' ? tableOfNode(node) : null;
  const words = table ? null : textObject(node, place);
  // The background of an enlarged text grows with it.
  const background = (words && node.type !== 'shapeNode' && unionOf([box, boxOf(words)])) || box;
  const objects = table
    ? [createTableObject(table, { width: box.width / scale, height: box.height / scale })]
    : shapeObjects(node, background, scale);
  if (table)
    objects[0]?.set({ originX: 'left', originY: 'top', left: box.x, top: box.y, scaleX: scale, scaleY: scale });
  const [shape] = objects;
  if (shape && words) {
    shape.id = newObjectId();
    words.set({ sornLabelOf: shape.id });
  }
  const all = words ? [...objects, words] : objects;
  for (const object of all) object.set({ opacity: object.opacity * opacityOf(node) });
  return all;
}

function strokeObject(stroke: FlowStroke, box: Rect, scale: number): FabricObject {
  const width = (finiteNumberOf(stroke.size) ?? 1) * scale;
  const path = new Path(strokePath(stroke), {
    fill: null,
    stroke: textOf(stroke.color) || DEFAULT_STYLE.color,
    strokeWidth: width,
    strokeUniform: true,
    strokeLineCap: 'round',
    strokeLineJoin: 'round',
    opacity: finiteNumberOf(stroke.opacity) ?? 1,
    scaleX: scale,
    scaleY: scale,
    sornTool: 'pen',
  });
  path.set({ left: box.x + box.width / 2, top: box.y + box.height / 2 });
  return path;
}

const SHAPES: Readonly<Record<Exclude<ShapeKind, 'line' | 'arrow'>, Shape>> = {
  rectangle: 'rect',
  rounded: 'roundRect',
  ellipse: 'ellipse',
  triangle: 'triangle',
  diamond: 'diamond',
};
const DASHES = { solid: 'solid', dashed: 'dash', dotted: 'dot' } as const;

/** Returns the shape of the item, or the background of its text. */
function shapeObjects(node: BoardNode, box: Rect, scale: number): FabricObject[] {
  const place = { left: box.x, top: box.y, width: box.width, height: box.height };
  const plain = { color: SHAPE_DEFAULTS.strokeColor, strokeWidth: 0, opacity: 1, fill: 'fill', dash: 'solid' } as const;
  if (node.type === 'shapeNode') {
    const { shape, strokeColor: color, strokeStyle, strokeWidth, lineDirection } = shapeOf(node);
    const look = { color, strokeWidth: strokeWidth * scale, opacity: 1, dash: DASHES[strokeStyle] };
    if (shape === 'line' || shape === 'arrow') {
      const { from, to } = lineEnds(box, lineDirection);
      const onPage = ({ x, y }: { x: number; y: number }) => ({ x: box.x + x, y: box.y + y });
      return [createLineObject(shape, onPage(from), onPage(to), look)];
    }
    const fillColor = fillColorOf(node);
    return [createShape(SHAPES[shape], place, { ...look, fill: fillColor ? 'fill' : 'outline', fillColor })];
  }
  if (node.type === 'stickerNode') {
    const { stickerShape, bgColor } = stickerOf(node);
    if (stickerShape === 'note') return [createShape('rect', place, { ...plain, fillColor: bgColor })];
    return [createShape('roundRect', place, { ...plain, strokeWidth: scale, fill: 'outline' })];
  }
  const fillColor = node.type === 'textNode' ? fillColorOf(node) : '';
  return fillColor ? [createShape('rect', place, { ...plain, fillColor })] : [];
}

function fillColorOf(node: BoardNode): string {
  const { bgColor, bgOpacity } = fillOf(node);
  if (bgColor === 'transparent') return '';
  return bgOpacity < 1 && /^#[0-9a-f]{6}$/i.test(bgColor) ? withAlpha(bgColor, bgOpacity) : bgColor;
}

const FONTS: Readonly<Record<string, string>> = {
  serif: SLIDE_DRAFT_FONTS.Georgia,
  monospace: SLIDE_DRAFT_FONTS['Courier New'],
};

function textObject(node: BoardNode, { box, scale, scene, style, room }: ItemPlace): Textbox | null {
  if (isLine(node)) return null;
  const { text, runs } = formattedTextOf(node);
  if (!text) return null;
  const isFrame = node.type === 'frameNode';
  const { fontFamily, fontSize, fontWeight, fontStyle, textAlign, color } = textStyleOf(node);
  const area = areaOfText(node, box, scale);
  const size = fontSize * scale;
  const readableSize = room ? Math.max(size, MIN_FONT_SIZE * markScaleOf(room.page)) : size;
  const words = createText(
    text,
    { left: area.x, top: area.y, width: area.width },
    {
      ...style,
      textColor: color || defaultTextColorOf(node) || captionColorOf(scene, node) || style.textColor,
      fontFamily: FONTS[fontFamily] ?? DEFAULT_STYLE.fontFamily,
      fontSize: Math.round(readableSize * 10) / 10,
      opacity: 1,
      bold: fontWeight >= 600,
      italic: fontStyle === 'italic',
      underline: false,
      align: isFrame ? 'left' : textAlign,
    },
  );
  for (const { start, end, look } of runs) words.setSelectionStyles(look, start, end);
  words.initDimensions();
  if (!isTextOnly(node)) words.set({ top: area.y + (area.height - words.height) / 2 });
  else if (room && readableSize > size) {
    const fits = (fontSize: number) => {
      words.set({ fontSize: Math.round(fontSize * 10) / 10, width: area.width, top: area.y });
      words.initDimensions();
      return makeRoom(words, { area, growth: fontSize / size, ...room });
    };
    // In a tight grid, the next photo would cover the second line of a readable caption.
    const steps = Math.ceil(Math.log(size / readableSize) / Math.log(SMALLER));
    const sizes = Array.from({ length: steps + 1 }, (_, step) => Math.max(size, readableSize * SMALLER ** step));
    if (!sizes.some(fits)) fits(readableSize);
  }
  return words;
}

/**
 * Widens an enlarged text up to the next item, and moves it a little if it would cover others. Returns false if there is no
 * room for it.
 */
function makeRoom(
  words: Textbox,
  { area, growth, page, boxes, fixed, texts }: Room & { area: Rect; growth: number },
): boolean {
  const middle = { x: area.x + area.width / 2, y: area.y + area.height / 2 };
  if (words.textAlign === 'left') {
    const wanted = { ...area, width: Math.min(area.width * growth, page.width - area.x) };
    const ends = boxes
      .filter((other) => other.x > middle.x && overlaps(wanted, other))
      .map(({ x }) => x - area.x - words.fontSize / 2);
    words.set({ width: Math.max(area.width, Math.min(wanted.width, ...ends)) });
    words.initDimensions();
  }
  const isBeside = (other: Rect) => !containsPoint(other, middle);
  // Texts that lie on a photo stay there.
  const photos = fixed.filter(isBeside);
  const box = boxOf(words);
  // A caption must not move past a photo, because it would then belong to another one.
  const staysAtPhoto = (shift: number) => {
    const way = unionOf([{ ...middle, width: 1, height: 1 }, moved(box, { x: 0, y: shift })]);
    return way !== null && !photos.some((photo) => overlaps(way, photo));
  };
  const shifts = freeShifts(box, [...photos, ...texts.filter(isBeside)], page).filter(staysAtPhoto);
  const [nearest] = shifts.sort((one, other) => Math.abs(one) - Math.abs(other));
  words.set({ top: words.top + (nearest ?? 0) });
  return nearest !== undefined;
}

function areaOfText(node: BoardNode, box: Rect, scale: number): Rect {
  if (node.type === 'shapeNode') {
    const size = { width: box.width / scale, height: box.height / scale };
    const { x, y, width, height } = shapeTextArea(shapeOf(node).shape, size);
    return { x: box.x + x * scale, y: box.y + y * scale, width: width * scale, height: height * scale };
  }
  const padding = node.type === 'stickerNode' ? STICKER_PADDING * scale : 0;
  return { ...box, x: box.x + padding, width: box.width - 2 * padding };
}

/** Positions count letters as users see them, like those of the canvas library. */
interface FormattedText {
  text: string;
  runs: { start: number; end: number; look: object }[];
}

const LOOKS: readonly (readonly [tags: string, look: object])[] = [
  ['b, strong', { fontWeight: BOLD }],
  ['i, em', { fontStyle: 'italic' }],
  ['u', { underline: true }],
  ['s, strike, del', { linethrough: true }],
];

function formattedTextOf(node: BoardNode): FormattedText {
  // The style of the whole text belongs to the object, so that users can change it there.
  const html = nodeToHtml({ ...node, data: { ...node.data, textStyle: null } });
  if (html.includes('<li')) return { text: plainTextOf(withListMarkers(html)), runs: [] };
  const { body } = new DOMParser().parseFromString(html, 'text/html');
  const runs: FormattedText['runs'] = [];
  let position = 0;
  for (const line of body.children) {
    const letters = body.ownerDocument.createTreeWalker(line, NodeFilter.SHOW_TEXT);
    while (letters.nextNode()) {
      const { textContent, parentElement } = letters.currentNode;
      const end = position + visibleCharacters(textContent ?? '').length;
      const looks = LOOKS.flatMap(([tags, look]) => (parentElement?.closest(tags) ? [look] : []));
      if (looks.length) runs.push({ start: position, end, look: Object.assign({}, ...looks) });
      position = end;
    }
    position += 1;
  }
  return { text: [...body.children].map(({ textContent }) => textContent).join('\n'), runs };
}

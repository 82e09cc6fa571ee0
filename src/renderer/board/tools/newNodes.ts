/** Creates the nodes that the tools add, with the current tool settings. */

import type { BoardNode, Point } from '../../../shared/board/model.ts';
import { FRAME_PRESETS, type FramePreset } from '../../../shared/board/nodes/framePresets.ts';
import {
  buildNodeId,
  createShapeNode,
  createTableNode,
  DEFAULT_TEXT_STYLE,
  SHAPE_DEFAULTS,
} from '../../../shared/board/nodes/nodeFactories.ts';
import { BOARD_NODE_KINDS } from '../../../shared/board/nodes/nodeKinds.ts';
import { STICKER_KINDS, stickerData } from '../../../shared/board/nodes/stickers.ts';
import {
  createTable,
  EMPTY_CELL,
  newTableSize,
  type TableModel,
  withFontSizes,
} from '../../../shared/board/table/tableModel.ts';
import { languageSetting } from '../../platform/language.ts';
import { isPhoneLayout } from '../../ui/useIsPhone.ts';
import type { NewNode, Placing } from '../gestures/placeGesture.ts';
import { MAX_STROKE_WIDTH } from '../nodes/shape/shapeOf.ts';
import { isOpenShape, type ShapeKind } from '../nodes/shape/shapes.ts';
import { SMALLEST_READABLE } from '../text/textStyle.ts';
import { toolOptions } from './toolOptions.ts';

/** The height of a text node with one line. It puts the first letter at the pressed point. */
const ONE_LINE = 31;
/** On a board that is zoomed out, a new text gets the first of these sizes that is readable on the screen. */
const FONT_SIZES = [DEFAULT_TEXT_STYLE.fontSize, 24, 36, 56, 84, 128, 192, 288, 432, 640] as const;
/** The width of a usual window on a computer. */
const DESKTOP_WIDTH = 1440;
/** The size of a line that is added with a click. */
const LINE_SIZE = { width: 200, height: 24 };

export function newText(position: Point, { zoom }: Placing): NewNode {
  const scale = readableScale(DEFAULT_TEXT_STYLE.fontSize, zoom);
  const fontSize = DEFAULT_TEXT_STYLE.fontSize * scale;
  const textStyle = { ...DEFAULT_TEXT_STYLE, fontSize, textAlign: 'left' };
  const data = { textHtml: '', textStyle, locked: false };
  const node = nodeOf('textNode', 'text', position, data);
  const style = {
    width: Math.round(BOARD_NODE_KINDS.textNode.size.width * scale),
    height: Math.round(ONE_LINE * scale),
  };
  return { node: { ...node, style }, editsText: true, beginsAtPress: true };
}

export function newSticker(position: Point, { zoom }: Placing): NewNode {
  const { sticker, noteColor } = toolOptions.getState();
  const { size, fontSize } = STICKER_KINDS[sticker];
  const scale = readableScale(fontSize, zoom);
  const textStyle = { ...DEFAULT_TEXT_STYLE, fontSize: Math.round(fontSize * scale) };
  const data = { ...stickerData(sticker), textStyle, ...(sticker === 'note' && { bgColor: noteColor }) };
  const node = nodeOf('stickerNode', 'sticker', position, data);
  const style = { width: Math.round(size.width * scale), height: Math.round(size.height * scale) };
  return { node: { ...node, style }, editsText: true };
}

/** Returns the factor by which a new text must be enlarged to be readable at this zoom. */
function readableScale(fontSize: number, zoom: number): number {
  // A phone shows the same part of the board at a much smaller zoom. Without this, new nodes would be gigantic on a
  // computer.
  const desktopZoom = isPhoneLayout() ? (zoom * DESKTOP_WIDTH) / innerWidth : zoom;
  const scales = FONT_SIZES.map((size) => size / DEFAULT_TEXT_STYLE.fontSize);
  return scales.find((scale) => fontSize * scale * desktopZoom >= SMALLEST_READABLE) ?? scales.at(-1) ?? 1;
}

export function newSymbol(position: Point, { zoom }: Placing): NewNode {
  const { symbolId } = toolOptions.getState();
  const data = { ...stickerData('symbol'), symbolId, symbolLang: languageSetting.value() };
  const node = nodeOf('stickerNode', 'symbol', position, data);
  const { size } = STICKER_KINDS.symbol;
  const scale = readableScale(DEFAULT_TEXT_STYLE.fontSize, zoom);
  return { node: { ...node, style: { width: size.width * scale, height: size.height * scale } } };
}

export function newShape(position: Point, placing: Placing): NewNode {
  return createShape(toolOptions.getState().shape, position, placing);
}

export function newArrow(position: Point, placing: Placing): NewNode {
  return createShape('arrow', position, placing);
}

function createShape(shape: ShapeKind, position: Point, { zoom }: Placing): NewNode {
  const isLine = isOpenShape(shape);
  const scale = readableScale(DEFAULT_TEXT_STYLE.fontSize, zoom);
  const { width, height } = isLine ? LINE_SIZE : BOARD_NODE_KINDS.shapeNode.size;
  const style = { width: Math.round(width * scale), height: Math.round(height * scale) };
  const textStyle = { ...DEFAULT_TEXT_STYLE, fontSize: DEFAULT_TEXT_STYLE.fontSize * scale };
  const strokeWidth = Math.min(MAX_STROKE_WIDTH, Math.round(SHAPE_DEFAULTS.strokeWidth * scale));
  return { node: createShapeNode({ position, shape, style, textStyle, strokeWidth }), awaitsText: !isLine };
}

export function newTable(position: Point, { zoom }: Placing): NewNode {
  return { node: { ...readableTable(createTable(3, 3), zoom), position } };
}

/** Creates a table node with cells that are large enough to be read at this zoom. */
export function readableTable(model: TableModel, zoom: number): BoardNode {
  const smallest = Math.min(...model.cells.map((cell) => (cell ?? EMPTY_CELL).fontSize));
  const scale = readableScale(smallest, zoom);
  const table = scale > 1 ? withFontSizes(model, (fontSize) => Math.round(fontSize * scale)) : model;
  const { width, height } = newTableSize(model);
  const style = { width: Math.round(width * scale), height: Math.round(height * scale) };
  return { ...createTableNode({ table, selected: false }), style };
}

export function newFrame(position: Point): NewNode {
  const preset = chosenPreset();
  const data = { label: '', colorIdx: 0, presetId: toolOptions.getState().framePresetId, locked: false };
  const node = nodeOf('frameNode', 'frame', position, data);
  return { node: { ...node, zIndex: -1, ...(preset && { style: { ...preset.size } }) }, editsText: true };
}

export function chosenPreset(): FramePreset | undefined {
  const { framePresetId } = toolOptions.getState();
  return FRAME_PRESETS.find(({ id }) => id === framePresetId);
}

function nodeOf(
  type: keyof typeof BOARD_NODE_KINDS,
  word: string,
  position: Point,
  data: BoardNode['data'],
): BoardNode {
  return { id: buildNodeId({}, word), type, position, style: { ...BOARD_NODE_KINDS[type].size }, data };
}

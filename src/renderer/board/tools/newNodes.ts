/** Creates the nodes that the tools add, with the current tool settings. */

import type { BoardNode, Point } from '../../../shared/board/model.ts';
import { FRAME_PRESETS, type FramePreset } from '../../../shared/board/nodes/framePresets.ts';
import {
  buildNodeId,
  createShapeNode,
  createTableNode,
  DEFAULT_TEXT_STYLE,
} from '../../../shared/board/nodes/nodeFactories.ts';
import { BOARD_NODE_KINDS } from '../../../shared/board/nodes/nodeKinds.ts';
import { STICKER_KINDS, stickerData } from '../../../shared/board/nodes/stickers.ts';
import { languageSetting } from '../../platform/language.ts';
import type { NewNode } from '../gestures/placeGesture.ts';
import { isOpenShape, type ShapeKind } from '../nodes/shape/shapes.ts';
import { toolOptions } from './toolOptions.ts';

/** The height of a text node with one line. It puts the first letter at the pressed point. */
const ONE_LINE = 31;
/** The size of a line that is added with a click. */
const LINE_SIZE = { width: 200, height: 24 };

export function newText(position: Point): NewNode {
  const textStyle = { ...DEFAULT_TEXT_STYLE, textAlign: 'left' };
  const node = nodeOf('textNode', 'text', position, { textHtml: '', textStyle, locked: false });
  const style = { width: BOARD_NODE_KINDS.textNode.size.width, height: ONE_LINE };
  return { node: { ...node, style }, editsText: true, beginsAtPress: true };
}

export function newSticker(position: Point): NewNode {
  const { sticker, noteColor } = toolOptions.getState();
  const data = { ...stickerData(sticker), ...(sticker === 'note' && { bgColor: noteColor }) };
  const node = nodeOf('stickerNode', 'sticker', position, data);
  return { node: { ...node, style: { ...STICKER_KINDS[sticker].size } }, editsText: true };
}

export function newSymbol(position: Point): NewNode {
  const { symbolId } = toolOptions.getState();
  const data = { ...stickerData('symbol'), symbolId, symbolLang: languageSetting.value() };
  const node = nodeOf('stickerNode', 'symbol', position, data);
  return { node: { ...node, style: { ...STICKER_KINDS.symbol.size } } };
}

export const newShape = (position: Point): NewNode => createShape(toolOptions.getState().shape, position);
export const newArrow = (position: Point): NewNode => createShape('arrow', position);

function createShape(shape: ShapeKind, position: Point): NewNode {
  if (isOpenShape(shape)) return { node: createShapeNode({ position, shape, style: { ...LINE_SIZE } }) };
  return { node: createShapeNode({ position, shape }), awaitsText: true };
}

export function newTable(position: Point): NewNode {
  return { node: createTableNode({ position, selected: false }) };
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

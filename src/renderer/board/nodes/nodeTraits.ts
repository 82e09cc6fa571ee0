/**
 * What the canvas needs to know about a kind of node besides its view. A kind without an entry is resized freely, keeps
 * its height, and is hit anywhere in its bounds.
 */
import type { BoardNode, Point } from '../../../shared/board/model.ts';
import { type BoardNodeType, nodeKindOf } from '../../../shared/board/nodes/nodeKinds.ts';
import type { SceneItem } from '../canvas/scene.ts';
import { readableTextColorOn } from './colors.ts';
import { drawingTraits } from './drawing/drawingTraits.ts';
import { frameTraits } from './frame/frameTraits.ts';
import { fillOf } from './nodeData.ts';
import { shapeTraits } from './shape/shapeTraits.ts';
import { stickerTraits } from './sticker/stickerTraits.ts';

export interface Resizing {
  /**
   * With 'corners', a corner keeps the proportions and a side changes only one dimension. Shift inverts the behavior of
   * corners.
   */
  proportional: 'always' | 'corners' | 'never';
  /** Scales the font size with the node. */
  scalesText?: true;
  /** Users can change only the width. The height follows from the text. */
  followsContent?: true;
}

export interface NodeTraits {
  resizing?(node: BoardNode): Resizing;
  /** The node becomes higher for its text or its rows, but keeps the height that the user chose as long as they fit. */
  growsWith?: 'text' | 'rows';
  /** Returns the height of the node around text of this height, if it is more than the padding. */
  heightAroundText?(node: BoardNode, textHeight: number): number;
  /** Returns the default text color. Empty for the theme's text color. */
  textColor?(node: BoardNode): string;
  isHit?(item: SceneItem, point: Point, zoom: number): boolean;
}

const TRAITS: Partial<Record<BoardNodeType, NodeTraits>> = {
  frameNode: frameTraits,
  shapeNode: shapeTraits,
  stickerNode: stickerTraits,
  textNode: { resizing: () => ({ proportional: 'corners', scalesText: true, followsContent: true }) },
  drawNode: drawingTraits,
  tableNode: { growsWith: 'rows' },
};

export function traitsOf({ type }: BoardNode): NodeTraits {
  return TRAITS[type as BoardNodeType] ?? {};
}

export function resizingOf(node: BoardNode): Resizing {
  const isMedia = nodeKindOf(node.type)?.media;
  return traitsOf(node).resizing?.(node) ?? { proportional: isMedia ? 'always' : 'never' };
}

/** Returns the default text color of a node. Empty for the theme's text color. */
export function defaultTextColorOf(node: BoardNode): string {
  const { textColor } = traitsOf(node);
  if (textColor) return textColor(node);
  const { bgColor, bgOpacity } = fillOf(node);
  return bgOpacity < 0.5 ? '' : readableTextColorOn(bgColor);
}

/** Returns whether items below the node are visible through it. */
export function isTransparent(node: BoardNode): boolean {
  return /^(?:text|shape|draw)Node$/.test(node.type) && !defaultTextColorOf(node);
}

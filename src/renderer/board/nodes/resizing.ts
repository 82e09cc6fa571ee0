/** Defines how each kind of node can be resized. */

import type { BoardNode } from '../../../shared/board/model.ts';
import { FRAME_PRESETS } from '../../../shared/board/nodes/framePresets.ts';
import { nodeKindOf } from '../../../shared/board/nodes/nodeKinds.ts';
import { frameOf } from './frame/frameOf.ts';
import { stickerOf } from './sticker/stickerOf.ts';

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

const FREE: Resizing = { proportional: 'never' };

const RESIZING: Readonly<Record<string, Resizing>> = {
  textNode: { proportional: 'corners', scalesText: true, followsContent: true },
  drawNode: { proportional: 'corners' },
  stickerNode: { proportional: 'corners' },
};

export function resizingOf(node: BoardNode): Resizing {
  const { type } = node;
  const hasFormat =
    type === 'frameNode' && FRAME_PRESETS.some(({ id, ratio }) => ratio && id === frameOf(node).presetId);
  const isSymbol = type === 'stickerNode' && stickerOf(node).stickerShape === 'symbol';
  if (nodeKindOf(type)?.media || isSymbol || hasFormat) return { proportional: 'always' };
  return RESIZING[type] ?? FREE;
}

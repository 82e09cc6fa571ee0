/** How the handles of a node work. */

import type { BoardNode } from '../../../shared/board/model.ts';
import { FRAME_PRESETS } from '../../../shared/board/nodes/framePresets.ts';
import { nodeKindOf } from '../../../shared/board/nodes/nodeKinds.ts';
import { frameOf } from './frame/frameOf.ts';
import { stickerOf } from './sticker/stickerOf.ts';

export interface Resizing {
  /** `corners`: the sides change one measure alone. Shift does the opposite at a corner. */
  proportional: 'always' | 'corners' | 'never';
  /** Its letters grow with it. */
  scalesText?: true;
  /** Only its width is chosen; its words need the height they need. */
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

import type { Rect } from '../../../shared/board/geometry/rects.ts';
import { unionOf } from '../../../shared/board/geometry/rects.ts';
import type { BoardNode, Size } from '../../../shared/board/model.ts';
import { sizeOf } from '../../board/canvas/scene.ts';

const GAP = 40;

/** To the right of everything: nobody sees the board just now, so nothing there may be covered. */
export function placeBehindAll(nodes: readonly BoardNode[], size: Size): Rect {
  const all = unionOf(nodes.filter(({ parentId }) => !parentId).map((node) => ({ ...node.position, ...sizeOf(node) })));
  return all ? { x: all.x + all.width + GAP, y: all.y, ...size } : { x: 0, y: 0, ...size };
}

/** Where on a board a result will stand. */
import type { Rect } from '../../../shared/board/geometry/rects.ts';
import type { BoardNode, Size } from '../../../shared/board/model.ts';
import { findFreeNodePosition } from '../../../shared/board/placement.ts';
import type { BoardCanvasCore } from '../../board/canvas/canvas.ts';
import type { SceneItem } from '../../board/canvas/scene.ts';
import { frameFor } from '../../board/gestures/frameMembers.ts';

export interface ResultPlace {
  /** In the frame that it lies in. */
  rect: Rect;
  parentId?: string;
}

const LONG_SIDE = 360;
const GAP = 40;

/** As large as its source, so that the two can be compared at a glance. */
export function placeBeside(canvas: BoardCanvasCore, { x, y, width, height }: SceneItem): ResultPlace {
  return freePlace(canvas, { x: x + width + GAP, y, width, height });
}

/** In the middle of what is seen. */
export function placeInView(canvas: BoardCanvasCore, aspectRatio: string): ResultPlace {
  const size = sizeOfAspect(aspectRatio);
  const seen = canvas.viewport.visible();
  const x = seen.x + (seen.width - size.width) / 2;
  const y = seen.y + (seen.height - size.height) / 2;
  return freePlace(canvas, { x, y, ...size });
}

/** "3:2" at the length of a new picture; a square for what nobody can read. */
export function sizeOfAspect(aspectRatio: string): Size {
  const [width = 1, height = 1] = aspectRatio.split(':').map((side) => Number(side) || 1);
  const scale = LONG_SIDE / Math.max(width, height);
  return { width: Math.round(width * scale), height: Math.round(height * scale) };
}

function freePlace(canvas: BoardCanvasCore, wanted: Rect): ResultPlace {
  const { scene } = canvas.state.getState();
  const taken = scene.items
    .filter(({ node }) => node.type !== 'frameNode')
    .map(({ x, y, width, height }) => ({ position: { x, y }, style: { width, height } }));
  const { width, height } = wanted;
  const rect = { ...findFreeNodePosition(wanted, taken, width, height, GAP / 2), width, height };
  canvas.viewport.reveal(rect);
  const frame = frameFor(scene, { type: 'mediaNode' } as BoardNode, rect);
  return frame ? { rect: { ...rect, x: rect.x - frame.x, y: rect.y - frame.y }, parentId: frame.id } : { rect };
}

/** Where on a board a result will stand. */
import { overlaps, type Rect } from '../../../shared/board/geometry/rects.ts';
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
const COLUMN = 3;
const MOST_ATTEMPTS = 60;

/**
 * As large as its source, so that the two can be compared at a glance. What is tried on one picture stands under each
 * other, a few in a column.
 */
export function placeBeside(canvas: BoardCanvasCore, { x, y, width, height }: SceneItem): ResultPlace {
  const taken = canvas.state.getState().scene.items.filter(({ node }) => node.type !== 'frameNode');
  const spotOf = (attempt: number): Rect => ({
    x: x + (1 + Math.floor(attempt / COLUMN)) * (width + GAP),
    y: y + (attempt % COLUMN) * (height + GAP),
    width,
    height,
  });
  const spots = Array.from({ length: MOST_ATTEMPTS }, (_, attempt) => spotOf(attempt));
  const free = spots.find((spot) => !taken.some((item) => overlaps(spot, item)));
  return placeOn(canvas, free ?? spotOf(MOST_ATTEMPTS));
}

/** In the middle of what is seen. */
export function placeInView(canvas: BoardCanvasCore, aspectRatio: string): ResultPlace {
  return placeOn(canvas, freeInView(canvas, sizeOfAspect(aspectRatio)));
}

export function freeInView(canvas: BoardCanvasCore, size: Size): Rect {
  const seen = canvas.viewport.visible();
  const start = { x: seen.x + (seen.width - size.width) / 2, y: seen.y + (seen.height - size.height) / 2 };
  const taken = canvas.state
    .getState()
    .scene.items.filter(({ node }) => node.type !== 'frameNode')
    .map(({ x, y, width, height }) => ({ position: { x, y }, style: { width, height } }));
  return { ...findFreeNodePosition(start, taken, size.width, size.height, GAP), ...size };
}

/** "3:2" at the length of a new picture; a square for what nobody can read. */
export function sizeOfAspect(aspectRatio: string): Size {
  const [width = 1, height = 1] = aspectRatio.split(':').map((side) => Number(side) || 1);
  const scale = LONG_SIDE / Math.max(width, height);
  return { width: Math.round(width * scale), height: Math.round(height * scale) };
}

/** Brought into view, and into the frame that lies there. */
function placeOn(canvas: BoardCanvasCore, rect: Rect): ResultPlace {
  canvas.viewport.reveal(rect);
  const frame = frameFor(canvas.state.getState().scene, { type: 'mediaNode' } as BoardNode, rect);
  return frame ? { rect: { ...rect, x: rect.x - frame.x, y: rect.y - frame.y }, parentId: frame.id } : { rect };
}

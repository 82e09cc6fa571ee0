/** Where on a board a result will stand. */
import { overlaps, type Rect } from '../../../shared/board/geometry/rects.ts';
import type { BoardNode, Point, Size } from '../../../shared/board/model.ts';
import { findFreeNodePosition } from '../../../shared/board/nodes/placement.ts';
import type { BoardCanvasCore } from '../../board/canvas/canvas.ts';
import type { SceneItem } from '../../board/canvas/scene.ts';
import { frameFor } from '../../board/gestures/frameMembers.ts';
import type { OpenBoard } from '../../board/store/openBoard.ts';

export interface ResultPlace {
  /** In the frame that it lies in. */
  rect: Rect;
  parentId?: string;
}

const LONG_SIDE = 360;
const GAP = 40;
const COLUMN = 3;
/** Seen side by side at the usual size of a window. */
const ROW = 3;
const MOST_ATTEMPTS = 60;

/**
 * As large as its source, so that the two can be compared at a glance. What is tried on one picture stands under each
 * other, a few in a column.
 */
export function placeBeside(canvas: BoardCanvasCore, { x, y, width, height }: SceneItem): ResultPlace {
  const free = firstFree(canvas, (attempt) => ({
    x: x + (1 + Math.floor(attempt / COLUMN)) * (width + GAP),
    y: y + (attempt % COLUMN) * (height + GAP),
    width,
    height,
  }));
  return placeOn(canvas, free);
}

/** Where the last row of new pictures on a board began, and where its newest stands. */
const series = new WeakMap<OpenBoard, { start: Point; newest: Rect }>();

/** In the middle of what is seen. What is made one after the other stands in rows, as long as the last one is in view. */
export function placeInView(canvas: BoardCanvasCore, aspectRatio: string): ResultPlace {
  const size = sizeOfAspect(aspectRatio);
  const last = series.get(canvas.board);
  const start = last && overlaps(last.newest, canvas.viewport.visible()) ? last.start : null;
  const newest = start ? freeInRows(canvas, start, size) : freeInView(canvas, size);
  series.set(canvas.board, { start: start ?? newest, newest });
  return placeOn(canvas, newest);
}

function freeInRows(canvas: BoardCanvasCore, start: Point, { width, height }: Size): Rect {
  return firstFree(canvas, (attempt) => ({
    x: start.x + (attempt % ROW) * (LONG_SIDE + GAP),
    y: start.y + Math.floor(attempt / ROW) * (LONG_SIDE + GAP),
    width,
    height,
  }));
}

function firstFree(canvas: BoardCanvasCore, spotOf: (attempt: number) => Rect): Rect {
  const taken = canvas.state.getState().scene.items.filter(({ node }) => node.type !== 'frameNode');
  const spots = Array.from({ length: MOST_ATTEMPTS }, (_, attempt) => spotOf(attempt));
  return spots.find((spot) => !taken.some((item) => overlaps(spot, item))) ?? spotOf(MOST_ATTEMPTS);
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

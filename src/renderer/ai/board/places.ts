/** Where on a board a result will stand. */
import { nearestFreePlace } from '../../../shared/board/geometry/freePlace.ts';
import { contains, grown, holds, overlaps, type Rect, unionOf } from '../../../shared/board/geometry/rects.ts';
import type { BoardNode, Point, Size } from '../../../shared/board/model.ts';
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
/** The least space to other nodes. */
const CLEARANCE = 10;
/** Around what is shown after a run was started, on both sides together. */
const VIEW_MARGIN = 144;

/**
 * As large as its source, so that the two can be compared at a glance. What is tried on one picture stands under each
 * other, a few in a column.
 */
export function placeBeside(canvas: BoardCanvasCore, source: SceneItem): ResultPlace {
  const { x, y, width, height } = source;
  const spotOf = (attempt: number) => ({
    x: x + (1 + Math.floor(attempt / COLUMN)) * (width + GAP),
    y: y + (attempt % COLUMN) * (height + GAP),
    width,
    height,
  });
  const free = firstFree(canvas, spotOf, source);
  showTogether(canvas, source, free);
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
  canvas.viewport.reveal(newest);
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

/** Free spots cover no other node and cross no frame. Results of a source are not put into frames of other pictures. */
function firstFree(canvas: BoardCanvasCore, spotOf: (attempt: number) => Rect, source?: Rect): Rect {
  const { items, frames } = canvas.state.getState().scene;
  const nodes = items.filter(({ node }) => node.type !== 'frameNode');
  const middle = source && { x: source.x + source.width / 2, y: source.y + source.height / 2 };
  const open = middle ? frames.filter((frame) => holds(frame, middle)) : frames;
  const isFree = (spot: Rect) =>
    !nodes.some((node) => overlaps(grown(spot, CLEARANCE), node)) &&
    !frames.some((frame) => overlaps(spot, frame) && !(open.includes(frame) && contains(frame, spot)));
  const spots = Array.from({ length: MOST_ATTEMPTS }, (_, attempt) => spotOf(attempt));
  return spots.find(isFree) ?? nearestFreePlace(spotOf(MOST_ATTEMPTS), items, GAP);
}

export function freeInView(canvas: BoardCanvasCore, { width, height }: Size): Rect {
  const seen = canvas.viewport.visible();
  const start = { x: seen.x + (seen.width - width) / 2, y: seen.y + (seen.height - height) / 2 };
  return firstFree(canvas, (attempt) => ({
    x: start.x + (attempt % ROW) * (width + GAP),
    y: start.y + Math.floor(attempt / ROW) * (height + GAP),
    width,
    height,
  }));
}

/** Zooms out if necessary: to show only the result would take the source out of view. */
function showTogether({ viewport }: BoardCanvasCore, source: Rect, result: Rect): void {
  const both = unionOf([source, result]);
  if (!both || contains(viewport.visible(), both)) return;
  const { zoom } = viewport.get();
  const { width, height } = viewport.size();
  const fits = both.width * zoom + VIEW_MARGIN <= width && both.height * zoom + VIEW_MARGIN <= height;
  if (fits) viewport.reveal(both);
  else viewport.fit(both, { maxZoom: zoom });
}

/** "3:2" at the length of a new picture; a square for what nobody can read. */
export function sizeOfAspect(aspectRatio: string): Size {
  const [width = 1, height = 1] = aspectRatio.split(':').map((side) => Number(side) || 1);
  const scale = LONG_SIDE / Math.max(width, height);
  return { width: Math.round(width * scale), height: Math.round(height * scale) };
}

/** In the frame that lies there. */
function placeOn(canvas: BoardCanvasCore, rect: Rect): ResultPlace {
  const frame = frameFor(canvas.state.getState().scene, { type: 'mediaNode' } as BoardNode, rect);
  return frame ? { rect: { ...rect, x: rect.x - frame.x, y: rect.y - frame.y }, parentId: frame.id } : { rect };
}

/** Finds free space for new nodes, so that they don't cover others. */
import { nearestFreePlace } from '../../../shared/board/geometry/freePlace.ts';
import {
  contains,
  containsPoint,
  expandRect,
  overlaps,
  type Rect,
  unionOf,
} from '../../../shared/board/geometry/rects.ts';
import type { Point, Size } from '../../../shared/board/model.ts';
import type { BoardCanvasCore } from './canvas.ts';
import type { Scene } from './scene.ts';

export const GAP = 40;
const COLUMN = 3;
/** The number of results that fit side by side into a window of the usual size. */
export const ROW = 3;
const MAX_ATTEMPTS = 60;
/** The limit of columns beside the source. Farther away, users would not see which source a result belongs to. */
const COLUMNS_BESIDE = 3;
/** The minimum distance to other nodes. */
const CLEARANCE = 10;
/** The space around the source and the result when both are shown; the sum of both sides. */
const VIEW_MARGIN = 144;
const PASTE_SHIFT = 24;

/**
 * Returns a free place to the right of the source, in columns of a few results. On a crowded board it is the nearest
 * free place.
 */
export function freeBeside(scene: Scene, source: Rect, { width, height }: Size = source): Rect {
  const spotOf = (attempt: number) => ({
    x: source.x + source.width + GAP + Math.floor(attempt / COLUMN) * (width + GAP),
    y: source.y + (attempt % COLUMN) * (height + GAP),
    width,
    height,
  });
  return firstFree(scene, spotOf, source);
}

export function freeInView(canvas: BoardCanvasCore, { width, height }: Size): Rect {
  const seen = canvas.viewport.visible();
  const start = { x: seen.x + (seen.width - width) / 2, y: seen.y + (seen.height - height) / 2 };
  return firstFree(canvas.storedScene(), (attempt) => ({
    x: start.x + (attempt % ROW) * (width + GAP),
    y: start.y + Math.floor(attempt / ROW) * (height + GAP),
    width,
    height,
  }));
}

/**
 * Returns the first place that overlaps no node and no frame border. Results are not put into frames of other images.
 */
export function firstFree({ items, frames }: Scene, spotOf: (attempt: number) => Rect, source?: Rect): Rect {
  const nodes = items.filter(({ node }) => node.type !== 'frameNode');
  const middle = source && { x: source.x + source.width / 2, y: source.y + source.height / 2 };
  const open = middle ? frames.filter((frame) => containsPoint(frame, middle)) : frames;
  const isFree = (spot: Rect) =>
    !nodes.some((node) => overlaps(expandRect(spot, CLEARANCE), node)) &&
    !frames.some((frame) => overlaps(spot, frame) && !(open.includes(frame) && contains(frame, spot)));
  const attempts = source ? COLUMN * COLUMNS_BESIDE : MAX_ATTEMPTS;
  const spots = Array.from({ length: attempts }, (_, attempt) => spotOf(attempt));
  return spots.find(isFree) ?? nearestFreePlace(spotOf(source ? 0 : attempts), items, GAP);
}

/** Shifts a paste that would exactly cover a node of the same kind, for example when it is pasted twice at one place. */
export function besideSameNode({ items }: Scene, type: string, start: Point): Point {
  const isTaken = ({ x, y }: Point) =>
    items.some((item) => item.node.type === type && Math.abs(item.x - x) < 2 && Math.abs(item.y - y) < 2);
  let free = start;
  while (isTaken(free)) free = { x: free.x + PASTE_SHIFT, y: free.y + PASTE_SHIFT };
  return free;
}

/** Zooms out if necessary, so that the source and the result are both visible. */
export function zoomOutToShowBoth({ viewport, isBusy }: BoardCanvasCore, source: Rect, result: Rect): void {
  const both = unionOf([source, result]);
  if (!both || isBusy() || contains(viewport.visible(), both)) return;
  const { zoom } = viewport.get();
  const { width, height } = viewport.size();
  const fits = both.width * zoom + VIEW_MARGIN <= width && both.height * zoom + VIEW_MARGIN <= height;
  if (fits) viewport.reveal(both);
  else viewport.fit(both, { maxZoom: zoom });
}

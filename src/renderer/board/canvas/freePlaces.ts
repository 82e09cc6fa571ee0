/** Where something new can be put on a board without covering anything. */
import { nearestFreePlace } from '../../../shared/board/geometry/freePlace.ts';
import { contains, grown, holds, overlaps, type Rect, unionOf } from '../../../shared/board/geometry/rects.ts';
import type { Size } from '../../../shared/board/model.ts';
import type { BoardCanvasCore } from './canvas.ts';
import type { Scene } from './scene.ts';

export const GAP = 40;
const COLUMN = 3;
/** How many results fit side by side in a window of the usual size. */
export const ROW = 3;
const MOST_ATTEMPTS = 60;
/** Farther away, nobody would see what a result belongs to. */
const COLUMNS_BESIDE = 3;
/** The least space to other nodes. */
const CLEARANCE = 10;
/** Around what is shown after a run was started, on both sides together. */
const VIEW_MARGIN = 144;

/** To the right of the source, in columns of a few results; on a crowded board, wherever the nearest free place is. */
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
  return firstFree(canvas.state.getState().scene, (attempt) => ({
    x: start.x + (attempt % ROW) * (width + GAP),
    y: start.y + Math.floor(attempt / ROW) * (height + GAP),
    width,
    height,
  }));
}

/** A free place overlaps no node and no frame border. Results are not put into frames of other pictures. */
export function firstFree({ items, frames }: Scene, spotOf: (attempt: number) => Rect, source?: Rect): Rect {
  const nodes = items.filter(({ node }) => node.type !== 'frameNode');
  const middle = source && { x: source.x + source.width / 2, y: source.y + source.height / 2 };
  const open = middle ? frames.filter((frame) => holds(frame, middle)) : frames;
  const isFree = (spot: Rect) =>
    !nodes.some((node) => overlaps(grown(spot, CLEARANCE), node)) &&
    !frames.some((frame) => overlaps(spot, frame) && !(open.includes(frame) && contains(frame, spot)));
  const attempts = source ? COLUMN * COLUMNS_BESIDE : MOST_ATTEMPTS;
  const spots = Array.from({ length: attempts }, (_, attempt) => spotOf(attempt));
  return spots.find(isFree) ?? nearestFreePlace(spotOf(source ? 0 : attempts), items, GAP);
}

/** Zooms out if necessary, so that the source and the result are both visible. */
export function showTogether({ viewport }: BoardCanvasCore, source: Rect, result: Rect): void {
  const both = unionOf([source, result]);
  if (!both || contains(viewport.visible(), both)) return;
  const { zoom } = viewport.get();
  const { width, height } = viewport.size();
  const fits = both.width * zoom + VIEW_MARGIN <= width && both.height * zoom + VIEW_MARGIN <= height;
  if (fits) viewport.reveal(both);
  else viewport.fit(both, { maxZoom: zoom });
}

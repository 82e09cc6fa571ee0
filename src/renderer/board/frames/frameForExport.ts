import { overlaps, type Rect } from '../../../shared/board/geometry/rects.ts';
import type { BoardCanvasCore } from '../canvas/canvas.ts';
import { arrivingAreas } from '../gestures/freePlace.ts';

/** Counts the images and documents that are still being added on these frames. An export doesn't contain them. */
export function countArrivingOn(canvas: BoardCanvasCore, frames: readonly Rect[]): number {
  return arrivingAreas(canvas).filter((area) => frames.some((frame) => overlaps(frame, area))).length;
}

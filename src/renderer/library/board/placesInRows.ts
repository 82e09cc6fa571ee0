/** Calculates the positions of several library items that are added to a board together. */
import type { Point, Size } from '../../../shared/board/model.ts';

/** The width of a picture on the board, including the gap to the next one. */
const STEP = 384;
const LONGEST_ROW = 4;

export function sizeOfRows(count: number): Size {
  const columns = Math.min(count, LONGEST_ROW);
  return { width: columns * STEP, height: Math.ceil(count / LONGEST_ROW) * STEP };
}

/** Places videos and 3D models around the point, or to the right of files that were already added there. */
export function placesOfMedia(count: number, { at, files }: { at: Point; files: number }): Point[] {
  const columns = Math.min(count, LONGEST_ROW);
  const rows = Math.ceil(count / LONGEST_ROW);
  const first = files ? (Math.min(files, LONGEST_ROW) + 1) / 2 : (1 - columns) / 2;
  return Array.from({ length: count }, (_, index) => ({
    x: at.x + (first + (index % LONGEST_ROW)) * STEP,
    y: at.y + (Math.floor(index / LONGEST_ROW) + (1 - rows) / 2) * STEP,
  }));
}

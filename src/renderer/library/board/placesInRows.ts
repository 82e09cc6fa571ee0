/** Where items of the library lie when several are put on a board together. */
import type { Point, Size } from '../../../shared/board/model.ts';

/** Of a picture on the board, with the gap to the next. */
const STEP = 384;
const LONGEST_ROW = 4;

export function sizeOfRows(count: number): Size {
  const columns = Math.min(count, LONGEST_ROW);
  return { width: columns * STEP, height: Math.ceil(count / LONGEST_ROW) * STEP };
}

/** Videos and 3D models around the point, or to the right of the files that lie there already. */
export function placesOfMedia(count: number, { at, files }: { at: Point; files: number }): Point[] {
  const columns = Math.min(count, LONGEST_ROW);
  const rows = Math.ceil(count / LONGEST_ROW);
  const first = files ? (Math.min(files, LONGEST_ROW) + 1) / 2 : (1 - columns) / 2;
  return Array.from({ length: count }, (_, index) => ({
    x: at.x + (first + (index % LONGEST_ROW)) * STEP,
    y: at.y + (Math.floor(index / LONGEST_ROW) + (1 - rows) / 2) * STEP,
  }));
}

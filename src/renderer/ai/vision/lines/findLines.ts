/**
 * Reads the lines from the output of the line model. For each cell of a grid, it contains a score and the two ends of a
 * line.
 */
import type { Point } from '../../../../shared/board/model.ts';

/** Coordinates are shares of the picture's width and height. */
export interface DetectedLine {
  start: Point;
  end: Point;
  score: number;
}

const LEAST_SCORE = 0.2;
/** The minimum length, as a share of the picture's side. Shorter lines are mostly texture. */
const LEAST_LENGTH = 0.06;
const MOST_LINES = 200;

export function findLines(scores: Float32Array, offsets: Float32Array, side: number): DetectedLine[] {
  const lines: DetectedLine[] = [];
  for (let row = 0; row < side; row += 1) {
    for (let column = 0; column < side; column += 1) {
      const cell = row * side + column;
      const score = scores[cell] ?? 0;
      if (score < LEAST_SCORE || !isPeak(scores, side, row, column)) continue;
      const [startX = 0, startY = 0, endX = 0, endY = 0] = offsets.subarray(cell * 4, cell * 4 + 4);
      const start = { x: (column + startX) / side, y: (row + startY) / side };
      const end = { x: (column + endX) / side, y: (row + endY) / side };
      if (Math.hypot(end.x - start.x, end.y - start.y) >= LEAST_LENGTH) lines.push({ start, end, score });
    }
  }
  return lines.sort((one, other) => other.score - one.score).slice(0, MOST_LINES);
}

/** A line causes high scores in several neighboring cells, so only the highest one counts. */
function isPeak(scores: Float32Array, side: number, row: number, column: number): boolean {
  const score = scores[row * side + column] ?? 0;
  for (let y = Math.max(0, row - 1); y <= Math.min(side - 1, row + 1); y += 1) {
    for (let x = Math.max(0, column - 1); x <= Math.min(side - 1, column + 1); x += 1) {
      if ((scores[y * side + x] ?? 0) > score) return false;
    }
  }
  return true;
}

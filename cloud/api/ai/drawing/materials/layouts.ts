/** Computes where planks and tiles lie. The layout repeats in both directions. */
import { randomAt, wrap } from './noise.ts';

/** Position of a point within its plank or tile. All lengths are shares of the picture's side. */
export interface PiecePosition {
  /** Random number from 0 to 1 for the whole piece. */
  piece: number;
  /** Distance along the longer side of the piece, and across it. */
  along: number;
  across: number;
  /** Distance to the nearest joint. */
  edge: number;
  /** True if the material has no joints, so that its noise must repeat seamlessly. */
  isWhole: boolean;
}

export const LAYOUTS = ['whole', 'grid', 'staggered', 'herringbone', 'chevron'] as const;
export type LayoutName = (typeof LAYOUTS)[number];

export interface Layout {
  name: LayoutName;
  /**
   * Number of pieces from left to right and from top to bottom. For "herringbone", the second number is the ratio of
   * length to width.
   */
  count: readonly [number, number];
}

/** Writes into `spot` instead of returning a new object, which would be too slow for every pixel. */
export function locate(spot: PiecePosition, { name, count }: Layout, x: number, y: number, seed: number): void {
  const [columns, rows] = count;
  spot.isWhole = name === 'whole';
  if (name === 'whole') {
    spot.piece = 0.5;
    spot.along = x;
    spot.across = y;
    spot.edge = 1;
  } else if (name === 'herringbone') {
    locateHerringbone(spot, columns, rows, x, y, seed);
  } else if (name === 'chevron') {
    const at = x * columns;
    const column = Math.floor(at);
    const slope = column % 2 ? 1 - (at - column) : at - column;
    const down = y * rows + slope * Math.round(rows / columns);
    const row = Math.floor(down);
    const side = Math.min(at - column, column + 1 - at) / columns;
    spot.piece = randomAt(column, wrap(row, rows), seed);
    spot.along = (at - column) / columns;
    spot.across = (down - row) / rows;
    spot.edge = Math.min(side, Math.min(down - row, row + 1 - down) / rows / 1.4);
  } else {
    const row = Math.floor(y * rows);
    const at = x * columns + (name === 'staggered' ? (row % 2 ? 0.5 : 0) : 0);
    const column = Math.floor(at);
    const [right, down] = [at - column, y * rows - row];
    spot.piece = randomAt(wrap(column, columns), row, seed);
    spot.along = right / columns;
    spot.across = down / rows;
    spot.edge = Math.min(Math.min(right, 1 - right) / columns, Math.min(down, 1 - down) / rows);
  }
}

/** `repeats` is the number of times the pattern repeats; the pieces are `length` times as long as wide. */
function locateHerringbone(
  spot: PiecePosition,
  repeats: number,
  length: number,
  x: number,
  y: number,
  seed: number,
): void {
  const side = 2 * length * repeats;
  const [column, row] = [Math.floor(x * side), Math.floor(y * side)];
  const [right, down] = [x * side - column, y * side - row];
  const step = wrap(column - row, 2 * length);
  const isLying = step < length;
  const before = isLying ? step : 2 * length - 1 - step;
  const [along, across] = isLying ? [before + right, down] : [before + down, right];
  const [firstColumn, firstRow] = isLying ? [column - before, row] : [column, row - before];
  spot.piece = randomAt(wrap(firstColumn, side), wrap(firstRow, side) + (isLying ? 0 : side), seed);
  spot.along = along / side;
  spot.across = across / side;
  spot.edge = Math.min(along, length - along, across, 1 - across) / side;
}

/** Calculates grout lines along the edges of tiles, for layouts that have none of their own. */
import { clipGroutEdges, distinctEdges } from './groutGraph.ts';
import type { GroutEdge, Point, TilePiece } from './tileLayout.ts';
import { sidesOf } from './tilePolygon.ts';

export interface TracingOptions {
  excludeAxisAlignedEdges?: boolean;
  /** Sides are checked in segments up to this length. Without it, each side has four segments. */
  maxSegmentLength?: number;
  /** The distance from a segment at which adjacent pieces are searched. */
  sampleOffset?: number;
}

const AXIS_TOLERANCE = 0.001;

export function deriveGroutEdgesFromPieces(
  pieces: readonly TilePiece[],
  width: number,
  height: number,
  { excludeAxisAlignedEdges = false, maxSegmentLength, sampleOffset = 1 }: TracingOptions = {},
): GroutEdge[] {
  const visiblePieces = pieces.filter((piece) => piece.width > 0 && piece.height > 0);
  const sides = clipGroutEdges(
    visiblePieces.flatMap((piece) => sidesOf(outlineOf(piece))),
    width,
    height,
  );
  // Only clipped pieces can overlap. In that case, parts of a side can be inside another piece.
  const lines = visiblePieces.some(({ clipPath }) => clipPath)
    ? visibleSegments(sides, createPieceFinder(visiblePieces, width, height), maxSegmentLength, sampleOffset)
    : sides;
  return distinctEdges(lines).filter((edge) => !excludeAxisAlignedEdges || !isAxisAligned(edge));
}

type FindPiece = (point: Point) => TilePiece | null;

function visibleSegments(
  sides: readonly GroutEdge[],
  pieceAt: FindPiece,
  maxSegmentLength: number | undefined,
  sampleOffset: number,
): GroutEdge[] {
  return sides.flatMap(({ a, b }) => {
    const [dx, dy] = [b.x - a.x, b.y - a.y];
    const length = Math.hypot(dx, dy);
    const count = maxSegmentLength && maxSegmentLength > 0 ? Math.max(1, Math.ceil(length / maxSegmentLength)) : 4;
    const at = (share: number, aside = 0) => ({
      x: a.x + dx * share - (dy / length) * aside,
      y: a.y + dy * share + (dx / length) * aside,
    });
    return Array.from({ length: count }, (_, index) => index).flatMap((index) => {
      const middle = (index + 0.5) / count;
      const isJoint = pieceAt(at(middle, sampleOffset)) !== pieceAt(at(middle, -sampleOffset));
      return isJoint ? [{ a: at(index / count), b: at((index + 1) / count) }] : [];
    });
  });
}

/** Returns the outline of the visible part of a piece. */
export function outlineOf({ clipPath, shape, x, y, width, height }: TilePiece): readonly Point[] {
  if (clipPath && clipPath.length >= 3) return clipPath;
  const [middleX, middleY, right, bottom] = [x + width / 2, y + height / 2, x + width, y + height];
  return shape === 'diamond'
    ? [
        { x: middleX, y },
        { x: right, y: middleY },
        { x: middleX, y: bottom },
        { x, y: middleY },
      ]
    : [
        { x, y },
        { x: right, y },
        { x: right, y: bottom },
        { x, y: bottom },
      ];
}

const MIN_CELLS = 4;
const MAX_CELLS = 64;
/** Prevents a piece that ends on the line between two cells from being added to both. */
const CELL_INSET = 0.001;

/**
 * Returns a function that finds the topmost piece at a point. It uses a grid of cells to avoid searching all pieces.
 */
function createPieceFinder(pieces: readonly TilePiece[], width: number, height: number): FindPiece {
  const count = Math.min(MAX_CELLS, Math.max(MIN_CELLS, Math.ceil(Math.sqrt(pieces.length))));
  const cellOf = (position: number, length: number) =>
    Math.min(count - 1, Math.max(0, Math.floor((position / length) * count)));
  const cells = Array.from({ length: count * count }, (): TilePiece[] => []);
  for (const piece of pieces) {
    const lastCol = cellOf(piece.x + piece.width - CELL_INSET, width);
    const lastRow = cellOf(piece.y + piece.height - CELL_INSET, height);
    for (let row = cellOf(piece.y, height); row <= lastRow; row += 1) {
      for (let col = cellOf(piece.x, width); col <= lastCol; col += 1) cells[row * count + col]?.push(piece);
    }
  }
  return (point) => {
    if (point.x < 0 || point.y < 0 || point.x > width || point.y > height) return null;
    const cell = cells[cellOf(point.y, height) * count + cellOf(point.x, width)];
    return cell?.findLast((piece) => contains(piece, point)) ?? null;
  };
}

function contains(piece: TilePiece, point: Point): boolean {
  if (piece.clipPath && piece.clipPath.length >= 3) return isInside(piece.clipPath, point);
  const { x, y, width, height } = piece;
  if (piece.shape === 'diamond') {
    const across = Math.abs(point.x - x - width / 2) / (width / 2);
    const down = Math.abs(point.y - y - height / 2) / (height / 2);
    return across + down <= 1;
  }
  return point.x >= x && point.x <= x + width && point.y >= y && point.y <= y + height;
}

/** Uses the even-odd rule. */
function isInside(outline: readonly Point[], { x, y }: Point): boolean {
  const crossings = sidesOf(outline).filter(
    ({ a, b }) => a.y > y !== b.y > y && x < a.x + ((y - a.y) / (b.y - a.y)) * (b.x - a.x),
  );
  return crossings.length % 2 === 1;
}

function isAxisAligned({ a, b }: GroutEdge): boolean {
  return Math.abs(a.x - b.x) < AXIS_TOLERANCE || Math.abs(a.y - b.y) < AXIS_TOLERANCE;
}

/** Cleans up the grout lines of a pattern: clips them to the canvas, merges them and finds their intersections. */
import type { GroutEdge, GroutGraph, Point } from './tileLayout.ts';

/** Coordinates that differ by less than this are treated as equal. */
const TOLERANCE = 0.001;

export function buildGroutGraph(groutEdges: readonly GroutEdge[], width: number, height: number): GroutGraph {
  const clipped = clipGroutEdges(groutEdges, width, height);
  return { edges: mergeCollinear(clipped), junctions: findJunctions(clipped, width, height) };
}

export function clipGroutEdges(groutEdges: readonly GroutEdge[], width: number, height: number): GroutEdge[] {
  return distinctEdges(groutEdges.flatMap((edge) => clipEdge(edge, width, height) ?? []));
}

/** Removes duplicates, also in the opposite direction, and edges without a length. */
export function distinctEdges(edges: readonly GroutEdge[]): GroutEdge[] {
  const byKey = new Map<string, GroutEdge>();
  for (const edge of edges) {
    const key = edgeKey(edge);
    if (!isPoint(edge) && !byKey.has(key)) byKey.set(key, edge);
  }
  return [...byKey.values()];
}

/** Returns all different end points of the edges. */
export function endPoints(edges: readonly GroutEdge[]): Point[] {
  const byKey = new Map(edges.flatMap(({ a, b }) => [a, b]).map((point) => [pointKey(point), point]));
  return [...byKey.values()];
}

/** Clips the edge to the canvas with the Liang-Barsky algorithm. */
function clipEdge({ a, b }: GroutEdge, width: number, height: number): GroutEdge | null {
  const dx = b.x - a.x;
  const dy = b.y - a.y;
  let from = 0;
  let to = 1;
  for (const [direction, distance] of [
    [-dx, a.x],
    [dx, width - a.x],
    [-dy, a.y],
    [dy, height - a.y],
  ] as const) {
    if (Math.abs(direction) < TOLERANCE) {
      if (distance < -TOLERANCE) return null;
    } else if (direction < 0) {
      from = Math.max(from, distance / direction);
    } else {
      to = Math.min(to, distance / direction);
    }
  }
  if (from > to) return null;
  return { a: { x: a.x + from * dx, y: a.y + from * dy }, b: { x: a.x + to * dx, y: a.y + to * dy } };
}

interface LineSpan {
  direction: Point;
  offset: number;
  from: number;
  to: number;
}

/** Merges edges on the same line that overlap or touch. */
function mergeCollinear(edges: readonly GroutEdge[]): GroutEdge[] {
  const lines = Map.groupBy(edges.map(spanOf), ({ direction, offset }) => `${pointKey(direction)}:${rounded(offset)}`);
  return [...lines.values()].flatMap((spans) => {
    const merged: LineSpan[] = [];
    for (const span of spans.toSorted((one, other) => one.from - other.from)) {
      const last = merged.at(-1);
      if (last && span.from <= last.to + TOLERANCE) last.to = Math.max(last.to, span.to);
      else merged.push({ ...span });
    }
    return merged.map(edgeOf);
  });
}

function spanOf(edge: GroutEdge): LineSpan {
  const direction = directionOf(edge);
  const along = ({ x, y }: Point) => x * direction.x + y * direction.y;
  const across = ({ x, y }: Point) => y * direction.x - x * direction.y;
  return {
    direction,
    offset: (across(edge.a) + across(edge.b)) / 2,
    from: Math.min(along(edge.a), along(edge.b)),
    to: Math.max(along(edge.a), along(edge.b)),
  };
}

function edgeOf({ direction, offset, from, to }: LineSpan): GroutEdge {
  const at = (distance: number) =>
    roundPoint({
      x: distance * direction.x - offset * direction.y,
      y: distance * direction.y + offset * direction.x,
    });
  return { a: at(from), b: at(to) };
}

/**
 * Returns the points where lines meet. Points on the canvas edge are always included, because the next image starts
 * there when the pattern is repeated.
 */
function findJunctions(edges: readonly GroutEdge[], width: number, height: number): Point[] {
  const ends = edges.flatMap((edge) => {
    const direction = pointKey(directionOf(edge));
    return [edge.a, edge.b].map((point) => ({ point, direction }));
  });
  const isBoundary = ({ x, y }: Point) =>
    [x, width - x, y, height - y].some((distance) => Math.abs(distance) <= TOLERANCE);
  return [...Map.groupBy(ends, ({ point }) => pointKey(point)).values()].flatMap((meeting) => {
    const [first] = meeting;
    const isStraight = meeting.length === 2 && meeting.every(({ direction }) => direction === first?.direction);
    return first && (!isStraight || isBoundary(first.point)) ? roundPoint(first.point) : [];
  });
}

/** Returns a unit vector that is the same for an edge and its reverse. */
function directionOf({ a, b }: GroutEdge): Point {
  const length = Math.hypot(b.x - a.x, b.y - a.y);
  const x = (b.x - a.x) / length;
  const y = (b.y - a.y) / length;
  const isReversed = x < -TOLERANCE || (Math.abs(x) <= TOLERANCE && y < 0);
  return isReversed ? { x: -x, y: -y } : { x, y };
}

function isPoint({ a, b }: GroutEdge): boolean {
  return Math.abs(a.x - b.x) < TOLERANCE && Math.abs(a.y - b.y) < TOLERANCE;
}

function edgeKey({ a, b }: GroutEdge): string {
  const ends = [pointKey(a), pointKey(b)];
  const isForward = rounded(a.x) - rounded(b.x) || rounded(a.y) - rounded(b.y);
  return (isForward <= 0 ? ends : ends.toReversed()).join('|');
}

function pointKey({ x, y }: Point): string {
  return `${rounded(x)},${rounded(y)}`;
}

function rounded(value: number): number {
  return Math.round(value / TOLERANCE);
}

function roundPoint({ x, y }: Point): Point {
  return { x: rounded(x) / 1000, y: rounded(y) / 1000 };
}

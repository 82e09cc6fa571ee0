/** Finds the area of similar color around a pixel, and returns its outlines. */
import { shoelace } from '../objects/geometry.ts';

interface Pixels {
  data: Uint8ClampedArray;
  width: number;
  height: number;
}

interface Place {
  x: number;
  y: number;
}

/** The allowed difference per color channel (0 to 255), because scanned colors are never quite even. */
const TOLERANCE = 28;
/** In pixels. Shorter outlines are dust, and are ignored. */
const SHORTEST_OUTLINE = 12;
/** As a part of the filled area. Smaller holes are room names, symbols or columns, and are filled as well. */
const SMALLEST_HOLE = 0.05;
/** How far a simplified outline may differ from the pixels. */
const SMOOTHING = 1.2;

/** Returns the outer outline first, then the holes. Returns an empty array if the start is outside of the image. */
export function fillOutlines(pixels: Pixels, start: Place): Place[][] {
  const { width, height } = pixels;
  if (start.x < 0 || start.y < 0 || start.x >= width || start.y >= height) return [];
  // Holes run in the other direction, so their areas are negative.
  const rings = traceRings(floodFill(pixels, start), width, height).map((ring) => ({ ring, area: shoelace(ring) }));
  const filledArea = rings.reduce((sum, { area }) => sum + area, 0);
  return rings
    .filter(({ ring, area }) => ring.length >= SHORTEST_OUTLINE && (area > 0 || -area >= filledArea * SMALLEST_HOLE))
    .sort((a, b) => b.area - a.area)
    .map(({ ring }) => simplify(ring, SMOOTHING))
    .filter((ring) => ring.length >= 3);
}

function floodFill({ data, width, height }: Pixels, start: Place): Uint8Array {
  const filled = new Uint8Array(width * height);
  const first = start.y * width + start.x;
  const [red = 0, green = 0, blue = 0] = data.subarray(first * 4, first * 4 + 3);
  const isSimilar = (index: number) =>
    Math.abs((data[index * 4] ?? 0) - red) <= TOLERANCE &&
    Math.abs((data[index * 4 + 1] ?? 0) - green) <= TOLERANCE &&
    Math.abs((data[index * 4 + 2] ?? 0) - blue) <= TOLERANCE;
  const waiting = [first];
  filled[first] = 1;
  for (let index = waiting.pop(); index !== undefined; index = waiting.pop()) {
    const x = index % width;
    const neighbors = [x > 0 ? index - 1 : -1, x < width - 1 ? index + 1 : -1, index - width, index + width];
    for (const next of neighbors) {
      if (next < 0 || next >= filled.length || filled[next] || !isSimilar(next)) continue;
      filled[next] = 1;
      waiting.push(next);
    }
  }
  return filled;
}

/** Follows the edges between filled and empty pixels, with the filled ones on the right. */
function traceRings(filled: Uint8Array, width: number, height: number): Place[][] {
  const isFilled = (x: number, y: number) => x >= 0 && y >= 0 && x < width && y < height && filled[y * width + x] === 1;
  const columns = width + 1;
  /** The end corners of the edges that start at a corner. */
  const edges = new Map<number, number[]>();
  const addEdge = (from: number, to: number) => {
    const known = edges.get(from);
    if (known) known.push(to);
    else edges.set(from, [to]);
  };
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      if (!isFilled(x, y)) continue;
      const corner = y * columns + x;
      if (!isFilled(x, y - 1)) addEdge(corner, corner + 1);
      if (!isFilled(x + 1, y)) addEdge(corner + 1, corner + 1 + columns);
      if (!isFilled(x, y + 1)) addEdge(corner + 1 + columns, corner + columns);
      if (!isFilled(x - 1, y)) addEdge(corner + columns, corner);
    }
  }
  const rings: Place[][] = [];
  for (const first of edges.keys()) {
    while (edges.get(first)?.length) {
      const ring: Place[] = [];
      let corner = first;
      for (let next = edges.get(corner)?.pop(); next !== undefined; next = edges.get(corner)?.pop()) {
        ring.push({ x: corner % columns, y: Math.floor(corner / columns) });
        corner = next;
        if (corner === first) break;
      }
      rings.push(ring);
    }
  }
  return rings;
}

/** Removes corners that are close to a straight line between their neighbors. */
function simplify(ring: readonly Place[], tolerance: number): Place[] {
  const keep = new Uint8Array(ring.length);
  const half = Math.floor(ring.length / 2);
  const spans: [number, number][] = [
    [0, half],
    [half, ring.length - 1],
  ];
  keep[0] = 1;
  keep[half] = 1;
  keep[ring.length - 1] = 1;
  for (let span = spans.pop(); span; span = spans.pop()) {
    const [from, to] = span;
    const [a, b] = [ring[from], ring[to]];
    if (!a || !b) continue;
    const length = Math.hypot(b.x - a.x, b.y - a.y);
    let farthest = { index: -1, away: tolerance };
    for (let index = from + 1; index < to; index++) {
      const point = ring[index];
      if (!point) continue;
      const away = length
        ? Math.abs((b.x - a.x) * (a.y - point.y) - (a.x - point.x) * (b.y - a.y)) / length
        : Math.hypot(point.x - a.x, point.y - a.y);
      if (away > farthest.away) farthest = { index, away };
    }
    if (farthest.index < 0) continue;
    keep[farthest.index] = 1;
    spans.push([from, farthest.index], [farthest.index, to]);
  }
  return ring.filter((_point, index) => keep[index]);
}

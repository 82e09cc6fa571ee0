/** Calculations with points, polygons and strokes. They don't need a canvas. */
import type { FabricObject, XY } from 'fabric';
import type { Rect } from '../../../../shared/board/geometry/rects.ts';
import type { Size } from '../../../../shared/board/model.ts';
import { clampNumber } from '../../../../shared/records/numbers.ts';

export function distance(a: XY, b: XY): number {
  return Math.hypot(a.x - b.x, a.y - b.y);
}

export function boxOf(object: FabricObject): Rect {
  const { left: x, top: y, width, height } = object.getBoundingRect();
  return { x, y, width, height };
}

/**
 * Returns how far a box has to move so that the edge of the page doesn't cut it off. If it is larger than the page, its
 * beginning is on the page.
 */
export function shiftOntoPage({ x, y, width, height }: Rect, page: Size, margin = 0): XY {
  const shift = (start: number, length: number, room: number) =>
    Math.max(margin, Math.min(start, room - length - margin)) - start;
  return { x: shift(x, width, page.width), y: shift(y, height, page.height) };
}

export function moved({ x, y, width, height }: Rect, by: XY): Rect {
  return { x: x + by.x, y: y + by.y, width, height };
}

export function keepOnPage(object: FabricObject, page: Size): void {
  object.setCoords();
  const { x, y } = shiftOntoPage(boxOf(object), page);
  object.set({ left: object.left + x, top: object.top + y });
  object.setCoords();
}

/** Returns twice the signed area. It is negative if the points are in the opposite order. */
export function shoelace(points: readonly XY[]): number {
  return points.reduce((sum, point, index) => {
    const next = points[(index + 1) % points.length] ?? point;
    return sum + point.x * next.y - next.x * point.y;
  }, 0);
}

export function polygonArea(points: readonly XY[]): number {
  return Math.abs(shoelace(points)) / 2;
}

/** Returns whether two sides of the polygon cross. Parts of its area are then counted twice, or subtracted. */
export function hasCrossingSides(points: readonly XY[]): boolean {
  const sides = points.map((start, index) => [start, points[(index + 1) % points.length] ?? start] as const);
  // Neighbors meet at a corner. Because of rounding errors, this can look like a crossing.
  const areNeighbors = (one: Side, other: Side) => one[1] === other[0] || other[1] === one[0];
  return sides.some((side, index) =>
    sides.slice(index + 1).some((other) => !areNeighbors(side, other) && cross(side, other)),
  );
}

type Side = readonly [XY, XY];

function cross(one: Side, other: Side): boolean {
  const separates = ([start, end]: Side, [first, second]: Side) =>
    shoelace([start, end, first]) * shoelace([start, end, second]) < 0;
  return separates(one, other) && separates(other, one);
}

/**
 * Returns the centroid if it is inside the polygon, otherwise the center of the bounding box (for example for an
 * L-shaped room).
 */
export function polygonLabelPoint(points: readonly XY[]): XY {
  const doubled = shoelace(points);
  if (Math.abs(doubled) > 1e-9) {
    const centroid = { x: 0, y: 0 };
    for (const [index, point] of points.entries()) {
      const next = points[(index + 1) % points.length] ?? point;
      const term = point.x * next.y - next.x * point.y;
      centroid.x += ((point.x + next.x) * term) / (3 * doubled);
      centroid.y += ((point.y + next.y) * term) / (3 * doubled);
    }
    if (isInside(centroid, points)) return centroid;
  }
  const { left, top, width, height } = boundsOf(points);
  return { x: left + width / 2, y: top + height / 2 };
}

export function isInside({ x, y }: XY, polygon: readonly XY[]): boolean {
  let inside = false;
  for (const [index, a] of polygon.entries()) {
    const b = polygon[(index + 1) % polygon.length] ?? a;
    if (a.y > y !== b.y > y && x < ((b.x - a.x) * (y - a.y)) / (b.y - a.y) + a.x) inside = !inside;
  }
  return inside;
}

export function boundsOf(points: readonly XY[]): { left: number; top: number; width: number; height: number } {
  const xs = points.map(({ x }) => x);
  const ys = points.map(({ y }) => y);
  const [left, top] = [Math.min(...xs), Math.min(...ys)];
  return { left, top, width: Math.max(...xs) - left, height: Math.max(...ys) - top };
}

/** With Shift, lines are limited to steps of 45 degrees. */
export function constrainedLine(start: XY, end: XY, isConstrained: boolean): XY {
  if (!isConstrained) return end;
  const step = Math.PI / 4;
  const angle = Math.round(Math.atan2(end.y - start.y, end.x - start.x) / step) * step;
  const length = distance(start, end);
  return { x: start.x + Math.cos(angle) * length, y: start.y + Math.sin(angle) * length };
}

/** With Shift, boxes become squares. */
export function constrainedBox(start: XY, end: XY, isConstrained: boolean): XY {
  if (!isConstrained) return end;
  const side = Math.max(Math.abs(end.x - start.x), Math.abs(end.y - start.y));
  return {
    x: start.x + side * (Math.sign(end.x - start.x) || 1),
    y: start.y + side * (Math.sign(end.y - start.y) || 1),
  };
}

/** Returns the remaining parts of a stroke, or null if the eraser does not touch it. */
export function eraseFromPolyline(points: readonly XY[], eraser: XY, radius: number, extra = 0): XY[][] | null {
  if (points.length < 2) return null;
  const reach = Math.max(0, radius) + Math.max(0, extra);
  const hit = new Set<number>();
  for (const [index, point] of points.entries()) {
    if (distance(point, eraser) < reach) hit.add(index);
    const next = points[index + 1];
    if (next && distanceToSegment(eraser, point, next) < reach) hit.add(index).add(index + 1);
  }
  if (hit.size === 0) return null;
  const pieces: XY[][] = [[]];
  for (const [index, point] of points.entries()) {
    if (hit.has(index)) pieces.push([]);
    else pieces.at(-1)?.push(point);
  }
  return pieces.filter((piece) => piece.length >= 2);
}

function distanceToSegment(point: XY, from: XY, to: XY): number {
  const squared = (to.x - from.x) ** 2 + (to.y - from.y) ** 2;
  const share = squared && ((point.x - from.x) * (to.x - from.x) + (point.y - from.y) * (to.y - from.y)) / squared;
  const along = Math.min(1, Math.max(0, share));
  return distance(point, { x: from.x + (to.x - from.x) * along, y: from.y + (to.y - from.y) * along });
}

/** Adds points to the stroke, so that the edge of an erased gap looks round. */
export function densePolyline(points: readonly XY[], step: number): XY[] {
  return points.flatMap((point, index) => {
    const next = points[index + 1];
    if (!next) return [point];
    const count = Math.max(1, Math.ceil(distance(point, next) / step));
    return Array.from({ length: count }, (_, part) => ({
      x: point.x + ((next.x - point.x) * part) / count,
      y: point.y + ((next.y - point.y) * part) / count,
    }));
  });
}

interface PictureBox extends XY {
  width: number;
  height: number;
}

/** The size of a single new image, or of the grid of dropped ones, as a fraction of the page. */
const PICTURE_SHARE = 0.6;
/** The size of the grid of other new images, as a fraction of the page. */
const GRID_SHARE = 0.9;
/** The size of an image in a grid, as a fraction of its cell. */
const CELL_SHARE = 0.92;

/**
 * Returns the centers and maximum sizes of new images on a page. Several images are placed in a grid: around `middle` if they
 * were dropped there, otherwise on the whole page.
 */
export function picturePlaces(count: number, page: Size, middle: XY, isDropped = false): PictureBox[] {
  const share = count === 1 || isDropped ? PICTURE_SHARE : GRID_SHARE;
  const [width, height] = [page.width * share, page.height * share];
  if (count === 1) return [{ ...middle, width, height }];
  const center = isDropped
    ? {
        x: clampNumber(middle.x, width / 2, page.width - width / 2),
        y: clampNumber(middle.y, height / 2, page.height - height / 2),
      }
    : { x: page.width / 2, y: page.height / 2 };
  const columns = Math.ceil(Math.sqrt(count));
  const rows = Math.ceil(count / columns);
  const cell = { width: width / columns, height: height / rows };
  return Array.from({ length: count }, (_, index) => {
    const row = Math.floor(index / columns);
    const inRow = Math.min(columns, count - row * columns);
    return {
      x: center.x + ((index % columns) - (inRow - 1) / 2) * cell.width,
      y: center.y + (row - (rows - 1) / 2) * cell.height,
      width: cell.width * CELL_SHARE,
      height: cell.height * CELL_SHARE,
    };
  });
}

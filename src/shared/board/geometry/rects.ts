/*
 * Basic geometry on rectangles given by their top left corner and size, with y growing downwards.
 * The functions keep no state and return new values instead of changing their arguments. Whether a
 * shared edge counts depends on the question: overlapping needs more than touching, while
 * containing includes the border.
 */
import type { Point, Size } from '../model.ts';

export type Rect = Point & Size;

/** Returns the common area of two rectangles. */
export function intersectionOf(first: Rect, second: Rect): Rect | null {
  // The common area starts at the larger start and ends at the smaller end. For spans 0 to 10 and
  // 6 to 20, that is 6 with a width of 4. Touching rectangles give a width of 0 and thus null.
  const [x, y] = [Math.max(first.x, second.x), Math.max(first.y, second.y)];
  const width = Math.min(first.x + first.width, second.x + second.width) - x;
  const height = Math.min(first.y + first.height, second.y + second.height) - y;
  return width > 0 && height > 0 ? { x, y, width, height } : null;
}

export function unionOf(rects: Iterable<Rect>): Rect | null {
  // The first rectangle replaces these infinite values. If there is none, left stays greater than
  // right and the result is null.
  let [left, top, right, bottom] = [Infinity, Infinity, -Infinity, -Infinity];
  for (const { x, y, width, height } of rects) {
    left = Math.min(left, x);
    top = Math.min(top, y);
    right = Math.max(right, x + width);
    bottom = Math.max(bottom, y + height);
  }
  return left <= right ? { x: left, y: top, width: right - left, height: bottom - top } : null;
}

/**
 * The strict comparisons exclude rectangles that merely touch. A rectangle without area can still
 * overlap one that surrounds it, although `intersectionOf` returns null for that pair.
 */
export function overlaps(first: Rect, second: Rect): boolean {
  return (
    first.x < second.x + second.width &&
    second.x < first.x + first.width &&
    first.y < second.y + second.height &&
    second.y < first.y + first.height
  );
}

export function contains(outer: Rect, inner: Rect): boolean {
  return (
    outer.x <= inner.x &&
    outer.y <= inner.y &&
    outer.x + outer.width >= inner.x + inner.width &&
    outer.y + outer.height >= inner.y + inner.height
  );
}

export function containsPoint({ x, y, width, height }: Rect, point: Point): boolean {
  return point.x >= x && point.y >= y && point.x <= x + width && point.y <= y + height;
}

/**
 * Each amount is added on both sides, so 5 makes a width of 20 into 30. Negative amounts shrink
 * the rectangle.
 */
export function expandRect({ x, y, width, height }: Rect, byWidth: number, byHeight = byWidth): Rect {
  return { x: x - byWidth, y: y - byHeight, width: width + 2 * byWidth, height: height + 2 * byHeight };
}

/** Returns the rectangle between two opposite corners, in any order. */
export function rectBetween(first: Point, second: Point): Rect {
  return {
    x: Math.min(first.x, second.x),
    y: Math.min(first.y, second.y),
    width: Math.abs(first.x - second.x),
    height: Math.abs(first.y - second.y),
  };
}

/** Returns the distance between a point and the line from `start` to `end`. */
export function distanceToLine(point: Point, start: Point, end: Point): number {
  const [dx, dy] = [end.x - start.x, end.y - start.y];
  // This is the squared length, which the projection below divides by.
  const length = dx * dx + dy * dy;
  // The share of the way along the line, limited to its ends. For a line from (0, 0) to (10, 0),
  // the point (13, 4) gives 1.3, limited to 1, and so a distance of 5. If both ends coincide, 0
  // measures from `start`.
  const along = length ? Math.max(0, Math.min(1, ((point.x - start.x) * dx + (point.y - start.y) * dy) / length)) : 0;
  return Math.hypot(point.x - start.x - along * dx, point.y - start.y - along * dy);
}

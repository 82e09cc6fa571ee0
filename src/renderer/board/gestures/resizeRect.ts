/** Computes the new rectangle when a resize handle is dragged. */
import type { Rect } from '../../../shared/board/geometry/rects.ts';
import type { Point, Size } from '../../../shared/board/model.ts';

/** -1 is the left or top side, 1 the right or bottom side, 0 a side that does not change. */
export interface ResizeHandle {
  x: -1 | 0 | 1;
  y: -1 | 0 | 1;
}

export interface ResizeRules {
  minSize: Size;
  keepProportions?: boolean;
  /** Resizes around the center, so that both sides move. */
  aboutCenter?: boolean;
}

export function resizedRect(
  start: Rect,
  handle: ResizeHandle,
  travel: Point,
  { minSize, keepProportions = false, aboutCenter = false }: ResizeRules,
): Rect {
  const reach = aboutCenter ? 2 : 1;
  let width = Math.max(minSize.width, start.width + handle.x * travel.x * reach);
  let height = Math.max(minSize.height, start.height + handle.y * travel.y * reach);
  if (keepProportions) {
    const smallest = Math.max(minSize.width / start.width, minSize.height / start.height);
    const wanted = [handle.x !== 0 && width / start.width, handle.y !== 0 && height / start.height];
    const scale = Math.max(smallest, ...wanted.filter((ratio) => ratio !== false));
    [width, height] = [start.width * scale, start.height * scale];
  }
  return {
    x: start.x + (start.width - width) * fixedShare(handle.x, aboutCenter),
    y: start.y + (start.height - height) * fixedShare(handle.y, aboutCenter),
    width,
    height,
  };
}

/** Returns the fixed point of the resize, as a fraction of the side. */
function fixedShare(side: -1 | 0 | 1, aboutCenter: boolean): number {
  return aboutCenter || side === 0 ? 0.5 : (1 - side) / 2;
}

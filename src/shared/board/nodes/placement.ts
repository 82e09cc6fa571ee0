/** Determines the position and size of new nodes. */
import type { Point, Size } from '../model.ts';
import { DEFAULT_NODE_SIZE } from './nodeKinds.ts';

interface PlacedNode {
  position?: Partial<Point> | undefined;
  style?: { width?: unknown; height?: unknown } | undefined;
  /**
   * Read by `nodeRect` if `style` has no size. The search for free space ignores it.
   */
  width?: unknown;
  height?: unknown;
}

/**
 * Applies to both axes in both directions. The limit itself is still allowed.
 */
const FARTHEST_COORDINATE = 10_000_000;
const MOST_ATTEMPTS = 50;
const ATTEMPTS_PER_ROW = 5;

/**
 * Anything but an object gives the fallback without a warning. Coordinates are converted with
 * `Number`, so "12" is valid, while a missing one becomes NaN and the whole position is replaced,
 * not just that axis. The result is a new object in each case.
 */
export function sanitizePosition(position: unknown, fallback: Point = { x: 0, y: 0 }): Point {
  if (typeof position !== 'object' || position === null) return { ...fallback };
  const { x, y } = position as Partial<Record<'x' | 'y', unknown>>;
  const point = { x: Number(x), y: Number(y) };
  if (!Number.isFinite(point.x) || !Number.isFinite(point.y)) {
    console.warn('[sanitizePosition] NaN/Infinity 포착 → fallback 사용', position, fallback);
    return { ...fallback };
  }
  if (Math.max(Math.abs(point.x), Math.abs(point.y)) > FARTHEST_COORDINATE) {
    console.warn('[sanitizePosition] 비정상적 거대 좌표 → fallback 사용', position, fallback);
    return { ...fallback };
  }
  return point;
}

/** Returns the first free position: the start itself, then to the right, then in the rows below. */
export function findFreeNodePosition(
  start: Point,
  existingNodes: readonly PlacedNode[],
  width: number = DEFAULT_NODE_SIZE.width,
  height: number = DEFAULT_NODE_SIZE.height,
  gap = 20,
): Point {
  // A size that is missing, zero or not a number, such as "auto", counts as the default of 170.
  const taken = existingNodes.map((node) => {
    const { x = 0, y = 0 } = node.position ?? {};
    const right = x + (Number(node.style?.width) || DEFAULT_NODE_SIZE.width);
    const bottom = y + (Number(node.style?.height) || DEFAULT_NODE_SIZE.height);
    return { x, y, right, bottom };
  });
  // Attempt 7 is column 2 of row 1. With the default size and gap, that is 380 to the right of the
  // start and 190 below it.
  const placeOf = (attempt: number): Point => ({
    x: start.x + (attempt % ATTEMPTS_PER_ROW) * (width + gap),
    y: start.y + Math.floor(attempt / ATTEMPTS_PER_ROW) * (height + gap),
  });
  for (let attempt = 0; attempt < MOST_ATTEMPTS; attempt += 1) {
    const { x, y } = placeOf(attempt);
    // It is enough to be clear of the other node on one side, but by the full gap. Exactly the gap
    // counts as free: next to a node that ends at 170, x = 190 fits.
    const isFree = taken.every(
      (other) =>
        x + width + gap <= other.x || x >= other.right + gap || y + height + gap <= other.y || y >= other.bottom + gap,
    );
    if (isFree) return { x, y };
  }
  // This place, the first one of the eleventh row, isn't checked and may overlap another node. It
  // makes sure that callers get a position.
  return placeOf(MOST_ATTEMPTS);
}

/** Returns the position at which a node is centered in the visible area. */
export function viewportCenterPosition({
  viewportRect,
  screenToFlowPosition = (point) => point,
  nodeStyle,
}: {
  viewportRect?: { left?: number; top?: number; width?: number; height?: number } | null;
  screenToFlowPosition?: (point: Point) => Point;
  nodeStyle?: PlacedNode['style'] | null;
}): Point {
  const { left = 0, top = 0, width = 1, height = 1 } = viewportRect ?? {};
  // The center is converted before half the node is subtracted, because the viewport is measured
  // on screen but the node in board units.
  const center = screenToFlowPosition({
    x: left + (width > 0 ? width : 1) / 2,
    y: top + (height > 0 ? height : 1) / 2,
  });
  return {
    x: center.x - (Number(nodeStyle?.width) || DEFAULT_NODE_SIZE.width) / 2,
    y: center.y - (Number(nodeStyle?.height) || DEFAULT_NODE_SIZE.height) / 2,
  };
}

/**
 * Unlike in the search for free space, a missing size is 0 here, so the rectangle can be empty.
 */
export function nodeRect(node: PlacedNode): { x: number; y: number; right: number; bottom: number } {
  const { x = 0, y = 0 } = node.position ?? {};
  const width = Number(node.style?.width || node.width) || 0;
  const height = Number(node.style?.height || node.height) || 0;
  return { x, y, right: x + width, bottom: y + height };
}

/** Changes the aspect ratio but keeps the longer side. Returns null if the size would hardly change. */
export function fitAspectSize({ width, height }: Size, aspectWidth: number, aspectHeight: number): Size | null {
  if (![width, height, aspectWidth, aspectHeight].every((side) => Number.isFinite(side) && side > 0)) return null;
  const long = Math.round(Math.max(width, height));
  // Extreme ratios would round to 0, so the shorter side is at least 1.
  const short = (ratio: number) => Math.max(1, Math.round(Math.max(width, height) * ratio));
  const size =
    aspectWidth >= aspectHeight
      ? { width: long, height: short(aspectHeight / aspectWidth) }
      : { width: short(aspectWidth / aspectHeight), height: long };
  // Rounding alone can change a side by one, so such a difference doesn't count. Without this,
  // 1000 × 562 would be changed to 1000 × 563 for 16:9.
  const isSame = Math.abs(size.width - width) <= 1 && Math.abs(size.height - height) <= 1;
  return isSame ? null : size;
}

export type LoadNaturalSize = (imageAddress: string) => Promise<Size>;

/**
 * Returns the size of an image, reduced so that its longer side fits. If the image can't be loaded, returns a square.
 */
export async function imageDisplaySize(
  imageAddress: string,
  longestSide: number,
  loadNaturalSize: LoadNaturalSize,
): Promise<Size & { naturalWidth: number; naturalHeight: number }> {
  const square = { width: longestSide, height: longestSide };
  const natural = await loadNaturalSize(imageAddress).catch(() => square);
  // Covers images that load but report no size. The natural size that is returned is then that of
  // the square, too.
  const usable = natural.width > 0 && natural.height > 0 ? natural : square;
  return { ...fittedSize(usable, longestSide), naturalWidth: usable.width, naturalHeight: usable.height };
}

/**
 * The scale is at most 1, so small images aren't enlarged. Each side is at least 1: 4000 × 2 with
 * a longest side of 360 becomes 360 × 1, not 360 × 0.
 */
export function fittedSize({ width, height }: Size, longestSide: number): Size {
  const scale = Math.min(1, longestSide / Math.max(width, height));
  const fitted = (side: number) => Math.max(1, Math.round(side * scale));
  return { width: fitted(width), height: fitted(height) };
}

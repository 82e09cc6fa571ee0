/** Sizes and positions of nodes on a canvas, where they may be stored, measured or both. */
import type { Point, Size } from '../model.ts';
import { type Rect, unionOf } from './rects.ts';

/**
 * Sizes are `unknown` because they can be numbers, text or missing. The functions below convert
 * them with `Number`.
 */
export interface CanvasNode {
  id: string;
  type?: string | undefined;
  position: Point;
  parentId?: string | undefined;
  /** In board coordinates. Set once the canvas has calculated it. */
  positionAbsolute?: Point | undefined;
  width?: unknown;
  height?: unknown;
  measured?: { width?: unknown; height?: unknown } | undefined;
  style?: { width?: unknown; height?: unknown } | undefined;
}

export interface Bounds extends Rect {
  left: number;
  right: number;
  top: number;
  bottom: number;
  centerX: number;
  centerY: number;
}

export interface SelectionBounds extends Bounds {
  /** The nodes that could be measured, in their original order. */
  nodeIds: readonly string[];
}

/** Returns 0 for an unknown side. */
export function nodeSize({ width, height, measured, style }: CanvasNode): Size {
  // The `||` also skips a stored 0, so a width of 0 with a measured width of 120 gives 120. Text
  // that is not a plain number, such as "50%", becomes NaN and then 0.
  return {
    width: Number(width || measured?.width || style?.width) || 0,
    height: Number(height || measured?.height || style?.height) || 0,
  };
}

/**
 * Unlike `measureNode`, this ignores `measured`, so a node whose size is known only from measuring
 * gives null.
 */
export function nodeRect(node: CanvasNode): Rect | null {
  const { x, y } = boardPosition(node);
  const [width, height] = [Number(node.width || node.style?.width), Number(node.height || node.style?.height)];
  return [x, y, width, height].every(Number.isFinite) && width > 0 && height > 0 ? { x, y, width, height } : null;
}

/**
 * Nodes without a usable size or position are left out instead of spoiling the union. If none
 * remain, `unionOf` gets an empty list and the result is null.
 */
export function measureSelectionBounds(nodes: readonly CanvasNode[]): SelectionBounds | null {
  const measured = nodes.flatMap((node) => {
    const bounds = measureNode(node);
    return bounds ? [{ id: node.id, bounds }] : [];
  });
  const rect = unionOf(measured.map(({ bounds }) => bounds));
  return rect && { ...boundsOf(rect), nodeIds: measured.map(({ id }) => id) };
}

export function measureNode(node: CanvasNode): Bounds | null {
  const { x, y } = boardPosition(node);
  const { width, height } = nodeSize(node);
  return Number.isFinite(x) && Number.isFinite(y) && width > 0 && height > 0 ? boundsOf({ x, y, width, height }) : null;
}

/**
 * The edges and centers are derived here from the rectangle, so they agree with it: x 10 and width
 * 40 give right 50 and centerX 30.
 */
export function boundsOf({ x, y, width, height }: Rect): Bounds {
  const [right, bottom] = [x + width, y + height];
  return { left: x, right, top: y, bottom, x, y, width, height, centerX: (x + right) / 2, centerY: (y + bottom) / 2 };
}

/**
 * Here the point is an offset, not a new position. The bounds are rebuilt so that edges and
 * centers move too.
 */
export function movedBounds(bounds: Bounds, { x, y }: Point): Bounds {
  return boundsOf({ x: bounds.x + x, y: bounds.y + y, width: bounds.width, height: bounds.height });
}

/** Returns the board coordinates to which the node's position is relative. */
export function originOf({ position, positionAbsolute }: CanvasNode): Point {
  // A node at 30 within its parent and at 130 on the board has its origin at 100. Without an
  // absolute position, the origin is taken as 0, which matches the fallback in `boardPosition`.
  return positionAbsolute ? { x: positionAbsolute.x - position.x, y: positionAbsolute.y - position.y } : { x: 0, y: 0 };
}

function boardPosition({ position, positionAbsolute }: CanvasNode): Point {
  return positionAbsolute ?? position;
}

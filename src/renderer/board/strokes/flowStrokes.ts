/** Freehand strokes that belong to the board, not to a node. Their points, widths and positions are in board units. */
import { containsPoint, distanceToLine, expandRect, type Rect, unionOf } from '../../../shared/board/geometry/rects.ts';
import type { FlowStroke, Point } from '../../../shared/board/model.ts';

export type PenKind = 'pen' | 'highlighter';

export const HIGHLIGHTER_OPACITY = 0.35;
const SCREEN_WIDTHS: Readonly<Record<PenKind, number>> = { pen: 1, highlighter: 5 };

export interface StrokeDrawing {
  id: string;
  tool: PenKind;
  color: string;
  brushSize: number;
  zoom: number;
  points: readonly Point[];
}

/** Creates a stroke with the same width on the screen at every zoom. Returns null for a single point. */
export function createFlowStroke({ id, tool, color, brushSize, zoom, points }: StrokeDrawing): FlowStroke | null {
  const sound = points.filter(({ x, y }) => Number.isFinite(x) && Number.isFinite(y));
  if (!id || sound.length < 2) return null;
  return {
    id,
    points: sound.map(({ x, y }) => ({ x: round(x), y: round(y) })),
    color,
    size: round((SCREEN_WIDTHS[tool] * brushSize) / zoom),
    tool,
    opacity: tool === 'highlighter' ? HIGHLIGHTER_OPACITY : 1,
  };
}

/** In window pixels. */
const STROKE_REACH = 6;
const NOWHERE: Rect = { x: 0, y: 0, width: 0, height: 0 };
const shapes = new WeakMap<FlowStroke, { points: readonly Point[]; bounds: Rect; path: string }>();

export function strokePoints(stroke: FlowStroke): readonly Point[] {
  return shapeOf(stroke).points;
}

export function strokeBounds(stroke: FlowStroke): Rect {
  return shapeOf(stroke).bounds;
}

/** Returns the topmost stroke near the point. */
export function strokeAt(strokes: readonly FlowStroke[], point: Point, zoom: number): FlowStroke | null {
  const reach = STROKE_REACH / zoom;
  const isNear = (stroke: FlowStroke) => {
    const width = Number(stroke.size) || 0;
    if (!containsPoint(expandRect(strokeBounds(stroke), reach + width), point)) return false;
    const points = strokePoints(stroke);
    return points.some((end, index) => distanceToLine(point, points[index - 1] ?? end, end) <= reach + width / 2);
  };
  return strokes.findLast(isNear) ?? null;
}

/** Draws curves through the midpoints between the points, so that fast strokes have no sharp corners. */
export function strokePath(stroke: FlowStroke): string {
  return shapeOf(stroke).path;
}

export function movedStroke({ id, points }: FlowStroke, travel: Point) {
  const moved = pointsOf(points).map(({ x, y }) => ({ x: round(x + travel.x), y: round(y + travel.y) }));
  return { id, set: { points: moved } };
}

export function smoothPath(points: readonly Point[]): string {
  const [first, ...others] = points;
  if (!first) return '';
  const last = others.at(-1) ?? first;
  const curves = others.slice(0, -1).map(({ x, y }, index) => {
    const next = others[index + 1] ?? last;
    return `Q${x} ${y} ${(x + next.x) / 2} ${(y + next.y) / 2}`;
  });
  return `M${first.x} ${first.y}${curves.join('')}L${last.x} ${last.y}`;
}

function shapeOf(stroke: FlowStroke) {
  const known = shapes.get(stroke);
  if (known) return known;
  const points = pointsOf(stroke.points);
  const bounds = unionOf(points.map(({ x, y }) => ({ x, y, width: 0, height: 0 }))) ?? NOWHERE;
  const shape = { points, bounds, path: smoothPath(points) };
  shapes.set(stroke, shape);
  return shape;
}

function pointsOf(value: unknown): Point[] {
  return Array.isArray(value) ? value.filter((point) => Number.isFinite(point?.x) && Number.isFinite(point?.y)) : [];
}

/** Rounds to tenths, which is precise enough and keeps the stored data of long strokes small. */
function round(value: number): number {
  return Math.round(value * 10) / 10;
}

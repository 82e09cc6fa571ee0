/** Strokes that were put together into one node. They keep the size in which they were drawn, and scale with the node. */

import { type Rect, unionOf } from '../../../../shared/board/geometry/rects.ts';
import type { BoardNode, FlowStroke, PlainRecord, Point } from '../../../../shared/board/model.ts';
import { movedStroke, strokeBounds, strokePath } from '../../strokes/flowStrokes.ts';

export interface DrawnLine {
  id: string;
  path: string;
  color: string;
  size: number;
  opacity: number;
}

interface Drawing {
  width: number;
  height: number;
  lines: readonly DrawnLine[];
}

const drawings = new WeakMap<PlainRecord, Drawing>();

export function drawingOf({ data }: BoardNode): Drawing {
  const known = drawings.get(data);
  if (known) return known;
  const strokes = Array.isArray(data.strokes) ? (data.strokes as FlowStroke[]) : [];
  const drawing = {
    width: Number(data.width) || 1,
    height: Number(data.height) || 1,
    lines: strokes.map(drawnLine),
  };
  drawings.set(data, drawing);
  return drawing;
}

export function drawnLine(stroke: FlowStroke): DrawnLine {
  return {
    id: String(stroke.id),
    path: strokePath(stroke),
    color: typeof stroke.color === 'string' ? stroke.color : 'currentColor',
    size: Number(stroke.size) || 2,
    opacity: typeof stroke.opacity === 'number' ? stroke.opacity : 1,
  };
}

export function createDrawNode(strokes: readonly FlowStroke[]): BoardNode | null {
  const area = unionOf(strokes.map(inkBounds));
  if (!area) return null;
  const { x, y, width, height } = area;
  const inside = strokes.map((stroke) => ({ ...stroke, ...movedStroke(stroke, { x: -x, y: -y }).set }));
  return {
    id: `draw_${crypto.randomUUID()}`,
    type: 'drawNode',
    position: { x, y },
    style: { width, height },
    data: { strokes: inside as PlainRecord[], width, height, locked: false },
  };
}

/** The other way: the strokes of a drawing as they lie on the board. */
export function strokesOfDrawing({ data }: BoardNode, { x, y, width, height }: Rect): FlowStroke[] {
  const strokes = Array.isArray(data.strokes) ? (data.strokes as FlowStroke[]) : [];
  const scale: Point = { x: width / (Number(data.width) || 1), y: height / (Number(data.height) || 1) };
  return strokes.map((stroke) => ({
    ...stroke,
    id: `stroke_${crypto.randomUUID()}`,
    size: (Number(stroke.size) || 2) * scale.x,
    points: (stroke.points as Point[]).map((point) => ({ x: x + point.x * scale.x, y: y + point.y * scale.y })),
  }));
}

function inkBounds(stroke: FlowStroke): Rect {
  const { x, y, width, height } = strokeBounds(stroke);
  const ink = (Number(stroke.size) || 0) / 2 + 1;
  return { x: x - ink, y: y - ink, width: width + 2 * ink, height: height + 2 * ink };
}

/** A drawing node combines several strokes. They keep their original coordinates and are scaled with the node. */

import { type Rect, unionOf } from '../../../../shared/board/geometry/rects.ts';
import type { BoardNode, FlowStroke, PlainRecord, Point } from '../../../../shared/board/model.ts';
import { finiteNumberOf, isRecord, listOf, textOf } from '../../../../shared/records/looseValues.ts';
import { movedStroke, strokeBounds, strokePath, strokePoints } from '../../strokes/flowStrokes.ts';
import { plainColorOf } from '../colors.ts';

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

/**
 * Caches the computed lines by the data object itself. Data must therefore be replaced and not
 * changed in place, otherwise the old lines stay in use. Entries can be collected together with
 * their data.
 */
const drawings = new WeakMap<PlainRecord, Drawing>();

export function drawingOf({ data }: BoardNode): Drawing {
  const known = drawings.get(data);
  if (known) return known;
  // A missing or zero size becomes 1, because the size is used as a divisor when scaling.
  const drawing = {
    width: finiteNumberOf(data.width) || 1,
    height: finiteNumberOf(data.height) || 1,
    lines: strokesIn(data).map(drawnLine),
  };
  drawings.set(data, drawing);
  return drawing;
}

/**
 * A size of 0 becomes 2, but an opacity of 0 is kept, because only its type is checked.
 */
export function drawnLine(stroke: FlowStroke): DrawnLine {
  return {
    id: textOf(stroke.id),
    path: strokePath(stroke),
    color: plainColorOf(stroke.color) || 'currentColor',
    size: finiteNumberOf(stroke.size) || 2,
    opacity: typeof stroke.opacity === 'number' ? stroke.opacity : 1,
  };
}

export function paintLines(surface: OffscreenCanvasRenderingContext2D, lines: readonly DrawnLine[]): void {
  surface.lineCap = 'round';
  surface.lineJoin = 'round';
  // Multiplies each line's opacity by the alpha that was already set: 0.5 and 0.35 give 0.175. The
  // surface keeps the last values, so the caller has to save and restore it.
  const { globalAlpha } = surface;
  for (const { path, color, size, opacity } of lines) {
    surface.globalAlpha = globalAlpha * opacity;
    surface.strokeStyle = color;
    surface.lineWidth = size;
    surface.stroke(new Path2D(path));
  }
}

export function createDrawNode(strokes: readonly FlowStroke[]): BoardNode | null {
  const area = unionOf(strokes.map(inkBounds));
  if (!area) return null;
  const { x, y, width, height } = area;
  // Shifts the strokes so that their coordinates start at the corner of the combined area.
  const inside = strokes.map((stroke) => ({ ...stroke, ...movedStroke(stroke, { x: -x, y: -y }).set }));
  // The size is stored twice: the style can change when the node is resized, while the data keeps
  // the original size for the scale.
  return {
    id: `draw_${crypto.randomUUID()}`,
    type: 'drawNode',
    position: { x, y },
    style: { width, height },
    data: { strokes: inside as PlainRecord[], width, height, locked: false },
  };
}

/** Converts a drawing back to separate strokes at their current place on the board. */
export function strokesOfDrawing(node: BoardNode, { x, y, width, height }: Rect): FlowStroke[] {
  const drawn = drawingOf(node);
  // A drawing of 100 by 50 shown at 200 by 150 has the scales 2 and 3. With the corner at (300,
  // 100), the point (10, 10) moves to (320, 130). Line widths follow the horizontal scale only, so
  // 4 becomes 8.
  const scale: Point = { x: width / drawn.width, y: height / drawn.height };
  return strokesIn(node.data).map((stroke) => ({
    ...stroke,
    id: `stroke_${crypto.randomUUID()}`,
    size: drawnLine(stroke).size * scale.x,
    points: strokePoints(stroke).map((point) => ({ x: x + point.x * scale.x, y: y + point.y * scale.y })),
  }));
}

function strokesIn({ strokes }: PlainRecord): FlowStroke[] {
  return listOf(strokes).filter(isRecord) as FlowStroke[];
}

/**
 * Extends the bounds by half the line width plus 1, so that thick lines are not cut off. A size of
 * 4 adds 3 on each side, and 100 by 50 becomes 106 by 56.
 */
function inkBounds(stroke: FlowStroke): Rect {
  const { x, y, width, height } = strokeBounds(stroke);
  const ink = drawnLine(stroke).size / 2 + 1;
  return { x: x - ink, y: y - ink, width: width + 2 * ink, height: height + 2 * ink };
}

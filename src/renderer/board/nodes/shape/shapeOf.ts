import type { Rect } from '../../../../shared/board/geometry/rects.ts';
import type { BoardNode, Point } from '../../../../shared/board/model.ts';
import { SHAPE_DEFAULTS } from '../../../../shared/board/nodes/nodeFactories.ts';
import { finiteNumberOf, recordOf } from '../../../../shared/records/looseValues.ts';
import { plainColorOf } from '../colors.ts';
import { type FillData, fillOf } from '../nodeData.ts';
import { isOpenShape, type LineEnds, lineEnds, SHAPES, type ShapeKind } from './shapes.ts';

export const STROKE_STYLES = ['solid', 'dashed', 'dotted'] as const;
export type StrokeStyle = (typeof STROKE_STYLES)[number];

export const MAX_STROKE_WIDTH = 24;

export type ShapeData = FillData & {
  shape: ShapeKind;
  strokeColor: string;
  strokeStyle: StrokeStyle;
  strokeWidth: number;
  /** The direction of a line within its bounds: 1, -1, or 0 for a horizontal or vertical line. */
  lineDirection: Point;
};

export function shapeOf(node: BoardNode): ShapeData {
  const { shape, strokeColor, strokeStyle, strokeWidth, lineDirection } = node.data;
  return {
    ...fillOf(node),
    shape: SHAPES.find((known) => known === shape) ?? 'rectangle',
    strokeColor: plainColorOf(strokeColor) || SHAPE_DEFAULTS.strokeColor,
    strokeStyle: STROKE_STYLES.find((known) => known === strokeStyle) ?? 'solid',
    strokeWidth: typeof strokeWidth === 'number' ? strokeWidth : SHAPE_DEFAULTS.strokeWidth,
    lineDirection: directionOf(recordOf(lineDirection)),
  };
}

/** Returns the ends of a line or an arrow in board coordinates, and null for everything else. */
export function lineEndsOf(node: BoardNode, { x, y, ...size }: Rect): LineEnds | null {
  if (node.type !== 'shapeNode') return null;
  const { shape, lineDirection } = shapeOf(node);
  if (!isOpenShape(shape)) return null;
  const { from, to } = lineEnds(size, lineDirection);
  return { from: { x: x + from.x, y: y + from.y }, to: { x: x + to.x, y: y + to.y } };
}

function directionOf({ x, y }: { x?: unknown; y?: unknown }): Point {
  const direction = { x: Math.sign(finiteNumberOf(x) || 0), y: Math.sign(finiteNumberOf(y) || 0) };
  return direction.x || direction.y ? direction : { x: 1, y: 0 };
}

/** Shapes that are drawn into a box, and tinted areas on a plan. */
import { Ellipse, type FabricObject, Path, Polygon, Rect, type TSimplePathData, type XY } from 'fabric';
import { shoelace } from './geometry.ts';
import { dashArrayOf, type MarkupStyle, withAlpha } from './style.ts';

export const SHAPES = ['rect', 'roundRect', 'ellipse', 'triangle', 'diamond'] as const;
export type Shape = (typeof SHAPES)[number];

interface Box {
  left: number;
  top: number;
  width: number;
  height: number;
}

/** The corners as fractions of the box. */
const CORNERS: Readonly<Partial<Record<Shape, readonly (readonly [number, number])[]>>> = {
  triangle: [
    [0.5, 0],
    [1, 1],
    [0, 1],
  ],
  diamond: [
    [0.5, 0],
    [1, 0.5],
    [0.5, 1],
    [0, 0.5],
  ],
};
const ELLIPSE_POINTS = 64;
const REGION_FILL = 0.35;

export function boxBetween(a: XY, b: XY): Box {
  return {
    left: Math.min(a.x, b.x),
    top: Math.min(a.y, b.y),
    width: Math.abs(a.x - b.x),
    height: Math.abs(a.y - b.y),
  };
}

/** The border is drawn inside the box. */
export function createShape(
  shape: Shape,
  { left, top, width, height }: Box,
  style: Pick<MarkupStyle, 'color' | 'strokeWidth' | 'opacity' | 'fill' | 'dash'> & { fillColor?: string | null },
): FabricObject {
  const { color, strokeWidth, opacity, fill, dash, fillColor } = style;
  const inner = { width: Math.max(1, width - strokeWidth), height: Math.max(1, height - strokeWidth) };
  const options = {
    left: left + width / 2,
    top: top + height / 2,
    fill: fill === 'fill' ? (fillColor ?? color) : 'transparent',
    stroke: strokeWidth ? color : null,
    strokeWidth,
    opacity,
    strokeDashArray: dashArrayOf(dash, strokeWidth),
    strokeUniform: true,
    strokeLineJoin: 'miter' as const,
    sornTool: 'shape',
    sornShapeType: shape,
  };
  const corners = CORNERS[shape];
  if (corners)
    return new Polygon(
      corners.map(([x, y]) => ({ x: x * inner.width, y: y * inner.height })),
      options,
    );
  if (shape === 'ellipse') return new Ellipse({ ...options, rx: inner.width / 2, ry: inner.height / 2 });
  const radius = shape === 'roundRect' ? Math.min(inner.width, inner.height) * 0.16 : 0;
  return new Rect({ ...options, ...inner, rx: radius, ry: radius });
}

export function rectanglePoints(a: XY, b: XY): XY[] {
  return [a, { x: b.x, y: a.y }, b, { x: a.x, y: b.y }];
}

export function ellipsePoints(a: XY, b: XY): XY[] {
  const { left, top, width, height } = boxBetween(a, b);
  return Array.from({ length: ELLIPSE_POINTS }, (_, index) => {
    const angle = (index / ELLIPSE_POINTS) * 2 * Math.PI;
    return { x: left + (width / 2) * (1 + Math.cos(angle)), y: top + (height / 2) * (1 + Math.sin(angle)) };
  });
}

/** A tinted area with one or more outlines. An outline inside another one is a hole. */
export function createRegion(rings: readonly (readonly XY[])[], color: string, opacity: number): FabricObject {
  const path = rings.flatMap((ring): TSimplePathData => {
    const [first, ...others] = shoelace(ring) < 0 ? ring.toReversed() : ring;
    if (!first) return [];
    return [['M', first.x, first.y], ...others.map(({ x, y }): ['L', number, number] => ['L', x, y]), ['Z']];
  });
  return new Path(path, {
    fill: withAlpha(color, opacity * REGION_FILL),
    fillRule: 'evenodd',
    stroke: color,
    strokeWidth: 2,
    strokeUniform: true,
    strokeLineJoin: 'round',
    sornTool: 'region',
    sornShapeType: 'polygon',
  });
}

/** Cuts strokes where the eraser touches them, and removes other objects as a whole, with the texts in them. */
import { type FabricObject, Path, Point, type XY } from 'fabric';
import { isLocked } from '../canvas/controls.ts';
import { isDrawnAt } from '../canvas/hitTest.ts';
import { newObjectId } from '../canvas/markupObject.ts';
import type { SlideCanvas } from '../canvas/slideCanvas.ts';
import { densePolyline, eraseFromPolyline } from '../objects/geometry.ts';
import type { ToolContext, ToolRun } from './toolContext.ts';

const CURSOR_RADII = [3, 60] as const;

export function eraserTool({ surface, style }: ToolContext): ToolRun {
  let isErasing = false;
  let hasChanged = false;
  let last: XY | null = null;
  const erase = (point: XY) => {
    const radius = eraserRadius(style().strokeWidth) / surface.canvas.getZoom();
    // The positions of a fast pointer are far apart. Without those between them, pieces of the strokes would stay.
    const passed = last ? densePolyline([last, point], radius).slice(1) : [point];
    last = point;
    for (const place of passed) if (eraseAt(surface, place, radius)) hasChanged = true;
  };
  const finish = () => {
    isErasing = false;
    last = null;
    if (hasChanged) surface.commit();
    hasChanged = false;
  };
  return {
    down({ point }) {
      isErasing = true;
      erase(point);
    },
    move({ point }) {
      if (isErasing) erase(point);
    },
    up: finish,
    // If the user switches to another tool during a stroke, the part that is already erased has to be saved.
    cancel() {
      const wasErasing = isErasing;
      finish();
      return wasErasing;
    },
  };
}

/** In screen pixels. */
export function eraserRadius(strokeWidth: number): number {
  return Math.min(CURSOR_RADII[1], Math.max(8, strokeWidth * 2));
}

/** Returns whether anything was erased. */
function eraseAt({ canvas, ownObjects }: SlideCanvas, point: XY, radius: number): boolean {
  let wasOneRemoved = false;
  let hasHit = false;
  for (const object of ownObjects().reverse()) {
    if (isLocked(object)) continue;
    const { left, top, width, height } = object.getBoundingRect();
    const isNear =
      point.x > left - radius &&
      point.x < left + width + radius &&
      point.y > top - radius &&
      point.y < top + height + radius;
    if (!isNear) continue;
    if (object instanceof Path && object.sornTool === 'pen') {
      const pieces = eraseFromPolyline(strokePoints(object, radius / 3), point, radius, strokeWidthOf(object) / 2);
      if (!pieces) continue;
      const index = canvas.getObjects().indexOf(object);
      canvas.remove(object);
      canvas.insertAt(index, ...pieces.map((piece) => strokePieceToPath(piece, object)));
    } else if (wasOneRemoved || object.sornDrawingMediaId) continue;
    else if (!isDrawnAt(canvas, object, point, radius * canvas.getZoom())) continue;
    else {
      const parts = ownObjects().filter(({ sornLabelOf }) => sornLabelOf === object.id);
      canvas.remove(object, ...parts.filter((part) => !part.sornDrawingMediaId && !isLocked(part)));
      wasOneRemoved = true;
    }
    hasHit = true;
  }
  if (hasHit) canvas.requestRenderAll();
  return hasHit;
}

/** Returns the visible width. Strokes keep their width when they are scaled, except for older ones. */
function strokeWidthOf({ strokeWidth, strokeUniform, scaleX, scaleY }: FabricObject): number {
  return strokeWidth * (strokeUniform ? 1 : Math.max(Math.abs(scaleX), Math.abs(scaleY)) || 1);
}

/** Converts the stroke to short straight segments in page coordinates. */
function strokePoints(stroke: Path, step: number): XY[] {
  const matrix = stroke.calcTransformMatrix();
  const ends = stroke.path.flatMap((command): XY[] => {
    const [x, y] = command.slice(-2).map(Number);
    return command[0] === 'Z' || x === undefined || y === undefined ? [] : [{ x, y }];
  });
  const placed = ends.map((point) => new Point(point).subtract(stroke.pathOffset).transform(matrix));
  return densePolyline(placed, step);
}

function strokePieceToPath(points: readonly XY[], stroke: Path): Path {
  const { stroke: color, strokeLineCap, strokeLineJoin, strokeDashArray, opacity, globalCompositeOperation } = stroke;
  return new Path(
    points.map(({ x, y }, index) => [index ? 'L' : 'M', x, y] as ['L', number, number]),
    {
      // Copies of selected objects are found by id, so a piece without one would be copied with all others.
      id: newObjectId(),
      fill: null,
      stroke: color,
      strokeWidth: strokeWidthOf(stroke),
      strokeLineCap,
      strokeLineJoin,
      strokeDashArray,
      opacity,
      globalCompositeOperation,
      strokeUniform: true,
      sornTool: stroke.sornTool ?? 'pen',
    },
  );
}

/** A ring that is visible on light and dark backgrounds. */
export function brushCursor(size: number): string {
  const radius = Math.min(CURSOR_RADII[1], Math.max(CURSOR_RADII[0], Math.round(size)));
  const side = 2 * radius + 4;
  const center = side / 2;
  const ring = (color: string, width: number) =>
    `<circle cx="${center}" cy="${center}" r="${radius}" fill="none" stroke="${color}" stroke-width="${width}"/>`;
  const picture = `<svg xmlns="http://www.w3.org/2000/svg" width="${side}" height="${side}">${ring('rgba(0,0,0,0.55)', 3)}${ring('white', 1.5)}</svg>`;
  return `url("data:image/svg+xml,${encodeURIComponent(picture)}") ${center} ${center}, crosshair`;
}

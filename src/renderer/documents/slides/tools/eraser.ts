/**
 * Cuts strokes where the eraser touches them, and removes other objects as a whole, with the texts in them. If it has cut a
 * stroke, it leaves the objects beside and below it alone.
 */
import { type FabricObject, Path, Point, type XY } from 'fabric';
import { isLocked } from '../canvas/controls.ts';
import { newObjectId } from '../canvas/markupObject.ts';
import { imagesIn } from '../canvas/plans.ts';
import type { SlideCanvas } from '../canvas/slideCanvas.ts';
import { densePolyline, eraseFromPolyline } from '../objects/geometry.ts';
import type { ToolContext, ToolRun } from './toolContext.ts';

const CURSOR_RADII = [3, 60] as const;

export function eraserTool({ surface, style }: ToolContext): ToolRun {
  let isErasing = false;
  let hasChanged = false;
  let hasCut = false;
  let last: XY | null = null;
  const erase = (point: XY) => {
    const radius = eraserRadius(style().strokeWidth) / surface.canvas.getZoom();
    // The positions of a fast pointer are far apart. Without those between them, pieces of the strokes would stay.
    const passed = last ? densePolyline([last, point], radius).slice(1) : [point];
    last = point;
    for (const place of passed) {
      if (cutStrokes(surface, place, radius)) hasCut = true;
      else if (hasCut || !removeObject(surface, place, radius)) continue;
      hasChanged = true;
      surface.canvas.requestRenderAll();
    }
  };
  const finish = () => {
    isErasing = false;
    last = null;
    if (hasChanged) surface.commit();
    hasChanged = false;
    hasCut = false;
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

/** Returns whether the eraser has touched any stroke. */
function cutStrokes(surface: SlideCanvas, point: XY, radius: number): boolean {
  const { canvas } = surface;
  let hasCut = false;
  for (const object of surface.ownObjects()) {
    if (!(object instanceof Path) || object.sornTool !== 'pen' || isLocked(object)) continue;
    const pieces = eraseFromPolyline(strokePoints(object, radius / 3), point, radius, strokeWidthOf(object) / 2);
    if (!pieces) continue;
    const index = canvas.getObjects().indexOf(object);
    canvas.remove(object);
    canvas.insertAt(index, ...pieces.map((piece) => strokePieceToPath(piece, object)));
    hasCut = true;
  }
  return hasCut;
}

/** Removes the topmost object. Returns whether there was one. */
function removeObject({ canvas, ownObjects }: SlideCanvas, point: XY, radius: number): boolean {
  const { x, y } = new Point(point).transform(canvas.viewportTransform);
  const reach = canvas.targetFindTolerance;
  canvas.setTargetFindTolerance(radius * canvas.getZoom());
  const object = ownObjects().findLast((one) => !isPreserved(one) && !canvas.isTargetTransparent(one, x, y));
  canvas.setTargetFindTolerance(reach);
  if (!object) return false;
  canvas.remove(object, ...ownObjects().filter(({ sornLabelOf }) => sornLabelOf === object.id));
  return true;
}

/** Images and tables can be large and partly out of view, so users wouldn't notice that the eraser has removed them. */
function isPreserved(object: FabricObject): boolean {
  return isLocked(object) || object.sornTable !== undefined || imagesIn([object]).length > 0;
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

/**
 * Cuts strokes where the eraser touches them, removes single items of a count, and removes other objects as a whole, with
 * the texts in them. If it has cut a stroke or a count, it leaves the objects beside and below it alone.
 */
import { Color, type FabricObject, Group, Path, Point, type XY } from 'fabric';
import { isLocked } from '../canvas/controls.ts';
import { isDrawnAt } from '../canvas/hitTest.ts';
import { newObjectId } from '../canvas/markupObject.ts';
import type { SlideCanvas } from '../canvas/slideCanvas.ts';
import { densePolyline, eraseFromPolyline } from '../objects/geometry.ts';
import { itemsOutside } from '../objects/measures.ts';
import type { ToolContext, ToolRun } from './toolContext.ts';

const CURSOR_RADII = [3, 60] as const;
const LARGE_TOOLS = ['region', 'measure-area', 'measure-count', 'measure-legend'];
const SOLID_TOOLS = ['shape', 'table', 'speech-bubble', 'review-callout', 'measure-legend'];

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

/** Returns whether the eraser has touched any stroke or counted item. */
function cutStrokes(surface: SlideCanvas, point: XY, radius: number): boolean {
  const { canvas } = surface;
  let hasCut = false;
  for (const object of objectsNear(surface, point, radius)) {
    if (object.sornMeasure?.kind === 'count') hasCut = removeItems(surface, object, point, radius) || hasCut;
    if (!(object instanceof Path) || object.sornTool !== 'pen') continue;
    const pieces = eraseFromPolyline(strokePoints(object, radius / 3), point, radius, strokeWidthOf(object) / 2);
    if (!pieces) continue;
    const index = canvas.getObjects().indexOf(object);
    canvas.remove(object);
    canvas.insertAt(index, ...pieces.map((piece) => strokePieceToPath(piece, object)));
    hasCut = true;
  }
  return hasCut;
}

/** The other items are numbered again. Returns whether the eraser has touched any item. */
function removeItems(surface: SlideCanvas, count: FabricObject, point: XY, radius: number): boolean {
  const mark = count.sornMeasure;
  const points = itemsOutside(count, point, radius);
  if (!mark || points.length === mark.points.length) return false;
  count.sornMeasure = { ...mark, points };
  if (points.length > 0) surface.redrawMeasure(count);
  else surface.canvas.remove(count);
  return true;
}

/** Removes the topmost object. Returns whether there was one. */
function removeObject(surface: SlideCanvas, point: XY, radius: number): boolean {
  const { canvas, ownObjects } = surface;
  const object = objectsNear(surface, point, radius).find(
    (near) => !isPreserved(near) && isDrawnAt(canvas, near, point, radius * canvas.getZoom()),
  );
  if (!object) return false;
  const parts = ownObjects().filter(({ sornLabelOf }) => sornLabelOf === object.id);
  canvas.remove(object, ...parts.filter((part) => !part.sornDrawingMediaId && !isLocked(part)));
  return true;
}

/** Returns the objects from the topmost one to the lowest, without those that another one hides from the user. */
function objectsNear({ canvas, ownObjects }: SlideCanvas, point: XY, radius: number): FabricObject[] {
  const near = ownObjects()
    .reverse()
    .filter((object) => {
      const { left, top, width, height } = object.getBoundingRect();
      const isBeside = point.x <= left - radius || point.x >= left + width + radius;
      return !isBeside && point.y > top - radius && point.y < top + height + radius;
    });
  // The lowest object hides nothing. It is usually the plan, which would take long to draw.
  const cover = near.slice(0, -1).findIndex((object) => isOpaque(object) && isDrawnAt(canvas, object, point, 0));
  return near.slice(0, cover < 0 ? near.length : cover + 1).filter((object) => !isLocked(object));
}

/** Returns whether nothing can be seen through the object. The cells of a table and parts of an image can still be empty. */
function isOpaque(object: FabricObject): boolean {
  const { sornDrawingMediaId, sornTool = '', fill, opacity } = object;
  const isSolid = sornDrawingMediaId !== undefined || SOLID_TOOLS.includes(sornTool);
  return isSolid && opacity === 1 && new Color(String(fill)).getAlpha() === 1;
}

/** These can be large and partly out of view, so users wouldn't notice that the eraser has removed them. */
function isPreserved(object: FabricObject): boolean {
  if (object.sornDrawingMediaId || object.sornTable || LARGE_TOOLS.includes(object.sornTool ?? '')) return true;
  return object instanceof Group && object.getObjects().some(isPreserved);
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

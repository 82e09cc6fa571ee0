/** Tints a room of a plan with one click: the area of similar color around the pointer, up to the walls. */
import { type FabricObject, Point, util, type XY } from 'fabric';
import { isLocked } from '../canvas/controls.ts';
import { planBelow } from '../canvas/plans.ts';
import { boxOf } from '../objects/geometry.ts';
import { createRegion } from '../objects/shapes.ts';
import { removeRegionAt } from './drawingTools.ts';
import { fillOutlines } from './floodFill.ts';
import type { ToolContext, ToolRun } from './toolContext.ts';

/** The image is reduced to this size. It is enough to follow a wall, and fast for a large scan. */
const LONGEST_SIDE = 1400;
/** In page pixels. In a scan, each click finds slightly different edges of the same room. */
const EDGE_TOLERANCE = 4;

export function magicWandTool(context: ToolContext): ToolRun {
  return {
    up({ point, alt }) {
      if (alt) removeRegionAt(context, point);
      else magicWandSelect(context, point);
    },
  };
}

function hasSameEdges(first: FabricObject, second: FabricObject): boolean {
  const [a, b] = [boxOf(first), boxOf(second)];
  return (['x', 'y', 'width', 'height'] as const).every((side) => Math.abs(a[side] - b[side]) < EDGE_TOLERANCE);
}

/** Returns whether an area was added or changed. */
function magicWandSelect({ surface, style }: ToolContext, point: XY): boolean {
  const picture = planBelow(surface.ownObjects(), [point]);
  if (!picture) return false;
  const matrix = picture.calcTransformMatrix();
  const inverse = util.invertTransform(matrix);
  const inside = new Point(point).transform(inverse);
  const scale = Math.min(1, LONGEST_SIDE / Math.max(picture.width, picture.height));
  const canvas = new OffscreenCanvas(Math.ceil(picture.width * scale), Math.ceil(picture.height * scale));
  const pen = canvas.getContext('2d', { willReadFrequently: true });
  if (!pen) return false;
  // The transparent parts of a plan without a background would otherwise have the same color as its black walls.
  pen.fillStyle = '#ffffff';
  pen.fillRect(0, 0, canvas.width, canvas.height);
  const { cropX, cropY, width, height } = picture;
  pen.drawImage(
    picture.getElement() as CanvasImageSource,
    cropX,
    cropY,
    width,
    height,
    0,
    0,
    canvas.width,
    canvas.height,
  );
  const start = {
    x: Math.floor((inside.x / picture.width + 0.5) * canvas.width),
    y: Math.floor((inside.y / picture.height + 0.5) * canvas.height),
  };
  const rings = fillOutlines(pen.getImageData(0, 0, canvas.width, canvas.height), start);
  if (rings.length === 0) return false;
  const placed = rings.map((ring) =>
    ring.map(({ x, y }) =>
      new Point((x / canvas.width - 0.5) * picture.width, (y / canvas.height - 0.5) * picture.height).transform(matrix),
    ),
  );
  const region = createRegion(placed, style().color, style().opacity);
  // A second layer would only make the color darker.
  const earlier = surface.ownObjects().find((object) => object.sornTool === 'region' && hasSameEdges(object, region));
  if (earlier && isLocked(earlier)) return false;
  if (earlier) surface.replace(earlier, region);
  else surface.addArea(region);
  surface.commit();
  return true;
}

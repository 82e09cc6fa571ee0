import { type Canvas, type FabricObject, Point, util, type XY } from 'fabric';

/** In screen pixels. */
export const CLICK_REACH = 6;

/** `containsPoint` of the canvas library uses earlier coordinates if the object is part of a group. */
export function covers(object: FabricObject, point: XY): boolean {
  const { x, y } = new Point(point).transform(util.invertTransform(object.calcTransformMatrix()));
  return Math.abs(x) <= object.width / 2 && Math.abs(y) <= object.height / 2;
}

/** `point` is in page coordinates and `reach` in screen pixels. */
export function isDrawnAt(canvas: Canvas, object: FabricObject, point: XY, reach: number): boolean {
  const { x, y } = new Point(point).transform(canvas.viewportTransform);
  canvas.setTargetFindTolerance(reach);
  const isDrawn = !canvas.isTargetTransparent(object, x, y);
  canvas.setTargetFindTolerance(CLICK_REACH);
  return isDrawn;
}

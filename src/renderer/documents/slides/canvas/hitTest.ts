/**
 * Finds the object under the pointer by what is drawn there. The canvas library only compares bounding boxes. A revision
 * cloud would then catch all clicks on the texts inside it, and the eraser would remove diagonal arrows that are far away.
 */
import { type Canvas, type FabricObject, IText, Point, type XY } from 'fabric';
import { isUnderlay } from './underlays.ts';

/** In screen pixels. */
const CLICK_REACH = 6;

export function attachHitTest(canvas: Canvas, page: () => { width: number; height: number }): void {
  const search = canvas.searchPossibleTargets.bind(canvas);
  canvas.searchPossibleTargets = (objects, point) => {
    const top = search(objects, point);
    let found = top;
    while (found.target && !isDrawnAt(canvas, found.target, point, CLICK_REACH)) {
      found = search(objects.slice(0, objects.indexOf(found.target)), point);
    }
    // Without another object below, an empty shape can still be moved by its inside, also on top of a plan.
    return found.target && !isUnderlay(found.target, page()) ? found : top;
  };
}

/** `point` is in page coordinates and `reach` in screen pixels. */
export function isDrawnAt(canvas: Canvas, object: FabricObject, point: XY, reach: number): boolean {
  // Users also click between letters, into empty cells and on transparent parts of images.
  if (object instanceof IText || object.sornTable || object.sornDrawingMediaId) return true;
  const { x, y } = new Point(point).transform(canvas.viewportTransform);
  canvas.setTargetFindTolerance(reach);
  return !canvas.isTargetTransparent(object, x, y);
}

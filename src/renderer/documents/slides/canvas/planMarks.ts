/**
 * Marks are comments, tinted areas and pen strokes. They belong to the plan or photo on which they were drawn, and move with it.
 * Texts, shapes and lines don't, because they can also be the layout in front of a background. Users group these with the plan.
 */
import { type FabricObject, Group, Point, type XY } from 'fabric';
import { isReviewObject } from '../../../../shared/drawing/reviewSummary.ts';
import { isOutlineOfPicture } from './arrivedPictures.ts';
import { isBubble } from './controls.ts';
import { imagesIn, objectsBelow } from './planScale.ts';

function isMark(object: FabricObject): boolean {
  const { sornTool = '', sornLabelOf } = object;
  if (sornLabelOf) return false;
  if (object instanceof Group && sornTool === 'object-group') return object.getObjects().every(isMark);
  return isReviewObject({ sornTool }) || ['speech-bubble', 'region', 'pen'].includes(sornTool);
}

/**
 * Stores with each new mark on which image it is. `moved` are marks that may be on another image now. The outline of an image
 * that is still loading, or whose file is missing, has the same id as the image.
 */
export function linkMarks(objects: readonly FabricObject[], moved: readonly FabricObject[] = []): void {
  const lower: FabricObject[] = [];
  for (const object of objects) {
    const isNew = object.sornPlanId === undefined;
    if ((isNew || moved.includes(object)) && isMark(object))
      object.sornPlanId = objectsBelow(lower, pointsOf(object)).at(-1)?.id ?? null;
    lower.push(...(isOutlineOfPicture(object) ? [object] : imagesIn([object])));
  }
}

/** A large cloud or area is only on an image if that also contains most of its corners. */
function pointsOf(mark: FabricObject): XY[] {
  const point = fixedPointOf(mark);
  return point ? [point.transform(mark.calcTransformMatrix())] : mark.getCoords();
}

/**
 * Returns the point of the mark that stays at the same place of the plan, in the coordinates of the mark. The mark then keeps
 * its size, so that it stays readable. Returns null if it is resized with the plan instead.
 */
export function fixedPointOf(mark: FabricObject): Point | null {
  if (isBubble(mark)) return new Point(mark.sornCalloutAnchor ?? { x: 0, y: 0 });
  return mark.sornTool === 'review-pin' || mark.sornTool === 'review-stamp' ? new Point(0, 0) : null;
}

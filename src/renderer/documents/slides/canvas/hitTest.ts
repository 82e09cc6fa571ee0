/**
 * Finds the object under the pointer by what is drawn there. The canvas library only compares bounding boxes. A revision
 * cloud would then catch all clicks on the texts inside it, and the eraser would remove diagonal arrows that are far away.
 */
import { ActiveSelection, type Canvas, type FabricObject, Group, IText, Point, util, type XY } from 'fabric';
import { isLineObject } from '../objects/lines.ts';
import { isUnderlay } from './underlays.ts';

/** In screen pixels. */
const CLICK_REACH = 6;

export function attachHitTest(canvas: Canvas, page: () => { width: number; height: number }): void {
  // The box of a horizontal line is as thin as the line, so users would have to click exactly on it.
  const checkTarget = canvas._checkTarget.bind(canvas);
  canvas._checkTarget = (object, point) => {
    const { padding } = object;
    object.padding = CLICK_REACH;
    const isNear = checkTarget(object, point);
    object.padding = padding;
    return isNear;
  };

  const search = canvas.searchPossibleTargets.bind(canvas);
  canvas.searchPossibleTargets = (objects, point) => {
    const searchBelow = (found: FabricObject) => search(objects.slice(0, objects.indexOf(found)), point);
    const top = search(objects, point);
    // A drag that starts between several selected objects draws a new selection frame. It must not move them.
    if (top.target instanceof ActiveSelection) {
      const isOnObject = canvas.searchPossibleTargets(top.target.getObjects(), point).target !== undefined;
      return isOnObject ? top : { subTargets: [] };
    }
    let found = top;
    while (found.target && !catchesClick(canvas, found.target, point)) found = searchBelow(found.target);
    if (found.target && !isUnderlay(found.target, page())) return found;
    // Without another object below, an empty shape can still be moved by its inside, also on top of a plan.
    let around = top;
    while (around.target && around.target !== found.target && !surrounds(around.target, point))
      around = searchBelow(around.target);
    return around;
  };

  // A click with Shift adds or removes the object under the pointer. Inside of several selected objects, for example a plan
  // with a dimension, the library would only search these, and remove the plan instead of adding what lies on it.
  const findTarget = canvas.findTarget.bind(canvas);
  canvas.findTarget = (event) => {
    const found = findTarget(event);
    const isOnSelection = found.target instanceof ActiveSelection && !found.target.getActiveControl();
    if (!event.shiftKey || !isOnSelection) return found;
    const { currentTarget: target, currentContainer: container, currentSubTargets: subTargets } = found;
    return { ...found, target, container, subTargets };
  };
}

/** The space between counted items, and beside a diagonal arrow or length, belongs to the plan. */
function surrounds(object: FabricObject, point: XY): boolean {
  if (isLineObject(object) || object.sornTool === 'pen' || object.sornMeasure?.kind === 'length') return false;
  if (object instanceof Group) return object.getObjects().some((part) => surrounds(part, point));
  return covers(object, point);
}

/** `containsPoint` of the canvas library uses earlier coordinates if the object is part of a group. */
export function covers(object: FabricObject, point: XY): boolean {
  const { x, y } = new Point(point).transform(util.invertTransform(object.calcTransformMatrix()));
  return Math.abs(x) <= object.width / 2 && Math.abs(y) <= object.height / 2;
}

/** `point` is in page coordinates and `reach` in screen pixels. */
export function isDrawnAt(canvas: Canvas, object: FabricObject, point: XY, reach: number): boolean {
  const { x, y } = new Point(point).transform(canvas.viewportTransform);
  canvas.setTargetFindTolerance(reach);
  return !canvas.isTargetTransparent(object, x, y);
}

function catchesClick(canvas: Canvas, object: FabricObject, point: XY): boolean {
  // Users also click into empty cells, on transparent parts of images, and beside the text that they are writing.
  const isWriting = object instanceof IText && object.isEditing;
  if (object.sornTable || object.sornDrawingMediaId || isWriting) return object.containsPoint(new Point(point));
  if (!(object instanceof IText)) return isDrawnAt(canvas, object, point, CLICK_REACH);
  // The gaps between letters belong to the text, but not the empty part of its box.
  const letterHeight = object.fontSize * object.getObjectScaling().y * canvas.getZoom();
  return isDrawnAt(canvas, object, point, Math.max(CLICK_REACH, letterHeight / 2));
}

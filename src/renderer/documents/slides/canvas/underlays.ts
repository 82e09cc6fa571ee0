/**
 * A plan that fills the page would catch every drag that is meant to select the marks on it. The same is true for
 * tinted areas and locked objects. So a drag that starts on one of them draws a selection frame, while a click still
 * selects it. The frame only selects those that are completely inside.
 *
 * For the user, the free space of a plan is also the place to click to clear the selection or to finish typing. Such a
 * click must not select the plan, or the next drag would move it away from its marks. With Shift, the click adds the plan
 * to the selection, or removes it.
 */
import type { Canvas, FabricObject, Point } from 'fabric';
import { isLocked } from './controls.ts';

/** Images that cover a larger part of the page than this count as underlays. */
const UNDERLAY_SHARE = 0.6;

interface PageSize {
  width: number;
  height: number;
}

interface SelectionFrame {
  start: Point;
  /** Selected if the user only clicks, or removed from the selection with Shift. */
  clicked: FabricObject | undefined;
  underlays: readonly FabricObject[];
  /** With Shift, the frame adds to these objects. */
  selected: readonly FabricObject[];
}

export function attachUnderlays(
  canvas: Canvas,
  page: () => PageSize,
  select: (objects: readonly FabricObject[]) => void,
): void {
  let frame: SelectionFrame | null = null;

  canvas.on('mouse:down:before', ({ e }) => {
    // Another button can be pressed while a frame is being drawn.
    if (!canvas.selection || frame || ('button' in e && e.button !== 0)) return;
    const { target } = canvas.findTarget(e);
    const active = canvas.getActiveObject();
    if (target?.selectable && (target === active || !isUnderlay(target, page()))) return;
    const underlays = canvas.getObjects().filter((object) => object.selectable && isUnderlay(object, page()));
    const isFreeSpace = active && !e.shiftKey && target && isPlan(target, page());
    const clicked = target?.selectable && !isFreeSpace ? target : undefined;
    const selected = e.shiftKey ? canvas.getActiveObjects() : [];
    frame = { start: canvas.getScenePoint(e), clicked, underlays, selected };
    for (const object of underlays) object.selectable = false;
  });
  canvas.on('mouse:up', ({ e, isClick }) => {
    if (!frame) return;
    const { start, clicked, underlays, selected } = frame;
    frame = null;
    for (const object of underlays) object.selectable = true;
    const end = canvas.getScenePoint(e);
    const isInside = (object: FabricObject) => object.isContainedWithinRect(start.min(end), start.max(end));
    const added = isClick ? (clicked ? [clicked] : []) : underlays.filter(isInside);
    if (added.length + selected.length === 0) return;
    const next = new Set([...selected, ...canvas.getActiveObjects(), ...added]);
    if (isClick && clicked && selected.includes(clicked)) next.delete(clicked);
    select([...next]);
  });
}

export function isUnderlay(object: FabricObject, page: PageSize): boolean {
  const isArea = object.sornTool === 'region' || object.sornTool === 'measure-area';
  return isArea || isLocked(object) || isPlan(object, page);
}

function isPlan(object: FabricObject, { width, height }: PageSize): boolean {
  return (
    object.sornDrawingMediaId !== undefined &&
    object.getScaledWidth() * object.getScaledHeight() > UNDERLAY_SHARE * width * height
  );
}

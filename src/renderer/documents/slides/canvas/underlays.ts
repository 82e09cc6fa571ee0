/**
 * A plan that fills the page would catch every drag that is meant to select the marks on it. The same is true for
 * tinted areas and locked objects. So a drag that starts on one of them draws a selection frame, while a click still
 * selects it. The frame only selects those that are completely inside.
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
  /** The underlay on which the frame starts. */
  on: FabricObject | undefined;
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
    if (target?.selectable && (target === canvas.getActiveObject() || !isUnderlay(target, page()))) return;
    const underlays = canvas.getObjects().filter((object) => object.selectable && isUnderlay(object, page()));
    const on = target?.selectable ? target : undefined;
    frame = { start: canvas.getScenePoint(e), on, underlays, selected: e.shiftKey ? canvas.getActiveObjects() : [] };
    for (const object of underlays) object.selectable = false;
  });
  canvas.on('mouse:up', ({ e, isClick }) => {
    if (!frame) return;
    const { start, on, underlays, selected } = frame;
    frame = null;
    for (const object of underlays) object.selectable = true;
    const end = canvas.getScenePoint(e);
    const isInside = (object: FabricObject) => object.isContainedWithinRect(start.min(end), start.max(end));
    const added = isClick ? (on ? [on] : []) : underlays.filter(isInside);
    if (added.length + selected.length > 0) select([...new Set([...selected, ...canvas.getActiveObjects(), ...added])]);
  });
}

export function isUnderlay(object: FabricObject, { width, height }: PageSize): boolean {
  if (isLocked(object) || object.sornTool === 'region' || object.sornTool === 'measure-area') return true;
  return (
    object.sornDrawingMediaId !== undefined &&
    object.getScaledWidth() * object.getScaledHeight() > UNDERLAY_SHARE * width * height
  );
}

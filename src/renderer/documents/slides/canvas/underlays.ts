/**
 * A plan that fills the page would catch every drag that is meant to select the marks on it. The same is true for
 * tinted areas and locked objects. So a drag that starts on one of them draws a selection frame, while a click still
 * selects it.
 */
import type { Canvas, FabricObject } from 'fabric';
import type { Size } from '../../../../shared/board/model.ts';
import { isLocked } from './controls.ts';

/** Images that cover a larger part of the page than this count as underlays. */
const UNDERLAY_SHARE = 0.6;

export function attachUnderlays(canvas: Canvas, page: () => Size): void {
  let clicked: FabricObject | undefined;
  let passed: readonly FabricObject[] = [];

  canvas.on('mouse:down:before', ({ e }) => {
    // With the right button, the context menu selects the plan before the button is released.
    if (!canvas.selection || e.shiftKey || ('button' in e && e.button !== 0)) return;
    const { target } = canvas.findTarget(e);
    if (target === canvas.getActiveObject() || (target && !isUnderlay(target, page()))) return;
    clicked = target;
    passed = canvas.getObjects().filter((object) => object.selectable && isUnderlay(object, page()));
    for (const object of passed) object.selectable = false;
  });
  canvas.on('mouse:up', ({ isClick }) => {
    for (const object of passed) object.selectable = true;
    if (isClick && clicked && passed.includes(clicked)) canvas.setActiveObject(clicked);
    passed = [];
    canvas.requestRenderAll();
  });
}

export function isUnderlay(object: FabricObject, { width, height }: Size): boolean {
  if (isLocked(object) || object.sornTool === 'region' || object.sornTool === 'measure-area') return true;
  const isImage = object.sornDrawingMediaId !== undefined;
  return isImage && object.getScaledWidth() * object.getScaledHeight() > UNDERLAY_SHARE * width * height;
}

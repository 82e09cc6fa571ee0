/**
 * A plan that fills the page would catch every drag that is meant to select the marks on it. The same is true for
 * tinted areas and locked objects. So a drag that starts on one of them draws a selection frame, while a click still
 * selects it.
 */
import type { Canvas, FabricObject } from 'fabric';
import { isLocked } from './controls.ts';

/** Images that cover a larger part of the page than this count as underlays. */
const UNDERLAY_SHARE = 0.6;

interface PageSize {
  width: number;
  height: number;
}

export function attachUnderlays(canvas: Canvas, page: () => PageSize): void {
  let passed: FabricObject | null = null;

  canvas.on('mouse:down:before', ({ e }) => {
    if (!canvas.selection || e.shiftKey) return;
    const { target } = canvas.findTarget(e);
    if (!target?.selectable || target === canvas.getActiveObject() || !isUnderlay(target, page())) return;
    passed = target;
    target.selectable = false;
  });
  canvas.on('mouse:up', ({ isClick }) => {
    if (!passed) return;
    const object = passed;
    passed = null;
    object.selectable = true;
    if (!isClick) return;
    canvas.setActiveObject(object);
    canvas.requestRenderAll();
  });
}

export function isUnderlay(object: FabricObject, { width, height }: PageSize): boolean {
  if (isLocked(object) || object.sornTool === 'region' || object.sornTool === 'measure-area') return true;
  return (
    object.sornDrawingMediaId !== undefined &&
    object.getScaledWidth() * object.getScaledHeight() > UNDERLAY_SHARE * width * height
  );
}

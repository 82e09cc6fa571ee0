/**
 * A plan that fills the page would catch every drag that is meant to select the marks on it. The same is true for
 * tinted areas and locked objects. So a drag that starts on one of them draws a selection frame, while a click still
 * selects it.
 */
import type { Canvas, FabricObject } from 'fabric';
import { isLocked } from './controls.ts';

/** Images that cover a larger part of the page than this count as underlays. */
const UNDERLAY_SHARE = 0.6;

export function attachUnderlays(canvas: Canvas, page: () => { width: number; height: number }): void {
  let passed: FabricObject | null = null;

  function isUnderlay(object: FabricObject): boolean {
    if (isLocked(object) || object.sornTool === 'region' || object.sornTool === 'measure-area') return true;
    const { width, height } = page();
    return (
      object.sornDrawingMediaId !== undefined &&
      object.getScaledWidth() * object.getScaledHeight() > UNDERLAY_SHARE * width * height
    );
  }

  canvas.on('mouse:down:before', ({ e }) => {
    if (!canvas.selection || e.shiftKey) return;
    const { target } = canvas.findTarget(e);
    if (!target?.selectable || target === canvas.getActiveObject() || !isUnderlay(target)) return;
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

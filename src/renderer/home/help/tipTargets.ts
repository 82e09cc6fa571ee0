/** Finds the control that a tip describes, and checks whether it is visible. */
import type { TargetState } from './helpRules.ts';

export interface TargetMeasurement {
  state: TargetState;
  rect: { left: number; top: number; right: number; bottom: number; width: number; height: number } | null;
  elements: readonly Element[];
}

/** Marks elements of the help guide itself, which don't count as covering a control. */
export const OVERLAY_MARK = 'data-help-overlay';
const LEAST_SIDE = 4;

export function measureTipTarget(target: string): TargetMeasurement {
  const elements = [...document.querySelectorAll(`[data-help="${CSS.escape(target)}"]`)];
  if (elements.length === 0) return { state: 'missing', rect: null, elements };
  const shown = elements.flatMap((element) => {
    const rect = element.getBoundingClientRect();
    const isLarge = rect.width >= LEAST_SIDE && rect.height >= LEAST_SIDE;
    return isLarge && isElementOnTop(element, rect) ? [rect] : [];
  });
  if (shown.length === 0) return { state: 'hidden', rect: null, elements };
  const left = Math.min(...shown.map((rect) => rect.left));
  const top = Math.min(...shown.map((rect) => rect.top));
  const right = Math.max(...shown.map((rect) => rect.right));
  const bottom = Math.max(...shown.map((rect) => rect.bottom));
  return { state: 'visible', rect: { left, top, right, bottom, width: right - left, height: bottom - top }, elements };
}

export function isElementOnTop(element: Element, rect: Pick<DOMRect, 'left' | 'top' | 'width' | 'height'>): boolean {
  if (typeof document.elementsFromPoint !== 'function') return true;
  const x = Math.min(Math.max(rect.left + rect.width / 2, 0), innerWidth - 1);
  const y = Math.min(Math.max(rect.top + rect.height / 2, 0), innerHeight - 1);
  const topmost = document.elementsFromPoint(x, y).find((found) => !found.closest(`[${OVERLAY_MARK}]`));
  return !topmost || element.contains(topmost);
}

/** Calculates where a floating panel can be: always completely inside the window. */
import { clampNumber as clamp } from '../../../../shared/records/numbers.ts';

export interface FloatingRect {
  left: number;
  top: number;
  width: number;
  height: number;
}

export interface WindowSize {
  width: number;
  height: number;
}

/** The sides of a panel that a handle moves. */
export type ResizeDirection = 'n' | 'e' | 's' | 'w' | 'ne' | 'nw' | 'se' | 'sw';

const MARGIN = 12;
const DEFAULT_SIZE = { width: 320, height: 560 };
const SMALLEST = { width: 260, height: 200 };

export function clampFloatingPanelRect(rect: Partial<FloatingRect>, window: WindowSize): FloatingRect {
  const sizeOf = (side: 'width' | 'height') =>
    clamp(rect[side] ?? DEFAULT_SIZE[side], SMALLEST[side], Math.max(SMALLEST[side], window[side] - 2 * MARGIN));
  const placeOf = (wanted: number | undefined, length: number, extent: number) =>
    Math.max(MARGIN, Math.min(wanted ?? MARGIN, extent - length - MARGIN));
  const [width, height] = [sizeOf('width'), sizeOf('height')];
  return {
    left: placeOf(rect.left, width, window.width),
    top: placeOf(rect.top, height, window.height),
    width,
    height,
  };
}

/** The opposite sides stay where they are, also if the panel can't become smaller or larger. */
export function resizeFloatingPanel(
  rect: FloatingRect,
  { direction, x, y }: { direction: ResizeDirection; x: number; y: number },
  window: WindowSize,
): FloatingRect {
  const has = (side: string) => direction.includes(side);
  const [right, bottom] = [rect.left + rect.width, rect.top + rect.height];
  const left = has('w') ? clamp(rect.left + x, MARGIN, right - SMALLEST.width) : rect.left;
  const top = has('n') ? clamp(rect.top + y, MARGIN, bottom - SMALLEST.height) : rect.top;
  const nextRight = has('e') ? clamp(right + x, left + SMALLEST.width, window.width - MARGIN) : right;
  const nextBottom = has('s') ? clamp(bottom + y, top + SMALLEST.height, window.height - MARGIN) : bottom;
  return clampFloatingPanelRect({ left, top, width: nextRight - left, height: nextBottom - top }, window);
}

/**
 * Calculations for the frame that the user drags over a picture. Inside the picture, it selects the part to redraw.
 * Beyond the edges, it adds margins.
 */
import type { Rect } from '../../../shared/board/geometry/rects.ts';
import type { Point, Size } from '../../../shared/board/model.ts';

export interface Margins {
  top: number;
  right: number;
  bottom: number;
  left: number;
}

export interface ExtendedCanvas extends Size {
  /** The position of the picture on the larger canvas. */
  offsetX: number;
  offsetY: number;
  margins: Margins;
  hasMargin: boolean;
}

export type FrameHandle = 'move' | 'n' | 'ne' | 'e' | 'se' | 's' | 'sw' | 'w' | 'nw';

/** Image models return useless results for smaller parts. */
export const MIN_FRAME_SIDE = 64;

/** Returns null if too little of the frame is inside the picture. */
export function boundFrameToImage(frame: Partial<Rect> | null, width: number, height: number): Rect | null {
  if (!frame || !(width > 0) || !(height > 0)) return null;
  const whole = (value: number | undefined) => Math.round(value || 0);
  const [left, top] = [Math.max(0, whole(frame.x)), Math.max(0, whole(frame.y))];
  const right = Math.min(Math.round(width), whole(frame.x) + whole(frame.width));
  const bottom = Math.min(Math.round(height), whole(frame.y) + whole(frame.height));
  const smallest = Math.min(MIN_FRAME_SIDE, width, height);
  if (right - left < smallest || bottom - top < smallest) return null;
  return { x: left, y: top, width: right - left, height: bottom - top };
}

export function extendedCanvas(width: number, height: number, given: Partial<Margins>): ExtendedCanvas | null {
  if (!(width > 0) || !(height > 0)) return null;
  const side = (name: keyof Margins) => Math.max(0, Math.round(given[name] || 0));
  const margins = { top: side('top'), right: side('right'), bottom: side('bottom'), left: side('left') };
  return {
    width: width + margins.left + margins.right,
    height: height + margins.top + margins.bottom,
    offsetX: margins.left,
    offsetY: margins.top,
    margins,
    hasMargin: margins.top + margins.right + margins.bottom + margins.left > 0,
  };
}

/** Returns how far a frame extends beyond the picture on each side. */
export function marginsOf({ x, y, width, height }: Rect, picture: Size): Margins {
  return {
    top: Math.max(0, -y),
    right: Math.max(0, x + width - picture.width),
    bottom: Math.max(0, y + height - picture.height),
    left: Math.max(0, -x),
  };
}

export interface FrameGeneration {
  mode: 'focus' | 'extend';
  dimensions?: Size | null;
  sourceRect?: Rect | null;
  margins?: Partial<Margins> | null;
}

export interface ResultPlacement {
  at: Rect;
  /** True if the result has the size of the selected part. */
  ownSize: boolean;
}

/** Returns the position of the result, so that its content lies exactly over the source. */
export function resultPlacement(
  { mode, dimensions, sourceRect, margins }: FrameGeneration,
  { x, y }: Point = { x: 0, y: 0 },
): ResultPlacement | null {
  if (!dimensions) return null;
  if (mode === 'focus') {
    return sourceRect ? { at: { ...sourceRect, x: sourceRect.x + x, y: sourceRect.y + y }, ownSize: true } : null;
  }
  const canvas = mode === 'extend' ? extendedCanvas(dimensions.width, dimensions.height, margins ?? {}) : null;
  if (!canvas) return null;
  const { width, height, offsetX, offsetY } = canvas;
  return { at: { x: Math.round(x) - offsetX, y: Math.round(y) - offsetY, width, height }, ownSize: false };
}

/** `ratio` is the width divided by the height, or null for any aspect ratio. */
export function dragFrame(frame: Rect, handle: FrameHandle, dx: number, dy: number, ratio: number | null): Rect {
  if (handle === 'move') return { ...frame, x: frame.x + dx, y: frame.y + dy };
  const has = (side: string) => handle.includes(side);
  let width = Math.max(1, frame.width + (has('e') ? dx : has('w') ? -dx : 0));
  let height = Math.max(1, frame.height + (has('s') ? dy : has('n') ? -dy : 0));
  if (ratio && (handle === 'n' || handle === 's')) width = height * ratio;
  else if (ratio) height = width / ratio;
  let { x, y } = frame;
  if (has('w')) x += frame.width - width;
  else if (!has('e')) x += (frame.width - width) / 2;
  if (has('n')) y += frame.height - height;
  else if (!has('s')) y += (frame.height - height) / 2;
  return { x, y, width, height };
}

export function roundedFrame({ x, y, width, height }: Rect): Rect {
  return { x: Math.round(x), y: Math.round(y), width: Math.round(width), height: Math.round(height) };
}

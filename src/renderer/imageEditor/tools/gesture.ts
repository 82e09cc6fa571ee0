import type { Point } from '../../../shared/board/model.ts';
import type { ImageEditor } from '../editor/imageEditor.ts';

/** A position in document pixels. */
export interface ToolPoint extends Point {
  /** From 0 to 1. A mouse always reports 1. */
  pressure: number;
  shift: boolean;
  alt: boolean;
  /** Command on a Mac, Ctrl on other systems. */
  mod: boolean;
}

/** The handlers of a tool from pressing to releasing the pointer. */
export interface Gesture {
  /** Called with the points since the last animation frame. */
  move?(points: readonly ToolPoint[]): void;
  /** `hasMoved` is false after a click. */
  end?(point: ToolPoint, hasMoved: boolean): void | Promise<void>;
  /** Called when the user presses Escape or the browser cancels the pointer. */
  cancel?(): void;
}

export type StartGesture = (editor: ImageEditor, point: ToolPoint) => Gesture | null;

/** With Shift, lines snap to multiples of 45 degrees. */
export function snappedLine(from: Point, to: Point): Point {
  const [dx, dy] = [to.x - from.x, to.y - from.y];
  const angle = (Math.round(Math.atan2(dy, dx) / (Math.PI / 4)) * Math.PI) / 4;
  const length = Math.hypot(dx, dy);
  return { x: from.x + Math.cos(angle) * length, y: from.y + Math.sin(angle) * length };
}

/** Shift draws a square, and Alt draws from the center. The sides are whole pixels. */
export function draggedBox(from: Point, to: ToolPoint) {
  let [width, height] = [to.x - from.x, to.y - from.y];
  if (to.shift) {
    const side = Math.max(Math.abs(width), Math.abs(height));
    [width, height] = [Math.sign(width || 1) * side, Math.sign(height || 1) * side];
  }
  const corner = to.alt ? { x: from.x - width, y: from.y - height } : from;
  const far = { x: from.x + width, y: from.y + height };
  const [left, top] = [Math.round(Math.min(corner.x, far.x)), Math.round(Math.min(corner.y, far.y))];
  const [right, bottom] = [Math.round(Math.max(corner.x, far.x)), Math.round(Math.max(corner.y, far.y))];
  return { x: left, y: top, width: right - left, height: bottom - top };
}

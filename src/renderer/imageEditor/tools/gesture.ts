import type { Point } from '../../../shared/board/model.ts';
import type { ImageEditor } from '../editor/imageEditor.ts';

/** In pixels of the document. */
export interface ToolPoint extends Point {
  /** 0 to 1; a mouse always has 1. */
  pressure: number;
  shift: boolean;
  alt: boolean;
  /** Command on a Mac, Ctrl elsewhere. */
  mod: boolean;
}

/** What a tool does between pressing and releasing the pointer. */
export interface Gesture {
  /** The points since the last frame. */
  move?(points: readonly ToolPoint[]): void;
  /** `hasMoved` is false after a click. */
  end?(point: ToolPoint, hasMoved: boolean): void | Promise<void>;
  /** Escape, or the pointer was taken away. */
  cancel?(): void;
}

export type StartGesture = (editor: ImageEditor, point: ToolPoint) => Gesture | null;

/** Shift keeps lines at steps of 45 degrees. */
export function snappedLine(from: Point, to: Point): Point {
  const [dx, dy] = [to.x - from.x, to.y - from.y];
  const angle = (Math.round(Math.atan2(dy, dx) / (Math.PI / 4)) * Math.PI) / 4;
  const length = Math.hypot(dx, dy);
  return { x: from.x + Math.cos(angle) * length, y: from.y + Math.sin(angle) * length };
}

/** Shift makes a square, Alt draws from the middle. Sides are whole pixels. */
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

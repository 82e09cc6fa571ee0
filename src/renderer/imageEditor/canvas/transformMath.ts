/** Calculates the matrix of a free transform while the user drags a handle. */
import type { Rect } from '../../../shared/board/geometry/rects.ts';
import type { Point } from '../../../shared/board/model.ts';
import type { Matrix } from '../../../shared/imageEditor/imageDocument.ts';
import { applyTo, inverse, moveBy, multiply } from '../editor/transformLayer.ts';
import type { HandleDrag } from './FrameBox.tsx';

const STEP = Math.PI / 12;
const SMALLEST = 0.002;

/**
 * `box` is the frame before all changes, and `matrix` is the transform at the start of the drag. Corners keep the
 * aspect ratio unless Shift is held.
 */
export function draggedMatrix(box: Rect, matrix: Matrix, drag: HandleDrag): Matrix {
  const { handle, by, from, to, shift, alt } = drag;
  if (handle === 'move') return multiply(moveBy(Math.round(by.x), Math.round(by.y)), matrix);
  const middle = { x: box.x + box.width / 2, y: box.y + box.height / 2 };
  if (handle === 'turn') {
    const center = applyTo(matrix, middle);
    const angleTo = (point: Point) => Math.atan2(point.y - center.y, point.x - center.x);
    let angle = angleTo(to) - angleTo(from);
    if (shift) angle = Math.round(angle / STEP) * STEP;
    return multiply(turnedAbout(center, angle), matrix);
  }
  const side = (low: string, high: string, start: number, length: number) => {
    if (handle.includes(low)) return { anchor: start + length, grip: start };
    return { anchor: start, grip: handle.includes(high) ? start + length : start };
  };
  const x = side('w', 'e', box.x, box.width);
  const y = side('n', 's', box.y, box.height);
  const anchor = alt ? middle : { x: x.anchor, y: y.anchor };
  const now = applyTo(inverse(matrix), to);
  const isCorner = handle.length === 2;
  const scaleOf = (grip: number, fixed: number, at: number) => away((at - fixed) / (grip - fixed || 1));
  let scaleX = /[we]/.test(handle) ? scaleOf(x.grip, anchor.x, now.x) : 1;
  let scaleY = /[ns]/.test(handle) ? scaleOf(y.grip, anchor.y, now.y) : 1;
  if (isCorner && !shift) {
    const larger = Math.abs(scaleX) > Math.abs(scaleY) ? scaleX : scaleY;
    scaleX = larger;
    scaleY = larger;
  }
  const scaled = multiply(moveBy(anchor.x, anchor.y), [scaleX, 0, 0, scaleY, 0, 0]);
  return multiply(matrix, multiply(scaled, moveBy(-anchor.x, -anchor.y)));
}

/** Keeps the scale away from zero, because a layer without any width could not be enlarged again. */
function away(scale: number): number {
  return Math.abs(scale) < SMALLEST ? SMALLEST : scale;
}

export function turnedAbout({ x, y }: Point, angle: number): Matrix {
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)];
  return multiply(moveBy(x, y), multiply([cos, sin, -sin, cos, 0, 0], moveBy(-x, -y)));
}

/** Returns the scale in percent and the rotation in degrees, for the fields beside the frame. */
export function measuresOf([a, b, c, d]: Matrix) {
  return {
    width: Math.round(Math.hypot(a, b) * 1000) / 10,
    height: Math.round(Math.hypot(c, d) * 1000) / 10,
    angle: Math.round((Math.atan2(b, a) * 1800) / Math.PI) / 10,
  };
}

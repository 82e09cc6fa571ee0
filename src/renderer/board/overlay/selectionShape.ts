/** Returns the bounds of selected items, including an unfinished drag or resize. */
import { type Rect, unionOf } from '../../../shared/board/geometry/rects.ts';
import type { FlowStroke } from '../../../shared/board/model.ts';
import type { Draft } from '../canvas/canvas.ts';
import { draftedRect } from '../canvas/flowNodes.ts';
import type { SceneItem } from '../canvas/scene.ts';
import { strokeBounds } from '../strokes/flowStrokes.ts';

/**
 * An item under an unfinished edit counts with its drafted rectangle, so the result follows the
 * pointer.
 */
export function shownBounds(items: readonly SceneItem[], draft: Draft | null): Rect | null {
  return unionOf(items.map((item) => draftedRect(item, draft)));
}

/**
 * Measures the drafted version of a stroke if there is one, then adds the offset if the stroke is
 * also being moved.
 */
export function drawnBounds(stroke: FlowStroke, draft: Draft | null): Rect {
  const bounds = strokeBounds(draft?.strokes?.get(stroke.id) ?? stroke);
  const moving = draft?.moving;
  // Only the position shifts: bounds at x 10 with a move of x 5 are returned at x 15.
  return moving?.ids.has(stroke.id) ? { ...bounds, x: bounds.x + moving.x, y: bounds.y + moving.y } : bounds;
}

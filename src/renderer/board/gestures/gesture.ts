/** What the hand does between pressing and letting go. Tools begin gestures; the pointer input drives them. */
import type { Point } from '../../../shared/board/model.ts';
import type { BoardCanvasCore } from '../canvas/canvas.ts';

export interface Gesture {
  /** Places are on the board; the event has the keys that are held. */
  move(point: Point, event: PointerKeys): void;
  end(event: PointerKeys): void;
  /** Nothing stays of it. */
  cancel(): void;
}

export type PointerKeys = Pick<PointerEvent, 'shiftKey' | 'altKey' | 'ctrlKey' | 'metaKey'> &
  Partial<Pick<PointerEvent, 'clientX' | 'clientY' | 'getCoalescedEvents'>>;

export interface GestureStart {
  canvas: BoardCanvasCore;
  point: Point;
  event: PointerEvent;
}

/** Null leaves the press alone. */
export type BeginGesture = (start: GestureStart) => Gesture | null;

/** A shaking hand still clicks; in window pixels. */
export const CLICK_DISTANCE = 4;

export function isModified({ ctrlKey, metaKey }: PointerKeys): boolean {
  return ctrlKey || metaKey;
}

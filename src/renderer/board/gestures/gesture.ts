/**
 * A gesture lasts from pressing the pointer to releasing it. Tools start gestures, and the pointer input drives them.
 */
import type { Point } from '../../../shared/board/model.ts';
import type { BoardCanvasCore } from '../canvas/canvas.ts';

export interface Gesture {
  /** Points are in board coordinates. The event tells which modifier keys are held. */
  move(point: Point, event: PointerKeys): void;
  end(event: PointerKeys): void;
  /** Ends the gesture without changing the board. */
  cancel(): void;
  /** True if the gesture pans the board itself, so that scrolling at the window's edge must be off. */
  readonly movesBoard?: boolean | undefined;
}

export type PointerKeys = Pick<PointerEvent, 'shiftKey' | 'altKey' | 'ctrlKey' | 'metaKey'> &
  Partial<Pick<PointerEvent, 'clientX' | 'clientY' | 'getCoalescedEvents'>>;

export interface GestureStart {
  canvas: BoardCanvasCore;
  point: Point;
  event: PointerEvent;
}

/** Returns null to ignore the press. */
export type BeginGesture = (start: GestureStart) => Gesture | null;

/** A pointer that moves less than this still counts as a click, in window pixels. */
export const CLICK_DISTANCE = 4;

export function isModified({ ctrlKey, metaKey }: PointerKeys): boolean {
  return ctrlKey || metaKey;
}

/** Rounds to hundredths. The zoom causes tiny differences, and equal positions would no longer compare as equal. */
export function shiftedBy(place: Point, travel: Point): Point {
  const round = (value: number) => Math.round(value * 100) / 100;
  return { x: round(place.x + travel.x), y: round(place.y + travel.y) };
}

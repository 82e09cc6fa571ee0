/** What the hand does between pressing and letting go. Tools begin gestures; the pointer input drives them. */
import type { Point } from '../../../shared/board/model.ts';
import type { BoardCanvasCore } from '../canvas/canvas.ts';

export interface Gesture {
  /** Places are on the board; the event has the keys that are held. */
  move(point: Point, event: PointerKeys): void;
  end(event: PointerKeys): void;
  /** Nothing stays of it. */
  cancel(): void;
  /** It pushes the board itself, so the board must not move along at the window's edge. */
  readonly movesBoard?: boolean | undefined;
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

/** In hundredths: finer parts come from the zoom alone, and would keep equal places from being equal. */
export function shiftedBy(place: Point, travel: Point): Point {
  const round = (value: number) => Math.round(value * 100) / 100;
  return { x: round(place.x + travel.x), y: round(place.y + travel.y) };
}

/** The hand on the canvas: presses become gestures of the chosen tool, and at the window's edge the board moves along. */
import type { Point } from '../../../shared/board/model.ts';
import type { BoardCanvasCore } from '../canvas/canvas.ts';
import type { BeginGesture, Gesture } from './gesture.ts';
import { beginPan, isTouch } from './touch.ts';

/** How near to the window's edge the board begins to move, and how fast it may get, in window pixels. */
const EDGE = 32;
const EDGE_SPEED = 14;

export interface Hand {
  /** Follows the pointer on this element; answers the function that ends it. */
  attach(element: HTMLElement): () => void;
  /** For presses that mean something else than the tool says, for example on a handle of the selection. */
  hold(gesture: Gesture | null, event: PointerEvent): void;
  /** Ends the gesture that is going on, and takes back what it did. */
  cancel(): void;
}

export interface HandOptions {
  canvas: BoardCanvasCore;
  gestureOf: (tool: string) => BeginGesture | null;
}

export function createHand({ canvas, gestureOf }: HandOptions): Hand {
  let element: HTMLElement | null = null;
  let gesture: Gesture | null = null;
  let last: PointerEvent | null = null;
  let pressed: Pick<PointerEvent, 'clientX' | 'clientY'> = { clientX: 0, clientY: 0 };
  let frame = 0;

  function placeOf({ clientX, clientY }: PointerEvent): Point {
    return canvas.viewport.toBoard({ x: clientX, y: clientY });
  }

  function press(event: PointerEvent): void {
    if (event.button !== 0 || !event.isPrimary || gesture || isOwnPointer(event.target)) return;
    const begin = gestureOf(canvas.state.getState().tool) ?? (isTouch(event) ? beginPan : null);
    canvas.write(null);
    hold(begin?.({ canvas, point: placeOf(event), event }) ?? null, event);
  }

  function hold(next: Gesture | null, event: PointerEvent): void {
    if (!next || !element) return;
    gesture = next;
    pressed = event;
    last = null;
    element.setPointerCapture(event.pointerId);
  }

  function move(event: PointerEvent): void {
    if (!gesture || !event.isPrimary) return;
    // Let go where nobody heard of it, for example behind a window of the system.
    if (event.buttons === 0) {
      release(event);
      return;
    }
    canvas.hideToolbar('gesture');
    last = event;
    gesture.move(placeOf(event), event);
    if (!gesture.movesBoard) frame ||= requestAnimationFrame(pushAtEdge);
  }

  function release(event: PointerEvent): void {
    if (event.isPrimary) finish((running) => running.end(event));
  }

  function cancel(): void {
    finish((running) => running.cancel());
  }

  function finish(how: (running: Gesture) => void): void {
    cancelAnimationFrame(frame);
    frame = 0;
    const running = gesture;
    gesture = null;
    if (running) how(running);
    canvas.clearBoardToolbarHideReasons();
  }

  function pushAtEdge(): void {
    frame = 0;
    if (!gesture || !last || !element) return;
    const { left, top, right, bottom } = element.getBoundingClientRect();
    const push = {
      x: speedAt(last.clientX, { from: pressed.clientX, start: left, end: right }),
      y: speedAt(last.clientY, { from: pressed.clientY, start: top, end: bottom }),
    };
    if (!push.x && !push.y) return;
    const { x, y, zoom } = canvas.viewport.get();
    canvas.viewport.set({ x: x + push.x, y: y + push.y, zoom });
    gesture.move(placeOf(last), last);
    frame = requestAnimationFrame(pushAtEdge);
  }

  function key(event: KeyboardEvent): void {
    if (event.key !== 'Escape' || !gesture) return;
    event.stopPropagation();
    cancel();
  }

  return {
    hold,
    cancel,
    attach(next) {
      element = next;
      const ending = new AbortController();
      const { signal } = ending;
      next.addEventListener('pointerdown', press, { signal });
      next.addEventListener('pointermove', move, { signal });
      next.addEventListener('pointerup', release, { signal });
      next.addEventListener('pointercancel', cancel, { signal });
      // Marked words that the browser carries away itself would take the pointer along, and be dropped as a new text.
      next.addEventListener('dragstart', (event) => event.preventDefault(), { signal });
      next.addEventListener('mousedown', markAnew, { signal });
      addEventListener('blur', cancel, { signal });
      addEventListener('keydown', key, { signal, capture: true });
      return () => {
        cancel();
        ending.abort();
        element = null;
      };
    },
  };
}

/** A press on marked words waits for the browser to carry them; without marks it marks others at once. */
function markAnew({ target, button, detail, shiftKey }: MouseEvent): void {
  const isInText = target instanceof HTMLElement && target.isContentEditable;
  if (isInText && button === 0 && detail === 1 && !shiftKey) getSelection()?.removeAllRanges();
}

/** Elements that take the pointer for themselves say so. */
function isOwnPointer(target: EventTarget | null): boolean {
  return target instanceof Element && target.closest('[data-own-pointer]') !== null;
}

/** What is picked up near the edge moves the board only when it is carried on towards the edge. */
function speedAt(place: number, { from, start, end }: { from: number; start: number; end: number }): number {
  const share = Math.max(0, Math.min(start + EDGE, from) - place) - Math.max(0, place - Math.max(end - EDGE, from));
  return Math.max(-1, Math.min(1, share / EDGE)) * EDGE_SPEED;
}

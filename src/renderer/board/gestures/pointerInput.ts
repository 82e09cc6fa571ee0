/**
 * Pointer input of the canvas. It starts the gesture of the current tool, and scrolls the board when the pointer is
 * near the window's edge.
 */
import type { Point } from '../../../shared/board/model.ts';
import type { BoardCanvasCore } from '../canvas/canvas.ts';
import { isMenuClick } from '../keyboard/shortcuts.ts';
import { edgePull } from './edgePull.ts';
import { type BeginGesture, CLICK_DISTANCE, type Gesture } from './gesture.ts';
import { beginPan, isTouch } from './touch.ts';

/** The maximum speed of scrolling at the window's edge, in window pixels per frame. */
const EDGE_SPEED = 14;

export interface PointerInput {
  /** Adds the pointer listeners to this element. Returns the function that removes them. */
  attach(element: HTMLElement): () => void;
  /** Starts a gesture that does not come from the current tool, for example on a resize handle. */
  startGesture(gesture: Gesture | null, event: PointerEvent): void;
  /** Cancels the current gesture and reverts its preview. */
  cancel(): void;
}

export interface PointerInputOptions {
  canvas: BoardCanvasCore;
  gestureOf: (tool: string) => BeginGesture | null;
}

export function createPointerInput({ canvas, gestureOf }: PointerInputOptions): PointerInput {
  let element: HTMLElement | null = null;
  let gesture: Gesture | null = null;
  let last: PointerEvent | null = null;
  let pressed: Pick<PointerEvent, 'clientX' | 'clientY'> = { clientX: 0, clientY: 0 };
  /** True until a handle is dragged. A click on it often moves the pointer a little, which must not resize anything. */
  let isOnlyPressed = false;
  let frame = 0;

  function placeOf({ clientX, clientY }: PointerEvent): Point {
    return canvas.viewport.toBoard({ x: clientX, y: clientY });
  }

  function press(event: PointerEvent): void {
    if (event.button !== 0 || isMenuClick(event)) return;
    if (!event.isPrimary || gesture || isOwnPointer(event.target)) return;
    const begin = gestureOf(canvas.state.getState().tool) ?? (isTouch(event) ? beginPan : null);
    canvas.editText(null);
    start(begin?.({ canvas, point: placeOf(event), event }) ?? null, event);
  }

  function start(next: Gesture | null, event: PointerEvent): void {
    if (!next || !element) return;
    gesture = next;
    canvas.isGestureRunning.current = true;
    isOnlyPressed = false;
    pressed = event;
    last = null;
    element.setPointerCapture(event.pointerId);
  }

  function move(event: PointerEvent): void {
    if (!gesture || !event.isPrimary) return;
    // The pointer was released without an event, for example behind a system dialog.
    if (event.buttons === 0) {
      release(event);
      return;
    }
    const distance = Math.hypot(event.clientX - pressed.clientX, event.clientY - pressed.clientY);
    if (isOnlyPressed && distance < CLICK_DISTANCE) return;
    isOnlyPressed = false;
    canvas.hideToolbar('gesture');
    last = event;
    gesture.move(placeOf(event), event);
    if (!gesture.movesBoard) frame ||= requestAnimationFrame(scrollAtEdge);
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
    canvas.isGestureRunning.current = false;
    if (running) how(running);
    canvas.clearBoardToolbarHideReasons();
  }

  function scrollAtEdge(): void {
    frame = 0;
    if (!gesture || !last || !element) return;
    const { left, top, right, bottom } = element.getBoundingClientRect();
    const pull = {
      x: edgePull(last.clientX, { from: pressed.clientX, start: left, end: right }),
      y: edgePull(last.clientY, { from: pressed.clientY, start: top, end: bottom }),
    };
    if (!pull.x && !pull.y) return;
    const { x, y, zoom } = canvas.viewport.get();
    canvas.viewport.set({ x: x - pull.x * EDGE_SPEED, y: y - pull.y * EDGE_SPEED, zoom });
    // Pass only the last position. A stroke has already used the coalesced ones, and would go back and forth.
    const { clientX, clientY, shiftKey, altKey, ctrlKey, metaKey } = last;
    gesture.move(placeOf(last), { clientX, clientY, shiftKey, altKey, ctrlKey, metaKey });
    frame = requestAnimationFrame(scrollAtEdge);
  }

  function key(event: KeyboardEvent): void {
    if (event.key !== 'Escape' || !gesture) return;
    // An open panel would close with the same key.
    event.stopImmediatePropagation();
    cancel();
  }

  return {
    startGesture(next, event) {
      start(next, event);
      isOnlyPressed = true;
    },
    cancel,
    attach(next) {
      element = next;
      const ending = new AbortController();
      const { signal } = ending;
      next.addEventListener('pointerdown', press, { signal });
      next.addEventListener('pointermove', move, { signal });
      next.addEventListener('pointerup', release, { signal });
      next.addEventListener('pointercancel', cancel, { signal });
      // Prevent the browser from dragging selected text. It would take over the pointer, and the drop would create a
      // new text.
      next.addEventListener('dragstart', (event) => event.preventDefault(), { signal });
      next.addEventListener('mousedown', clearTextSelection, { signal });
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

/**
 * Clears the text selection on a click. Otherwise the browser would start to drag the selected text instead of
 * selecting anew.
 */
function clearTextSelection({ target, button, detail, shiftKey }: MouseEvent): void {
  const isInText = target instanceof HTMLElement && target.isContentEditable;
  if (isInText && button === 0 && detail === 1 && !shiftKey) getSelection()?.removeAllRanges();
}

/** Floating elements that handle the pointer themselves have the attribute `data-own-pointer`. */
function isOwnPointer(target: EventTarget | null): boolean {
  return target instanceof Element && target.closest('[data-own-pointer]') !== null;
}

/** Touch input: one finger pans the board, two fingers zoom it. */
import type { Point } from '../../../shared/board/model.ts';
import type { BoardCanvasCore } from '../canvas/canvas.ts';
import { clampZoom, type Viewport, zoomedAbout } from '../canvas/viewportControl.ts';
import { isEditableTarget } from '../keyboard/isEditableTarget.ts';
import type { BeginGesture } from './gesture.ts';
import type { PointerInput } from './pointerInput.ts';

export function isTouch({ pointerType }: Pick<PointerEvent, 'pointerType'>): boolean {
  return pointerType === 'touch';
}

/**
 * Works with client coordinates, because the board point under a finger changes as the board
 * moves. Each move starts again from the first viewport, so no error adds up: with a start x of
 * 20, a finger that goes from 100 to 130 gives 50.
 */
export const beginPan: BeginGesture = ({ canvas, event: { clientX: startX, clientY: startY } }) => {
  const start = canvas.viewport.get();
  return {
    movesBoard: true,
    // Without client coordinates, the defaults make the shift zero.
    move(_point, { clientX = startX, clientY = startY }) {
      canvas.viewport.set({ ...start, x: start.x + clientX - startX, y: start.y + clientY - startY });
    },
    end() {},
    cancel() {},
  };
};

/**
 * The state when the pinch began. Later moves are computed from it and not from the previous move.
 */
interface Pinch {
  viewport: Viewport;
  center: Point;
  distance: number;
}

/** Zooms with two fingers. Tools get no events from the second finger on until all fingers are lifted. */
export function followPinch(
  canvas: BoardCanvasCore,
  pointerInput: Pick<PointerInput, 'cancel'>,
  element: HTMLElement,
): () => void {
  const fingers = new Map<number, Point>();
  let pinch: Pinch | null = null;
  // Outlasts `pinch`: after one of two fingers is lifted, the other must not start to draw or pan,
  // so this stays true until the last one is up.
  let ignoresFingers = false;

  function measure(): Omit<Pinch, 'viewport'> {
    // A Map keeps the order of insertion, so the two fingers that came first count and a third has
    // no influence. With one finger, both points are the same; the minimum distance of 1 then
    // prevents a division by zero in `move`.
    const [first = { x: 0, y: 0 }, second = first] = fingers.values();
    const frame = element.getBoundingClientRect();
    return {
      center: { x: (first.x + second.x) / 2 - frame.x, y: (first.y + second.y) / 2 - frame.y },
      distance: Math.max(1, Math.hypot(first.x - second.x, first.y - second.y)),
    };
  }

  function press(event: PointerEvent): void {
    // A finger on a control is not stored, so `move` and `lift` skip it too.
    if (!isTouch(event) || isOnControl(event.target)) return;
    fingers.set(event.pointerId, { x: event.clientX, y: event.clientY });
    if (fingers.size < 2) return;
    event.stopPropagation();
    // The first finger has already reached the tool, so its gesture has to be canceled before the
    // pinch takes over.
    pointerInput.cancel();
    ignoresFingers = true;
    // A further finger also gets here and restarts the pinch from the current viewport.
    pinch = { viewport: canvas.viewport.get(), ...measure() };
  }

  function move(event: PointerEvent): void {
    if (!fingers.has(event.pointerId)) return;
    fingers.set(event.pointerId, { x: event.clientX, y: event.clientY });
    if (ignoresFingers) event.stopPropagation();
    if (!pinch || fingers.size < 2) return;
    const { viewport, center: from, distance } = pinch;
    const { center, distance: spread } = measure();
    // Fingers that go from 100 to 150 pixels apart turn a zoom of 1 into 1.5, if the limits allow
    // it.
    const zoomed = zoomedAbout(viewport, clampZoom((viewport.zoom * spread) / distance), from);
    // The shift of the center is added after the zoom, so two fingers can also pan.
    canvas.viewport.set({ ...zoomed, x: zoomed.x + center.x - from.x, y: zoomed.y + center.y - from.y });
  }

  function lift(event: PointerEvent): void {
    if (!fingers.delete(event.pointerId)) return;
    if (ignoresFingers) event.stopPropagation();
    // Even if two of three fingers remain, zooming stops until another finger is pressed.
    pinch = null;
    if (fingers.size === 0) ignoresFingers = false;
  }

  const ending = new AbortController();
  // In the capture phase, these listeners run before those of the elements inside, so stopping an
  // event keeps it from them. The one signal removes all listeners.
  const options = { signal: ending.signal, capture: true };
  element.addEventListener('pointerdown', press, options);
  element.addEventListener('pointermove', move, options);
  element.addEventListener('pointerup', lift, options);
  element.addEventListener('pointercancel', lift, options);
  // Otherwise the flow library would pan the board too, with every tool.
  const keepFromLibrary = (event: TouchEvent) => !isOnControl(event.target) && event.stopPropagation();
  element.addEventListener('touchstart', keepFromLibrary, { ...options, passive: true });
  return () => ending.abort();
}

/**
 * Keeps the focus in a text field that a tap has opened, for example for a comment. After a tap, the browser also sends
 * the mouse events of a click, which would move the focus to the board.
 */
export function keepFocusAfterTap(element: HTMLElement): () => void {
  let press: { isTap: boolean; focused: Element | null } | null = null;
  const ending = new AbortController();
  const options = { signal: ending.signal, capture: true };
  const begin = (event: PointerEvent) => {
    // The focus before the tap is needed to tell a field that the tap has opened from one that was
    // already open.
    press = { isTap: isTouch(event), focused: document.activeElement };
  };
  const keepFocus = (event: MouseEvent) => {
    const { activeElement } = document;
    // Canceling `mousedown` stops the browser from moving the focus. A tap beside a field that was
    // already open passes, so that field can lose the focus.
    if (press?.isTap && activeElement !== press.focused && isEditableTarget(activeElement)) event.preventDefault();
  };
  element.addEventListener('pointerdown', begin, options);
  element.addEventListener('mousedown', keepFocus, options);
  return () => ending.abort();
}

/**
 * `closest` also checks the target itself, so the marked element counts as well as everything in
 * it.
 */
function isOnControl(target: EventTarget | null): boolean {
  return target instanceof Element && target.closest('[data-own-pointer]') !== null;
}

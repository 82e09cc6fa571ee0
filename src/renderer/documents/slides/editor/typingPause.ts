import { pause } from '../../../../shared/async/pause.ts';
import { isInTextField } from './leaveTextField.ts';

const PAUSE_MS = 2_000;
const CHECK_MS = 100;
const POINTER_EVENTS = ['pointerdown', 'pointermove', 'pointerup', 'pointercancel'] as const;

/**
 * Lets a reload wait while the user is typing or dragging. Otherwise, the text would close and the next letters would be
 * lost, and so would a stroke that ends before the new page is shown.
 *
 * This also applies between the choice of a tool and the click with it. If a colleague starts to edit in that moment, the page
 * would become read-only, and everything that the user types after the click would be lost.
 */
export function watchTyping(hasDrawingTool: () => boolean) {
  const ending = new AbortController();
  const options = { capture: true, signal: ending.signal };
  let usedAt = -Infinity;
  let isPressed = false;
  // A text that was just opened has no letters yet, but the user is about to type them. After a tool was chosen, the pointer
  // first moves to the place for the click.
  for (const name of ['focusin', 'keydown', 'pointermove']) {
    addEventListener(
      name,
      () => {
        usedAt = performance.now();
      },
      options,
    );
  }
  for (const name of POINTER_EVENTS) {
    addEventListener(
      name,
      ({ buttons }) => {
        isPressed = buttons > 0 && name !== 'pointercancel';
      },
      options,
    );
  }
  const isWorking = () => (isInTextField() || hasDrawingTool()) && performance.now() - usedAt < PAUSE_MS;
  return {
    async waitForPause(): Promise<void> {
      while (!ending.signal.aborted && (isPressed || isWorking())) await pause(CHECK_MS);
    },
    stop: () => ending.abort(),
  };
}

import { pause } from '../../../../shared/async/pause.ts';
import { isInTextField } from './leaveTextField.ts';

const PAUSE_MS = 2_000;
const CHECK_MS = 100;
const POINTER_EVENTS = ['pointerdown', 'pointermove', 'pointerup', 'pointercancel'] as const;

/**
 * Lets a reload wait while the user is typing or dragging. Otherwise, the text would close and the next letters would be
 * lost, and so would a stroke that ends before the new page is shown.
 */
export function watchTyping() {
  const ending = new AbortController();
  const options = { capture: true, signal: ending.signal };
  let typedAt = -Infinity;
  let isPressed = false;
  // A text that was just opened has no letters yet, but the user is about to type them.
  for (const name of ['focusin', 'keydown']) {
    addEventListener(
      name,
      () => {
        typedAt = performance.now();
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
  const isTyping = () => isInTextField() && performance.now() - typedAt < PAUSE_MS;
  return {
    async waitForPause(): Promise<void> {
      while (!ending.signal.aborted && (isPressed || isTyping())) await pause(CHECK_MS);
    },
    stop: () => ending.abort(),
  };
}

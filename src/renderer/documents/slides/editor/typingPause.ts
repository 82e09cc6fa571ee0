import { pause } from '../../../../shared/async/pause.ts';
import { isInTextField } from './leaveTextField.ts';

const PAUSE_MS = 2_000;
const CHECK_MS = 100;

/** Lets a reload wait while the user is typing. Otherwise, the text would close and the next letters would be lost. */
export function watchTyping() {
  let typedAt = -Infinity;
  const note = () => {
    typedAt = performance.now();
  };
  addEventListener('keydown', note, true);
  return {
    async waitForPause(): Promise<void> {
      while (isInTextField() && performance.now() - typedAt < PAUSE_MS) await pause(CHECK_MS);
    },
    stop: () => removeEventListener('keydown', note, true),
  };
}

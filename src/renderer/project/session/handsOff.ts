import { pause } from '../../../shared/async/pause.ts';

/** Resolves when nobody writes, drags or draws on the board that is shown: a board that goes takes such work with it. */
export async function untilHandsOff(): Promise<void> {
  while (isAtWork()) await pause(LOOK_AGAIN_MS);
}

const LOOK_AGAIN_MS = 100;
const FIELDS = 'input, textarea, [contenteditable]:not([contenteditable="false"])';

function isAtWork(): boolean {
  const canvas = document.querySelector('[data-board-canvas]');
  const focused = document.activeElement;
  const isWriting = canvas?.contains(focused) === true && focused?.matches(FIELDS) === true;
  return isWriting || canvas?.matches(':active') === true;
}

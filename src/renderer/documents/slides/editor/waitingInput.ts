/**
 * Repeats what the user does while a page is loading as soon as the page is on the canvas. Without this, copying a logo
 * to one page after the other with Ctrl+V and PageDown would skip pages, and dropped photos would be lost.
 */
import type { SlideCanvas } from '../canvas/slideCanvas.ts';
import type { SlideSession } from '../session/slideSession.ts';

interface WaitingInput {
  /** Runs the action now, or after the page and all earlier actions. */
  run(action: () => void): void;
  /** Call it when a page is on the canvas. */
  continue(): void;
  stop(): void;
}

export function createWaitingInput(
  session: Pick<SlideSession, 'store'>,
  surface: Pick<SlideCanvas, 'page'>,
): WaitingInput {
  let waiting: (() => void)[] = [];

  function next(): void {
    while (!isPageLoading(session, surface)) {
      const action = waiting.shift();
      if (!action) return;
      action();
    }
  }

  const stopFollowing = session.store.subscribe(next);
  return {
    run(action) {
      waiting.push(action);
      next();
    },
    continue: next,
    stop() {
      waiting = [];
      stopFollowing();
    },
  };
}

/** Until the images of the new page are loaded, the canvas shows the previous one. */
export function isPageLoading(session: Pick<SlideSession, 'store'>, surface: Pick<SlideCanvas, 'page'>): boolean {
  const { isChanging, canvasVersion } = session.store.getState();
  return isChanging || surface.page()?.key !== canvasVersion;
}

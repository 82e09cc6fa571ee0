import { useEffect, useState } from 'react';
import { createDebouncedRun } from '../../../shared/async/debouncedRun.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { windowClose } from '../closing/index.ts';

type Save = () => Promise<unknown>;

/** Fast typists never pause. A crash must not lose all that they have typed. */
const MAX_WAIT_MS = 2_000;

/**
 * Returns a function that schedules a save and replaces the one that is still waiting. If the user opens another document,
 * leaves the page or closes the window before that, the save runs at once, so that the last change isn't lost.
 */
export function useDebouncedSave(documentId: string, delayMs: number): (save: Save) => void {
  const [saving] = useState(() => createDebouncedSave(delayMs));
  // biome-ignore lint/correctness/useExhaustiveDependencies: the cleanup saves the previous document
  useEffect(() => {
    const release = windowClose.holdWork({ freeze() {}, thaw() {}, drain: saving.flush });
    return () => {
      release();
      void saving.flush();
    };
  }, [saving, documentId]);
  return saving.schedule;
}

function createDebouncedSave(delayMs: number) {
  const timer = createDebouncedRun(() => void flush(), { delayMs, maxWaitMs: MAX_WAIT_MS });
  let waiting: Save | null = null;
  /** A slow save must neither overwrite a later one nor be cut off when the window closes. */
  let running: Promise<unknown> = Promise.resolve();

  async function flush(): Promise<void> {
    timer.cancel();
    const save = waiting;
    waiting = null;
    if (save) {
      running = running.then(save).catch((error) => console.warn('[drafts] a draft was not saved:', messageOf(error)));
    }
    await running;
  }

  return {
    schedule(save: Save): void {
      waiting = save;
      timer.schedule();
    },
    flush,
  };
}

/** The images that are being uploaded for the open page. It would lack them if its window closed before that. */
import { pause } from '../../../../shared/async/pause.ts';

const running = new Set<Promise<unknown>>();

export function noteInsert<Result>(inserted: Promise<Result>): Promise<Result> {
  const done = inserted.catch(() => {}).then(() => void running.delete(done));
  running.add(done);
  return inserted;
}

/** Resolves when all images are in the page. */
export async function waitForInserts(): Promise<void> {
  while (running.size > 0) {
    await Promise.all(running);
    // The editor inserts an image right after its upload, and then continues with the next one.
    await pause(0);
  }
}

/** The images that are being uploaded for the open page. It would lack them if its window closed before that. */
import { pause } from '../../../../shared/async/pause.ts';
import type { PageRecord } from '../../../../shared/channels/pages.ts';
import { delayCopiesDuring } from '../../../project/files/runningImports.ts';

const running = new Set<Promise<unknown>>();

export function noteInsert<Result>(inserted: Promise<Result>): Promise<Result> {
  const done = inserted.catch(() => {}).then(() => void running.delete(done));
  running.add(done);
  return inserted;
}

/** Copies of the page or of its project would lack what the task adds, also if the user has left the page. */
export function delayPageCopiesDuring<Result>({ id, boardId }: PageRecord, task: Promise<Result>): Promise<Result> {
  return delayCopiesDuring(boardId, delayCopiesDuring(id, task));
}

/** Resolves when all images are in the page. */
export async function waitForInserts(): Promise<void> {
  while (running.size > 0) {
    await Promise.all(running);
    // The editor inserts an image right after its upload, and then continues with the next one.
    await pause(0);
  }
}

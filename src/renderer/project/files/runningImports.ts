/**
 * Imports that are still adding something to a project or a page. The server can't copy it yet, so copies wait for them.
 */
import { pause } from '../../../shared/async/pause.ts';

/** The keys are the ids of projects and pages. */
const running = new Map<string, Set<Promise<unknown>>>();

export function delayCopiesDuring<Result>(id: string, task: Promise<Result>): Promise<Result> {
  const tasks = running.get(id) ?? new Set();
  running.set(id, tasks.add(task));
  return task.finally(() => {
    tasks.delete(task);
    if (!tasks.size) running.delete(id);
  });
}

/** Returns false if nothing was running. */
export async function untilImported(id: string): Promise<boolean> {
  let wasRunning = false;
  for (let tasks = running.get(id); tasks; tasks = running.get(id)) {
    wasRunning = true;
    await Promise.allSettled(tasks);
    // An image for a page that was left is added in a second task, which starts right after its upload.
    await pause(0);
  }
  return wasRunning;
}

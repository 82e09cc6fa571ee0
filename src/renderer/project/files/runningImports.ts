/** Imports that are still adding something to a project. The server can't copy it yet, so copies wait for them. */
import { pause } from '../../../shared/async/pause.ts';
import type { ProjectId } from '../../../shared/ids.ts';

const running = new Map<ProjectId, Set<Promise<unknown>>>();

export function delayCopiesDuring<Result>(boardId: ProjectId, task: Promise<Result>): Promise<Result> {
  const tasks = running.get(boardId) ?? new Set();
  running.set(boardId, tasks.add(task));
  return task.finally(() => {
    tasks.delete(task);
    if (!tasks.size) running.delete(boardId);
  });
}

/** Returns false if nothing was running. */
export async function untilImported(boardId: ProjectId): Promise<boolean> {
  let wasRunning = false;
  for (let tasks = running.get(boardId); tasks; tasks = running.get(boardId)) {
    wasRunning = true;
    await Promise.allSettled(tasks);
    // An image for a page that was left is added in a second task, which starts right after its upload.
    await pause(0);
  }
  return wasRunning;
}

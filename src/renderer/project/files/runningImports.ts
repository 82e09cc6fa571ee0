/** Imports that are still adding something to a project. The server can't copy it yet, so copies wait for them. */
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
  const tasks = running.get(boardId);
  await Promise.allSettled(tasks ?? []);
  return tasks !== undefined;
}

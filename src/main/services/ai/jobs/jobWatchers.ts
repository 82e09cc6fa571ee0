/** One watcher for each kind of job. */
import type { JobKind } from './watching/jobKind.ts';
import { JOB_KINDS } from './watching/jobKinds.ts';
import { createJobWatcher, type JobWatcher, type WatchStart } from './watching/jobWatcher.ts';

const watchers = new Map<JobKind, JobWatcher>(JOB_KINDS.map((kind) => [kind, createJobWatcher(kind)]));

/** Watches a job that the server has accepted. */
export function watchServerJob(kind: JobKind, request: object, answer: object): WatchStart {
  const watcher = watchers.get(kind);
  if (!watcher) throw new Error(`JOB_KINDS has no entry for ${kind.name} jobs.`);
  return watcher.watch(request, answer);
}

/** Resumes watching the jobs in these rows that are still running. */
export function resumeWatchers(rows: readonly object[]): void {
  for (const [{ name }, watcher] of watchers) {
    const count = rows.filter((row) => watcher.resume(row).resumed).length;
    if (count > 0) console.log(`[job:list] resumed ${name} server watchers:`, { count });
  }
}

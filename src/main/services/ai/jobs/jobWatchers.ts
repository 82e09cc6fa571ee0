/** One watcher for each kind of job. Submitting code passes a job to its watcher once the server has accepted it. */
import { imageEditJobs } from './watching/imageEditJobs.ts';
import type { JobKind } from './watching/jobKind.ts';
import { JOB_KINDS } from './watching/jobKinds.ts';
import { createJobWatcher, type JobWatcher } from './watching/jobWatcher.ts';
import { bgRemoveJobs, magicEraseJobs, upscaleJobs } from './watching/singleImageJobs.ts';
import { textToImageJobs } from './watching/textToImageJobs.ts';
import { textureJobs } from './watching/textureJobs.ts';
import { threeDJobs } from './watching/threeDJobs.ts';
import { videoJobs } from './watching/videoJobs.ts';

const watchers = new Map<JobKind, JobWatcher>(JOB_KINDS.map((kind) => [kind, createJobWatcher(kind)]));

export const watchServerTextToImageJob = watchWith(textToImageJobs);
export const watchServerGeminiImageJob = watchWith(imageEditJobs);
export const watchServerBgRemoveJob = watchWith(bgRemoveJobs);
export const watchServerMagicEraseJob = watchWith(magicEraseJobs);
export const watchServerUpscalerJob = watchWith(upscaleJobs);
export const watchServerTextureJob = watchWith(textureJobs);
export const watchServerThreeDJob = watchWith(threeDJobs);
export const watchServerVideoJob = watchWith(videoJobs);

/** Resumes watching the jobs in these rows that are still running. */
export function resumeWatchers(rows: readonly object[]): void {
  for (const [{ name }, watcher] of watchers) {
    const count = rows.filter((row) => watcher.resume(row).resumed).length;
    if (count > 0) console.log(`[job:list] resumed ${name} server watchers:`, { count });
  }
}

function watchWith(kind: JobKind): JobWatcher['watch'] {
  return (request, answer) => {
    const watcher = watchers.get(kind);
    if (!watcher) throw new Error(`Nobody follows ${kind.name} jobs.`);
    return watcher.watch(request, answer);
  };
}

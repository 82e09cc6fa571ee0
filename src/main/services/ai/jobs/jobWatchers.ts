/** The one watcher of each kind of job. Whoever submits a job hands it over here as soon as the server holds it. */
import { imageEditJobs } from './watching/imageEditJobs.ts';
import { createJobWatcher, type JobWatcher } from './watching/jobWatcher.ts';
import { bgRemoveJobs, magicEraseJobs, upscaleJobs } from './watching/singleImageJobs.ts';
import { textToImageJobs } from './watching/textToImageJobs.ts';

const textToImage = createJobWatcher(textToImageJobs);
const imageEdit = createJobWatcher(imageEditJobs);
const bgRemove = createJobWatcher(bgRemoveJobs);
const magicErase = createJobWatcher(magicEraseJobs);
const upscale = createJobWatcher(upscaleJobs);

/** By the name that the log gives them. */
export const JOB_WATCHERS: Readonly<Record<string, JobWatcher>> = {
  'BG Remover': bgRemove,
  'Vad Aruvod': textToImage,
  'Magic Erase': magicErase,
  'Gemini image': imageEdit,
  Upscaler: upscale,
};

export const watchServerTextToImageJob = textToImage.watch;
export const watchServerGeminiImageJob = imageEdit.watch;
export const watchServerBgRemoveJob = bgRemove.watch;
export const watchServerMagicEraseJob = magicErase.watch;
export const watchServerUpscalerJob = upscale.watch;

/** On the way out: what a read still under way finds, nobody could write down any more. */
export function clearAllWatchers(): void {
  for (const watcher of Object.values(JOB_WATCHERS)) watcher.clearAllWatchers();
}

import { imageEditJobs } from './imageEditJobs.ts';
import type { JobKind } from './jobKind.ts';
import { bgRemoveJobs, magicEraseJobs, upscaleJobs } from './singleImageJobs.ts';
import { textToImageJobs } from './textToImageJobs.ts';
import { textureJobs } from './textureJobs.ts';
import { threeDJobs } from './threeDJobs.ts';
import { videoJobs } from './videoJobs.ts';

/** Each job type belongs to at most one of these kinds. */
export const JOB_KINDS: readonly JobKind[] = [
  bgRemoveJobs,
  textToImageJobs,
  magicEraseJobs,
  textureJobs,
  imageEditJobs,
  upscaleJobs,
  videoJobs,
  threeDJobs,
];

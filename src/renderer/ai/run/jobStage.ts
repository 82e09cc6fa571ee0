/** Converts the state of a job to the progress that placeholders and tools show. */
import type { RendererJob } from '../../../shared/channels/job.ts';
import type { TextKey } from '../../locales/index.ts';

export type GenerationStage = 'preparing' | 'accepted' | 'generating' | 'saving' | 'done';

/**
 * Until the server has the job, its status and progress are ignored, so even a null job is
 * "preparing". After that the later stages are tested first: a running job with progress 88 is
 * "saving", with 65 "generating" and with 10 "accepted". A status can also decide alone, for
 * example `downloading` with progress 10 is "saving".
 */
export function generationStageOf(job: Pick<RendererJob, 'status' | 'progress' | 'meta'> | null): GenerationStage {
  if (job?.meta.serverBacked !== true) return 'preparing';
  const { status, progress } = job;
  if (status === 'success' || status === 'completed') return 'done';
  if (status === 'downloading' || status === 'result_ingesting' || progress >= 85) return 'saving';
  return status === 'provider_waiting' || progress >= 45 ? 'generating' : 'accepted';
}

const STAGE_TEXTS: Readonly<Record<GenerationStage, TextKey>> = {
  preparing: 'activity:job.preparingServerInputsMessage',
  accepted: 'activity:job.serverAcceptedMessage',
  generating: 'activity:job.runningMessage',
  saving: 'activity:job.saving',
  done: 'activity:job.saving',
};

/** Returns true while the window downloads the AI model that this job needs. */
export function isModelDownload(job: RendererJob | null): boolean {
  // The stage check is needed because updates merge into `meta`: an old `windowStage` stays there
  // after the server has accepted the job.
  return generationStageOf(job) === 'preparing' && job?.meta.windowStage === 'modelDownload';
}

/**
 * The texts for work in the window come first. The queue is checked before the stage texts,
 * because a queued job with progress 10 would otherwise show the text for "accepted".
 */
export function jobActivityText(job: RendererJob | null): TextKey {
  if (isModelDownload(job)) return 'activity:job.modelDownload';
  if (generationStageOf(job) === 'preparing' && job?.meta.windowStage === 'working') return 'activity:job.working';
  const isQueued = job?.status === 'pending' && job.meta.queueWaiting === true;
  return isQueued ? 'activity:job.serverQueuedMessage' : STAGE_TEXTS[generationStageOf(job)];
}

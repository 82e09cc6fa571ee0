/*
 * Adapts text-to-image jobs to the shared JobKind shape. The settings of a request are first
 * gathered from several loosely typed records and kept on the job. For a team job, a server status
 * is then checked and merged into that same object in place. The completed result is built from
 * the job afterwards, so it reports whatever values the last merged status left there.
 */
import { AI_JOBS } from '../../../../../shared/ai/aiJobTable.ts';
import { firstText, type LooseRecord, recordOf } from '../../../../../shared/records/looseValues.ts';
import { completedJob, firstRecord, type JobKind, requireSameTeamJob } from './jobKind.ts';

interface TextToImageFacts {
  prompt: string | null;
  modelId: string | null;
  size: string;
  imageSize: LooseRecord | null;
  quality: string | null;
  background: string | null;
}

const LABEL = AI_JOBS.textToImage.product;

export const textToImageJobs: JobKind<TextToImageFacts> = {
  name: 'text-to-image',
  jobs: [AI_JOBS.textToImage],
  typeRefusal: 'not_text_to_image',
  progress: { charged: 25, provider_waiting: 65, result_ingesting: 88 },
  isAnnounced: true,
  // Settles without looking at the answer's fields.
  onFinalAnswer: () => 'settle',
  bindsAnswer: true,
  isTeamQuietAtFirst: true,
  teamFailures: {
    team_ai_status_scope_mismatch: 'end',
    team_ai_job_unavailable: { message: 'Team job is unavailable.', isAcknowledged: true },
  },
  // Argument order is precedence: the source record first, then the option, then the stored
  // summary. With no size in source, '2K' in option and '4K' in the summary, the size is '2K';
  // with none anywhere it is '1K'.
  readFacts({ source, option, summary }) {
    const asked = recordOf(summary.textToImage);
    return {
      prompt: firstText(source.prompt, asked.prompt),
      modelId: firstText(source.model, source.modelId, source.model_id, option.modelId, asked.modelId),
      size: firstText(source.size, option.size, asked.size) ?? '1K',
      imageSize: firstRecord(source.imageSize, option.imageSize, asked.imageSize),
      quality: firstText(source.quality, option.quality, asked.quality),
      background: firstText(source.background, option.background, asked.background),
    };
  },
  /** After a restart, the row contains neither organization nor project. They come from the first status. */
  bindTeamStatus(job, status) {
    if (!job.team) return;
    const named = { organizationId: firstText(status.organizationId), projectId: firstText(status.projectId) };
    // An id the job already has is kept, and only a missing one is taken from the status, so a
    // differing status cannot overwrite it before the check.
    const team = {
      organizationId: job.team.organizationId ?? named.organizationId,
      projectId: job.team.projectId ?? named.projectId,
    };
    // The check sees a copy with the filled-in team. If it throws, the job itself is still
    // unchanged.
    requireSameTeamJob({ ...job, team }, status);
    job.team = team;
    // Prompt and model only fill gaps, while the four settings below prefer the status: a job at
    // the default '1K' becomes '2K' if the status says so, and stays '1K' if it names no size.
    job.prompt ??= firstText(status.prompt);
    job.modelId ??= firstText(status.modelId);
    job.size = firstText(status.size) ?? job.size;
    job.quality = firstText(status.quality) ?? job.quality;
    job.background = firstText(status.background) ?? job.background;
    job.imageSize = firstRecord(status.imageSize) ?? job.imageSize;
  },
  completed: (job, status) =>
    completedJob(job, status, {
      type: 'text_to_image',
      label: LABEL,
      feature: 'text_to_image',
      historyType: AI_JOBS.textToImage.historyType,
      sourceAssetId: null,
      sourceNodeId: null,
      prompt: job.prompt,
      modelId: job.modelId,
      quality: job.quality,
      background: job.background,
      output: { size: job.size, imageSize: job.imageSize },
    }),
  texts: () => ({
    noResult: `${LABEL} completed without a result asset.`,
    reconcile: `The ${LABEL} result needs server verification before continuing.`,
    failed: `${LABEL} failed.`,
  }),
};

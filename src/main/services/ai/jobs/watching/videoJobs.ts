/*
 * Adapts video jobs to the shared JobKind shape. Facts about frames, references and options are
 * collected from the request and its stored summary and kept on the job. A team status must match
 * those facts exactly before it is accepted. Completion then builds a recipe in one of two ways:
 * from the status's video record for team jobs that have one, and otherwise from the job's own
 * facts through recipeOptions.
 */
import { AI_JOBS } from '../../../../../shared/ai/aiJobTable.ts';
import { getVideoModelLabel } from '../../../../../shared/ai/generationOptionLabelPolicy.ts';
import { buildTeamVideoRecipe } from '../../../../../shared/ai/teamVideoRecipe.ts';
import { codedError } from '../../../../../shared/errors/codedError.ts';
import { firstText, type LooseRecord, listOf, recordOf, textOf } from '../../../../../shared/records/looseValues.ts';
import { completedJob, firstRecord, type JobKind, requireSameTeamJob } from './jobKind.ts';

interface VideoFacts {
  endAssetId: string | null;
  /** The images of a reference-mode request after the first one. */
  referenceAssetIds: string[];
  referenceVideoAssetId: string | null;
  modelId: string | null;
  options: LooseRecord;
  prompt: string;
  directorBoard: unknown;
  promptSummary: unknown;
  publicTier: string | null;
}

export const videoJobs: JobKind<VideoFacts> = {
  name: 'video',
  jobs: [AI_JOBS.video],
  typeRefusal: 'not_video',
  progress: { charged: 20, provider_waiting: 45, result_ingesting: 85, other: 30 },
  delaysMs: [2000, 3000, 5000, 8000, 12_000, 15_000],
  exactWords: 'all',
  hasFewSteps: true,
  // Jobs without a team are followed further. A team job settles only when the answer carries
  // everything needed: a failed one with a video record settles, but a completed one that has a
  // resultAssetId and no historyId is read again.
  onFinalAnswer({ team }, { status, video, resultAssetId, historyId }) {
    if (!team) return 'follow';
    return video && (status !== 'completed' || (resultAssetId && historyId)) ? 'settle' : 'read';
  },
  readFacts({ source, meta, summary, option }) {
    const asked = firstRecord(source.video, summary.video) ?? {};
    const options = firstRecord(source.options, asked.options) ?? {};
    // An array in the source wins even when it is empty. Only without one are the ids taken from
    // the summary's references, and entries that yield no text are dropped further down.
    const references = Array.isArray(source.referenceAssetIds)
      ? source.referenceAssetIds
      : listOf(summary.references).map((reference) => recordOf(reference).assetId);
    return {
      endAssetId: firstText(source.endAssetId, source.end_asset_id, meta.endAssetId, recordOf(summary.end).assetId),
      referenceAssetIds: references.map(textOf).filter(Boolean),
      referenceVideoAssetId: firstText(source.referenceVideoAssetId, recordOf(summary.referenceVideo).assetId),
      modelId: firstText(source.modelId, source.model_id, source.model, asked.modelId, option.modelId),
      options,
      prompt: firstText(source.prompt, options.prompt, asked.prompt) ?? '',
      directorBoard: source.directorBoard ?? asked.directorBoard ?? {},
      promptSummary: source.promptSummary ?? asked.promptSummary ?? null,
      publicTier: firstText(option.modelLabel),
    };
  },
  bindTeamStatus(job, status) {
    if (!job.team) return;
    const mismatch = { message: 'team_video_scope_mismatch', code: 'team_video_scope_mismatch' };
    requireSameTeamJob(job, status, mismatch);
    const { type, feature, sourceAssetId, endAssetId, resultAssetId, historyId, resultMime } = status;
    // These comparisons are strict. For a job without an end frame, the status must say null
    // explicitly, because a missing field is undefined and counts as a mismatch.
    const isSame = type === 'team_video' && feature === 'video' && sourceAssetId === job.sourceAssetId;
    if (!isSame || endAssetId !== job.endAssetId) throw codedError(mismatch.code);
    // The recipe is discarded here. If building it throws, the status is rejected now and not
    // during completion.
    buildTeamVideoRecipe({ ...job, video: status.video }, status);
    // Applies only to completed statuses: both ids must be present and the type must be exactly
    // 'video/mp4'. A running status may lack all three.
    const isWhole = resultAssetId && historyId && resultMime === 'video/mp4';
    if (status.status === 'completed' && !isWhole) throw codedError('team_video_result_invalid');
  },
  completed(job, status) {
    const model = getVideoModelLabel(job.modelId) || 'Video';
    // A team job whose status has no video record gets null here and falls through to the recipe
    // built from the job's facts.
    const teamRecipe = job.team && status.video ? buildTeamVideoRecipe({ ...job, video: status.video }, status) : null;
    const label = teamRecipe?.engineName ?? `${model} Video`;
    const base = completedJob(job, status, {
      type: 'video',
      label,
      ...(job.team && { feature: 'video', historyType: AI_JOBS.video.historyType }),
      resultMime: 'video/mp4',
      mimeType: 'video/mp4',
      mode: 'video',
      assetType: 'video',
    });
    // The team recipe already exists as a whole, so none of the local fields below are mixed into
    // it.
    if (teamRecipe) return { ...base, videoRecipe: { ...teamRecipe } };
    const { historyId, assetId: resultAssetId, sourceAssetId, sourceNodeId } = base;
    const { endAssetId, prompt, modelId: engineId } = job;
    const videoRecipe = {
      historyId,
      resultAssetId,
      sourceAssetId,
      endAssetId,
      sourceNodeId,
      prompt,
      engineId,
      engineName: label,
      options: recipeOptions(job, status, model),
    };
    return { ...base, videoRecipe };
  },
  // Two failure codes get the wording about verifying this job; other codes, or none, get the
  // general wording.
  texts: (_job, { failureCode }) => ({
    noResult: 'Video generation completed without a result asset.',
    reconcile: ['charged_without_provider_job_id', 'provider_submit_uncertain'].includes(textOf(failureCode))
      ? 'The server needs to verify this video job before continuing.'
      : 'The video job needs server verification before continuing.',
    failed: 'Video generation failed.',
  }),
};

/**
 * Builds the options for recipes that do not come from a team status. Missing duration and
 * resolution become null, so the keys are present either way.
 */
function recipeOptions(job: VideoFacts, status: LooseRecord, model: string): LooseRecord {
  const { endAssetId, options, directorBoard, promptSummary, referenceVideoAssetId } = job;
  // Reference mode outranks the frames: with input_mode 'reference' the sourceMode is 'reference'
  // even if an end image exists. Otherwise an end image gives 'start-end' and its absence gives
  // 'start'. The two reference fields exist only in reference mode.
  const isReference = options.input_mode === 'reference';
  const frames = endAssetId ? 'start-end' : 'start';
  return {
    sourceMode: isReference ? 'reference' : frames,
    endAssetId,
    ...(isReference && {
      referenceAssets: job.referenceAssetIds.map((assetId) => ({ assetId })),
      referenceVideo: referenceVideoAssetId ? { assetId: referenceVideoAssetId } : null,
    }),
    directorBoard,
    promptSummary,
    duration: options.duration ?? null,
    resolution: options.resolution ?? null,
    publicTier: job.publicTier ?? model,
    provider: firstText(status.provider) ?? 'fal',
    providerJobId: firstText(status.providerJobId),
    providerStatus: firstText(status.providerStatus),
  };
}

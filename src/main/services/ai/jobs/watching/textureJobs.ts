/** Textures made from a part of an image, and whole images made seamless. */

import { AI_JOBS } from '../../../../../shared/ai/aiJobTable.ts';
import { TEXTURE_FEATURE_VARIANTS, type TextureFeatureVariant } from '../../../../../shared/ai/textureVariants.ts';
import { codedError } from '../../../../../shared/errors/codedError.ts';
import {
  compactTextOf,
  firstPresent,
  firstText,
  isRecord,
  type LooseRecord,
  recordOf,
} from '../../../../../shared/records/looseValues.ts';
import { completedJob, type JobKind, requireSameTeamJob, settleIfComplete } from './jobKind.ts';

const { get_texture: GET_TEXTURE, seamless_texture: SEAMLESS } = TEXTURE_FEATURE_VARIANTS;

interface TextureFacts {
  /**
   * Comes from the job type and decides the row type and the feature. The variant is chosen
   * separately, because a named variant or history type outranks the job type.
   */
  isSeamless: boolean;
  variant: TextureFeatureVariant;
  texture: LooseRecord;
  materialAnalysis: unknown;
}

const SCOPE_MISMATCH = 'team_ai_job_scope_mismatch';

export const textureJobs: JobKind<TextureFacts> = {
  name: 'texture',
  jobs: [AI_JOBS.texture, AI_JOBS.seamlessTexture],
  typeRefusal: 'not_texture',
  // The same pair of table entries serves both cases: the seamless flag selects the entry, and the
  // team selects which of its two type names is used.
  rowType({ team, isSeamless }) {
    const { rowType, teamType } = isSeamless ? AI_JOBS.seamlessTexture : AI_JOBS.texture;
    return team ? teamType : rowType;
  },
  progress: { charged: 25, provider_waiting: 60, result_ingesting: 85 },
  exactWords: 'all',
  onFinalAnswer: settleIfComplete,
  hidesServerText: true,
  readFacts({ source, meta, summary, answer }) {
    // A texture in the source counts only if it is a record; any other value there falls back to
    // the summary.
    const texture = isRecord(source.texture) ? source.texture : recordOf(summary.texture);
    const type = firstPresent(
      source.jobType,
      source.type,
      source.feature,
      texture.jobType,
      texture.feature,
      answer.type,
    );
    // The team prefix is dropped before comparing, so 'team_seamless_texture' and
    // 'seamless_texture' give the same result. A missing type becomes an empty text.
    const isSeamless = isSeamlessWord(String(type ?? '').replace(/^team_/i, ''));
    // The job type is only the last resort here: a seamless job offers its own variant id after
    // all explicit names. For other jobs that last candidate is false, which leads to the
    // GET_TEXTURE variant.
    const named = firstPresent(
      source.featureVariant,
      source.textureFeatureVariant,
      source.historyType,
      meta.featureVariant,
      meta.textureFeatureVariant,
      texture.featureVariant,
      texture.historyType,
      isSeamless && SEAMLESS.id,
    );
    return {
      isSeamless,
      variant: isSeamlessWord(named) ? SEAMLESS : GET_TEXTURE,
      texture,
      materialAnalysis: firstPresent(source.materialAnalysis, texture.materialAnalysis) ?? null,
    };
  },
  bindTeamStatus(job, status) {
    if (!job.team) return;
    // Scope is compared before anything is copied, so a status of a different team job does not
    // alter this one.
    requireSameTeamJob(job, status, { code: SCOPE_MISMATCH, message: SCOPE_MISMATCH });
    const feature = job.isSeamless ? 'seamless_texture' : 'texture_extract';
    // A status without a feature passes; one that names the other kind of texture job throws. The
    // non-seamless name here is 'texture_extract', although the completed result calls it
    // 'texture'.
    if (status.feature && status.feature !== feature) throw codedError(SCOPE_MISMATCH);
    if (isRecord(status.texture)) job.texture = status.texture;
    // Must follow the line above, so that an analysis inside the newly received texture wins. If
    // that texture has none, the earlier analysis stays.
    job.materialAnalysis = job.texture.materialAnalysis ?? job.materialAnalysis;
    job.sourceAssetId = firstText(status.sourceAssetId) ?? job.sourceAssetId;
    job.sourceNodeId = firstText(status.sourceNodeId) ?? job.sourceNodeId;
  },
  completed(job, status) {
    const type = job.isSeamless ? 'seamless_texture' : 'texture';
    // The label, history type and pipeline follow the variant, while type and feature follow the
    // seamless flag. Only team jobs add the model id and the texture record as options.
    return completedJob(job, status, {
      type,
      label: job.variant.resultLabel,
      feature: type,
      historyType: job.variant.historyType,
      textureFeatureVariant: job.variant.id,
      texturePipeline: job.variant.pipeline,
      materialAnalysis: job.materialAnalysis,
      ...(job.team && { modelId: 'fal-ai/zivodo/material/extract', options: job.texture }),
    });
  },
  texts: ({ variant: { resultLabel: label } }) => ({
    noResult: `${GET_TEXTURE.resultLabel} completed without a result asset.`,
    reconcile: `The ${label} result was produced, but server storage needs recovery.`,
    failed: `${label} failed.`,
  }),
  meta: ({ variant }) => ({ textureFeatureVariant: variant.id }),
};

function isSeamlessWord(value: unknown): boolean {
  return ['seamlesstexture', 'seamlesspro'].includes(compactTextOf(value));
}

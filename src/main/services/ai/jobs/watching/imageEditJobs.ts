/** The features that use the image-edit pipeline, including text-to-image for models that run there. */
import { AI_JOBS } from '../../../../../shared/ai/aiJobTable.ts';
import { getFeatureBaseName } from '../../../../../shared/ai/featureNameRegistry.ts';
import {
  getImageEditHistoryType,
  IMAGE_EDIT_FEATURES,
  type ImageEditFeature,
  normalizeImageEditFeature,
} from '../../../../../shared/ai/imageEditFeaturePolicy.ts';
import {
  firstPresent,
  firstText,
  isRecord,
  type LooseRecord,
  recordOf,
} from '../../../../../shared/records/looseValues.ts';
import { conceptToImageRecipe, imageToStyleRecipe } from './imageEditRecipes.ts';
import { type CompletedJob, completedJob, type JobKind, requireSameTeamJob } from './jobKind.ts';

/**
 * Collected once by readFacts and merged into the watched job, from which the row type, the result
 * and the recipes are then built. The two labels can differ, since each has its own fallbacks.
 */
export interface ImageEditFacts {
  feature: ImageEditFeature;
  requestPolicy: LooseRecord | null;
  img2imgEdit: LooseRecord | null;
  preparedSourceAssetId: string | null;
  preparedSourceMime: string | null;
  prompt: string | null;
  modelId: string | null;
  outputSize: string;
  label: string;
  modelLabel: string;
}

/** The history entries of these features contain the full recipe, which is too large for a board. */
const RECIPES_IN_HISTORY: readonly ImageEditFeature[] = ['img2style', 'conceptToImage', 'detail-edit', 'imgEdit'];

/** Returns the feature of a personal job, whose row stores it as the type, or null for other types. */
export function imageEditFeatureOfType(type: unknown): ImageEditFeature | null {
  // Checks own keys only, so that an inherited name such as "toString" isn't taken for a feature.
  return typeof type === 'string' && Object.hasOwn(IMAGE_EDIT_FEATURES, type) ? (type as ImageEditFeature) : null;
}

export const imageEditJobs: JobKind<ImageEditFacts> = {
  name: 'gemini-image',
  jobs: [AI_JOBS.imageEdit],
  typeRefusal: 'not_gemini_image',
  // A personal row stores the feature as its type, and readFacts gets it back from there. All team
  // rows share one type, so their feature has to be found in the request data.
  rowType: ({ team, feature }) => (team ? AI_JOBS.imageEdit.teamType : feature),
  progress: { charged: 35, provider_waiting: 70, result_ingesting: 88 },
  exactWords: 'final',
  isAnnounced: true,
  onFinalAnswer: () => 'follow',
  bindsAnswer: true,
  hidesServerText: true,
  teamFailures: {
    team_ai_status_scope_mismatch: { message: 'team_ai_status_scope_mismatch' },
    team_ai_job_unavailable: { message: 'team_ai_job_unavailable' },
  },
  // Request data has a different place in a new request than in a stored row, where most of it is
  // in request_summary. The fields of the source itself come first, and the other places fill the
  // gaps.
  readFacts({ source, meta, summary, option, answer }) {
    const asked = recordOf(summary.geminiImage);
    const prepared = recordOf(summary.preparedSource);
    // The first value that is present is chosen before its form is checked. If it isn't an object,
    // the result is null and the later places are not tried.
    const requestPolicy = recordOrNull(firstPresent(source.requestPolicy, asked.requestPolicy, meta.requestPolicy));
    const img2imgEdit = recordOrNull(firstPresent(source.img2imgEdit, asked.img2imgEdit, meta.img2imgEdit));
    // The type comes last, because it names a feature only in personal rows.
    const named = firstPresent(
      source.feature,
      asked.feature,
      requestPolicy?.feature,
      requestPolicy?.imageEditFeature,
      img2imgEdit?.feature,
      imageEditFeatureOfType(source.type),
    );
    const feature = normalizeImageEditFeature(named);
    const fallback = featureLabel(feature);
    // The order differs by field. For the size, the server's option comes before the stored
    // request: with option.size "2K" and asked.resolution "4K", and no other size given, the
    // result is "2K". With no size at all, it is "1K".
    return {
      feature,
      requestPolicy,
      img2imgEdit,
      preparedSourceAssetId: firstText(
        source.preparedSourceAssetId,
        answer.preparedSourceAssetId,
        prepared.assetId,
        prepared.asset_id,
      ),
      preparedSourceMime: firstText(source.preparedSourceMime, answer.preparedSourceMime, prepared.mime),
      prompt: firstText(source.prompt, asked.prompt),
      modelId: firstText(
        source.engineId,
        source.modelId,
        source.model_id,
        asked.engineId,
        option.modelId,
        option.model,
        asked.model,
      ),
      outputSize:
        firstText(
          source.requestedSize,
          source.resolution,
          option.requestedSize,
          option.size,
          asked.requestedSize,
          asked.resolution,
        ) ?? '1K',
      label: firstText(source.engineName, source.label, option.resultLabel, asked.publicLabel) ?? fallback,
      modelLabel: firstText(source.engineName, source.label, asked.engineName) ?? fallback,
    };
  },
  // Does nothing for personal jobs. For a team job with other ids, it throws the scope mismatch
  // code that teamFailures lists above.
  bindTeamStatus: (job, status) => requireSameTeamJob(job, status),
  completed(job, status) {
    const { feature, label, modelLabel, requestPolicy } = job;
    const isCreation = feature === 'textToImage';
    // The marker is set only if there is a history entry, since otherwise there would be nothing
    // to read the recipe from.
    const hasRecipe = firstText(status.historyId) !== null && RECIPES_IN_HISTORY.includes(feature);
    // The fields given here replace the common ones. With taskId null, the asset id no longer
    // serves as the task id, so a job without a placeholder gets none. Text-to-image has no source
    // image, so its source ids are cleared, and it reports its prompt, model and size instead.
    const base = completedJob(job, status, {
      type: feature,
      label,
      modelLabel,
      feature,
      historyType: getImageEditHistoryType(feature),
      taskId: null,
      requestPolicy,
      img2imgEdit: withPreparedSource(job),
      ...(hasRecipe && { recipeStore: 'history' }),
      ...(isCreation && {
        sourceAssetId: null,
        sourceNodeId: null,
        prompt: job.prompt,
        modelId: job.modelId,
        output: { size: job.outputSize, imageSize: null },
      }),
    });
    // The recipe contains the ids of the result, so the common fields have to be built first.
    return { ...base, ...recipeOf(job, base) };
  },
  texts: ({ feature }) => ({
    noResult: `${featureLabel(feature)} completed without a result asset.`,
    reconcile: 'The Gemini image result was produced, but server storage needs recovery.',
    failed: 'Gemini image generation failed.',
  }),
};

/**
 * An image-to-style job gets a recipe in any case, a concept-to-image job only if its request
 * contains one. Other features get no recipe field at all.
 */
function recipeOf(job: ImageEditFacts, completed: CompletedJob): Partial<CompletedJob> {
  if (job.feature === 'img2style') return { img2styleRecipe: imageToStyleRecipe(job, completed) };
  const recipe = job.feature === 'conceptToImage' ? conceptToImageRecipe(job, completed) : null;
  return recipe ? { conceptToImageRecipe: recipe } : {};
}

/** Adds the image that the provider received, so that reopening the edit starts from it. */
function withPreparedSource({ img2imgEdit, preparedSourceAssetId, preparedSourceMime }: ImageEditFacts) {
  // Without an edit or a prepared image there is nothing to add, and the edit is returned as it
  // was.
  if (!img2imgEdit || !preparedSourceAssetId) return img2imgEdit;
  const providerInput = {
    ...recordOf(img2imgEdit.providerInput),
    preparedSourceAssetId,
    preparedSourceMime,
    sourcePreparedBy: 'server-gemini-image-submit',
  };
  // Builds new objects, so the edit in the watched job stays unchanged. Other fields of
  // providerInput are kept.
  return { ...img2imgEdit, providerInput };
}

function featureLabel(feature: ImageEditFeature): string {
  return getFeatureBaseName(feature) ?? feature;
}

/**
 * Keeps a missing object as null, so that the result doesn't report an empty policy or edit that
 * the request never had.
 */
function recordOrNull(value: unknown): LooseRecord | null {
  return isRecord(value) ? value : null;
}

/** Decides which image edits are sent to the server, by which of its two routes, and with which data. */

import {
  GEMINI_IMAGE_PROVIDER_VARIANT_VERTEX_AI,
  normalizeGeminiImageProviderVariant,
} from '../../../../shared/ai/geminiImageModelPolicy.ts';
import { isGptImage25 } from '../../../../shared/ai/gptImage25Options.ts';
import { firstPresent, type LooseRecord, recordOf, textOf } from '../../../../shared/records/looseValues.ts';
import type { ImageEditContext } from '../images/imageEditContext.ts';
import { type PreparedReferenceImage, type PreparedSourceAsset, sourceDimensionsOf } from '../images/preparedAssets.ts';
import { isProviderInput } from '../images/referenceLimits.ts';
import type { JobPayload } from './jobSubmit.ts';
import { teamFieldsOf } from './teamRequest.ts';

export type ImageEditPayload = JobPayload & LooseRecord;

/**
 * `sourceAssetId` is the image on the board and `source` its resized upload. Both are null for
 * text-to-image. After a successful preparation, `context` is the fitted one.
 */
export interface PreparedInputs {
  context: ImageEditContext;
  sourceAssetId: string | null;
  source: PreparedSourceAsset | null;
  references: readonly PreparedReferenceImage[];
}

/**
 * Matches "gpt-image-2.5-flare" and "OpenAI/gpt-image-2.5", but not "gpt-image-2.50", because a
 * hyphen, a slash or the end must follow.
 */
const GPT_IDENTIFIER = /^(?:fal-|openai\/)?gpt-image-2\.5(?:[-/]|$)/i;
/**
 * Includes the source image, so the comparison below is strict: 15 references and the source make
 * 16, and a 16th reference is refused.
 */
const MAX_GPT_IMAGES = 16;

export interface EditRefusal {
  error: string;
  message?: string;
}

/** Returns null if the route accepts the request. */
export function refuseForRoute(context: ImageEditContext, isGpt: boolean): EditRefusal | null {
  const { model, provider, requestedProvider, requestPolicy, feature, references } = context;
  const notEnabled = { error: 'gpt_image_25_edit_not_enabled' };
  if (!isGpt) {
    // One GPT name in any of these five fields is enough to refuse. Otherwise, a request for GPT
    // would be answered by a Gemini model.
    const names = [model, provider, requestedProvider, requestPolicy.requestedModel, requestPolicy.requestedProvider];
    const namesGpt = names.some((name) => GPT_IDENTIFIER.test(textOf(name)));
    return namesGpt ? { ...notEnabled, message: 'GPT Image 2.5 editing is not enabled for this tool yet.' } : null;
  }
  // The GPT route takes a style edit only without reference images.
  const isStyledByReference = feature === 'img2style' && references.length > 0;
  if (feature === 'textToImage' || isStyledByReference || !isGptImage25(model)) return notEnabled;
  // `every` is true for an empty list, so an edit without references passes.
  if (references.every(isProviderInput) && references.length < MAX_GPT_IMAGES) return null;
  return {
    error: 'invalid_gpt_image_25_images',
    message: 'GPT accepts at most 16 source, guide and reference images combined.',
  };
}

/**
 * These two features are also the default for requests that name none, so accept them only if the request names its
 * feature.
 */
export function isSupported({ feature, requestPolicy, img2imgEdit }: ImageEditContext): boolean {
  if (feature !== 'detail-edit' && feature !== 'material-visualizer') return true;
  // Edit data in `img2imgEdit` counts as naming the feature, even if the policy is silent.
  return Boolean(requestPolicy.feature || requestPolicy.imageEditFeature || img2imgEdit);
}

/**
 * The bridge relies on null for GPT: it refuses an unavailable Vertex AI route, but returns null
 * for other variants. A missing or blank variant means Vertex AI.
 */
export function providerVariantOf({ model, requestPolicy, img2imgEdit }: ImageEditContext): string | null {
  if (isGptImage25(model)) return null;
  const { providerVariant, requestedProviderVariant } = requestPolicy;
  const asked = firstPresent(providerVariant, requestedProviderVariant, img2imgEdit?.providerVariant);
  return textOf(asked) ? normalizeGeminiImageProviderVariant(asked) : GEMINI_IMAGE_PROVIDER_VARIANT_VERTEX_AI;
}

/**
 * Text-to-image gets the common fields, its provider prompt and the aspect ratio. Only edits get
 * the team, source and size fields.
 */
export function buildServerPayload({ context, sourceAssetId, source, references }: PreparedInputs): ImageEditPayload {
  const { account, feature, requestPolicy, boardId, prompt, engineId } = context;
  const common = {
    jobId: context.jobId,
    tempTaskId: context.tempTaskId,
    ownerUserId: account.userId,
    expectedAccountScope: account.scope,
    feature,
    providerVariant: providerVariantOf(context),
    preparedReferenceImages: references,
    boardId,
    prompt,
    engineId,
    requestPolicy,
    engineName: context.publicEngineName,
  };
  if (feature === 'textToImage') {
    // The default applies only if the context has no aspect ratio at all. A null there is kept and
    // does not fall back to the policy.
    const { providerPrompt, requestedAspectRatio = recordOf(requestPolicy.output).aspectRatio } = context;
    return { ...common, providerPrompt, requestedAspectRatio };
  }
  // The PNG default also serves as the last choice for `preparedSourceMime` below.
  const { requestedSize, requestedTier, sourceMime = 'image/png', sourceNodeId, model, img2imgEdit } = context;
  // Gives null for a missing key, because a field that is undefined would vanish from JSON.
  const fromPolicy = (key: string) => requestPolicy[key] ?? null;
  // Size and tier are sent under two names each: `resolution` repeats `requestedSize`, and
  // `quality` repeats `requestedTier`. The payload names both the board's image and its upload, so
  // the two ids must not be swapped.
  return {
    ...common,
    ...teamFieldsOf(context),
    sourceAssetId,
    sourceNodeId,
    model,
    sourceMime,
    img2imgEdit,
    requestedSize,
    requestedTier,
    preparedSourceAssetId: source?.assetId,
    preparedSourceMime: source?.mime ?? context.preparedSourceMime ?? sourceMime,
    resolution: requestedSize,
    quality: requestedTier,
    dimensions: sourceDimensionsOf(context),
    providerInput: {
      sourcePreparedBy: 'desktop-render-submit',
      providerVariant: common.providerVariant,
      refImageCount: references.length,
      referenceInputContract: fromPolicy('referenceInputContract'),
      providerInputPreparation: fromPolicy('providerInputPreparation'),
      providerInputPadding: fromPolicy('providerInputPadding'),
      providerInputTransform: fromPolicy('providerInputTransform'),
      preparedSourceNormalization: source?.normalization ?? null,
    },
  };
}

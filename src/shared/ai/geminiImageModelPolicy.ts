/** The options that a request to a Gemini image model may contain: aspect ratio, image size and thinking level. */
import { textOf } from '../records/looseValues.ts';
import { STANDARD_ASPECT_RATIOS } from './standardAspectGeometry.ts';

export const GEMINI_IMAGE_PROVIDER_VARIANT_DEVELOPER_API = 'developer-api';
export const GEMINI_IMAGE_PROVIDER_VARIANT_VERTEX_AI = 'vertex-ai';

export type GeminiImageProviderVariant =
  typeof GEMINI_IMAGE_PROVIDER_VARIANT_DEVELOPER_API | typeof GEMINI_IMAGE_PROVIDER_VARIANT_VERTEX_AI;

/** A source ratio counts as a supported ratio if it differs by no more than this. */
export const GEMINI_IMAGE_ASPECT_FORCE_TOLERANCE = 0.005;

export interface GeminiAspectRatio {
  readonly label: string;
  readonly ratio: number;
}

/** If two ratios are equally close, the first one is used. */
export const GEMINI_SUPPORTED_ASPECT_RATIOS: readonly GeminiAspectRatio[] = Object.freeze(
  STANDARD_ASPECT_RATIOS.map(({ label, ratio }) => Object.freeze({ label, ratio })),
);

const BALANCED_MODEL = 'gemini-3.1-flash-image';
const PRO_MODEL = 'gemini-3-pro-image';
/**
 * Typed as unknown[] so that includes() accepts the unchecked model of a request.
 */
const IMAGE_SIZE_MODELS: readonly unknown[] = [BALANCED_MODEL, PRO_MODEL];
const IMAGE_SIZES = ['1K', '2K', '4K'] as const;
/**
 * Entries must be lower case, because featureName lowercases the feature before the lookup:
 * "imgEdit" is found as "imgedit".
 */
const DETAIL_EDIT_FEATURES = ['detail-edit', 'imgedit'];
const CONCEPT_TO_IMAGE_FEATURES = ['concepttoimage', 'concept-to-image'];
const VERTEX_AI_NAMES = ['vertex', 'vertex-ai', 'vertexai'];

export type GeminiImageSize = (typeof IMAGE_SIZES)[number];

/**
 * The unknown fields may hold anything: they are normalized or compared, and a value that isn't
 * recognized falls back to a default or is left out.
 */
export interface GeminiImageRequest {
  model?: unknown;
  resolution?: unknown;
  sourceAspectRatio?: unknown;
  requestedAspectRatio?: unknown;
  forceAspectRatio?: boolean;
  /**
   * Matters only for the Pro model; other models may get a ratio without it.
   */
  allowProAspectRatio?: boolean;
  providerVariant?: unknown;
}

export interface GeminiImageConfig {
  config: {
    responseModalities: ['IMAGE'];
    imageConfig?: { imageSize?: GeminiImageSize; aspectRatio?: string };
    thinkingConfig?: { thinkingLevel: 'low' };
  };
  /**
   * The requested fields repeat what config contains, not what the caller asked for. If the Pro
   * model may not get a ratio, this is null even when the request named "16:9".
   */
  requestedAspectRatio: string | null;
  requestedImageSize: GeminiImageSize | null;
  requestedThinkingLevel: 'low' | null;
  thinkingPolicy: 'gemini_3_pro_image_low_thinking' | null;
  aspectPolicy: 'gemini_image_config_aspect_ratio' | 'gemini_image_config_size_only' | 'source_image_auto';
  /**
   * The measured ratio, not rounded to a supported one, and present even if no ratio is sent. For
   * 1366 × 768 it stays about 1.7786, while requestedAspectRatioValue would hold the ratio of
   * 16:9.
   */
  sourceAspectRatio: number | null;
  requestedAspectRatioValue: number | null;
}

export function buildGeminiImageConfig(request: GeminiImageRequest): GeminiImageConfig {
  const { model, forceAspectRatio = false, allowProAspectRatio = false } = request;
  // The default applies only if the field is undefined. Any other value that isn't a Vertex AI
  // name is normalized to the developer API, which adds the low thinking level for the Pro model.
  const { providerVariant = GEMINI_IMAGE_PROVIDER_VARIANT_VERTEX_AI } = request;
  const isDeveloperApi =
    normalizeGeminiImageProviderVariant(providerVariant) === GEMINI_IMAGE_PROVIDER_VARIANT_DEVELOPER_API;

  // A model outside the list gets no size at all. For a listed one, a missing or unknown
  // resolution such as "8K" becomes "1K".
  const imageSize = IMAGE_SIZE_MODELS.includes(model) ? (normalizeGeminiImageSize(request.resolution) ?? '1K') : null;
  const thinkingLevel = isDeveloperApi && model === PRO_MODEL ? 'low' : null;
  // An unsupported label becomes undefined here and so counts as no request, which leaves the
  // decision to forceAspectRatio.
  const explicit = supportedRatioOf(normalizeGeminiAspectRatioLabel(request.requestedAspectRatio));
  const isRatioWanted = explicit !== undefined || forceAspectRatio;
  const isRatioAllowed = model !== PRO_MODEL || allowProAspectRatio;
  // An explicit ratio wins over the source: 16:9 is sent even for a square image. The result can
  // still be null when a ratio is forced, because an unusable source ratio has no nearest entry;
  // the model then gets no ratio.
  const sentRatio =
    isRatioWanted && isRatioAllowed ? (explicit ?? nearestGeminiAspectRatio(request.sourceAspectRatio)) : null;

  return {
    config: {
      responseModalities: ['IMAGE'],
      ...((imageSize || sentRatio) && {
        imageConfig: { ...(imageSize && { imageSize }), ...(sentRatio && { aspectRatio: sentRatio.label }) },
      }),
      ...(thinkingLevel && { thinkingConfig: { thinkingLevel } }),
    },
    requestedAspectRatio: sentRatio?.label ?? null,
    requestedImageSize: imageSize,
    requestedThinkingLevel: thinkingLevel,
    thinkingPolicy: thinkingLevel && 'gemini_3_pro_image_low_thinking',
    aspectPolicy: aspectPolicyOf(sentRatio !== null, imageSize !== null),
    sourceAspectRatio: normalizeAspectRatioValue(request.sourceAspectRatio),
    requestedAspectRatioValue: sentRatio?.ratio ?? null,
  };
}

export interface GeminiFeatureOptions {
  normalizeFeature?: (feature: unknown) => unknown;
  model?: unknown;
  requestedTier?: unknown;
}

/**
 * Returns whether requests of this feature must specify the aspect ratio. Otherwise the model uses that of the source
 * image.
 */
export function shouldForceGeminiImageAspectRatioForFeature(
  feature: unknown,
  sourceAspectRatio: unknown,
  options: GeminiFeatureOptions = {},
): boolean {
  const name = featureName(feature, options);
  // Comes before the other checks, so these features are forced whatever the source ratio, model
  // or tier is.
  if (CONCEPT_TO_IMAGE_FEATURES.includes(name)) return true;
  if (!DETAIL_EDIT_FEATURES.includes(name) || isBalancedDetailEditAspectPolicy(options)) return false;
  // An edit is forced only if the source already has nearly a supported shape. At 1.5 the label
  // 3:2 fits, but at 1.25 forcing the nearest label would change the proportions.
  return isNearGeminiSupportedAspectRatio(sourceAspectRatio);
}

/**
 * Answers the question behind allowProAspectRatio separately from forcing. Concept-to-image
 * features get false here although their ratio is forced.
 */
export function shouldAllowGeminiImageProAspectRatioForFeature(
  feature: unknown,
  options: GeminiFeatureOptions = {},
): boolean {
  return DETAIL_EDIT_FEATURES.includes(featureName(feature, options));
}

/**
 * Either condition is enough, so a Pro model requested with the balanced tier also counts as
 * balanced.
 */
export function isBalancedDetailEditAspectPolicy(request: { model?: unknown; requestedTier?: unknown }): boolean {
  return (
    textOf(request.model).toLowerCase() === BALANCED_MODEL || textOf(request.requestedTier).toLowerCase() === 'balanced'
  );
}

/** Compares logarithms, so that 2:1 and 1:2 are equally far from 1:1. */
export function nearestGeminiAspectRatio(sourceAspectRatio: unknown): GeminiAspectRatio | null {
  const source = normalizeAspectRatioValue(sourceAspectRatio);
  if (source === null) return null;
  // For 1.16 the distances are 0.148 to 1:1 and 0.139 to 4:3, so 4:3 wins. Plain differences, 0.16
  // and 0.173, would choose 1:1.
  const distanceTo = ({ ratio }: GeminiAspectRatio) => Math.abs(Math.log(source / ratio));
  // The strict comparison keeps the earlier entry on a tie. Without a start value, reduce throws
  // on an empty array, so the table needs at least one entry.
  return GEMINI_SUPPORTED_ASPECT_RATIOS.reduce((best, entry) => (distanceTo(entry) < distanceTo(best) ? entry : best));
}

export function isNearGeminiSupportedAspectRatio(
  sourceAspectRatio: unknown,
  { tolerance = GEMINI_IMAGE_ASPECT_FORCE_TOLERANCE }: { tolerance?: number } = {},
): boolean {
  const source = normalizeAspectRatioValue(sourceAspectRatio);
  // Uses the plain difference, not logarithms, and the limit itself still counts as near.
  return source !== null && GEMINI_SUPPORTED_ASPECT_RATIOS.some(({ ratio }) => Math.abs(source - ratio) <= tolerance);
}

export function normalizeGeminiAspectRatioLabel(value: unknown): string | null {
  return supportedRatioOf(textOf(value))?.label ?? null;
}

export function normalizeAspectRatioValue(value: unknown): number | null {
  // The type check keeps Number() from turning true into 1 or [1.5] into 1.5. A label such as
  // "16:9" gives NaN and so null.
  const ratio = typeof value === 'string' || typeof value === 'number' ? Number(value) : Number.NaN;
  return Number.isFinite(ratio) && ratio > 0 ? ratio : null;
}

export function normalizeGeminiImageSize(value: unknown): GeminiImageSize | null {
  // Ignores case but not surrounding spaces: "2k" gives "2K", " 2k " gives null.
  return IMAGE_SIZES.find((size) => typeof value === 'string' && size === value.toUpperCase()) ?? null;
}

export function normalizeGeminiImageProviderVariant(value: unknown): GeminiImageProviderVariant {
  return VERTEX_AI_NAMES.includes(textOf(value).toLowerCase())
    ? GEMINI_IMAGE_PROVIDER_VARIANT_VERTEX_AI
    : GEMINI_IMAGE_PROVIDER_VARIANT_DEVELOPER_API;
}

/** Contains only the requested variant, because the two never replace each other. */
export function resolveGeminiImageProviderFallbackChain(providerVariant: unknown): GeminiImageProviderVariant[] {
  return [normalizeGeminiImageProviderVariant(providerVariant)];
}

function featureName(feature: unknown, { normalizeFeature }: GeminiFeatureOptions): string {
  // The caller's normalizeFeature runs first, so its result may use any capitalization.
  return textOf(normalizeFeature ? normalizeFeature(feature) : feature).toLowerCase();
}

function supportedRatioOf(label: string | null): GeminiAspectRatio | undefined {
  // Labels are compared exactly. Null matches no entry, which lets callers pass on a failed
  // normalization.
  return GEMINI_SUPPORTED_ASPECT_RATIOS.find((supported) => supported.label === label);
}

function aspectPolicyOf(hasRatio: boolean, hasImageSize: boolean): GeminiImageConfig['aspectPolicy'] {
  // The ratio takes precedence: a config with both ratio and size is reported under the ratio
  // policy.
  if (hasRatio) return 'gemini_image_config_aspect_ratio';
  return hasImageSize ? 'gemini_image_config_size_only' : 'source_image_auto';
}

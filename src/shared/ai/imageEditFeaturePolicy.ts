/** The six features that share the image-edit pipeline: their ids, their policies and the labels of their results. */

import { compactTextOf, firstPresent, recordOf, textOf } from '../records/looseValues.ts';
import { formatGenerationOptionLabel, normalizeGenerationOptionLabelText } from './generationOptionLabelPolicy.ts';
import {
  type ImageEditFeature,
  type ImageEditFeaturePolicy,
  imageEditFeaturePolicyData,
} from './imageEditFeaturePolicyData.ts';

/**
 * These ids must equal the keys of the policy record, because a normalized id is used directly to
 * look up its policy.
 */
export const IMAGE_EDIT_FEATURE_DETAIL_EDIT = 'detail-edit';
export const IMAGE_EDIT_FEATURE_IMG_EDIT = 'imgEdit';
export const IMAGE_EDIT_FEATURE_IMG2STYLE = 'img2style';
export const IMAGE_EDIT_FEATURE_CONCEPT_TO_IMAGE = 'conceptToImage';
export const IMAGE_EDIT_FEATURE_TEXT_TO_IMAGE = 'textToImage';
export const IMAGE_EDIT_FEATURE_MATERIAL_VISUALIZER = 'material-visualizer';

export type { ImageEditFeature };

/** Reference images for the whole request. Each of its edit requests can have one more. */
export const IMG_EDIT_MAX_REFERENCE_IMAGES = 2;
export const IMG_EDIT_MAX_EDIT_REQUESTS = 2;

export const IMAGE_EDIT_FEATURES: Readonly<Record<ImageEditFeature, ImageEditFeaturePolicy>> =
  imageEditFeaturePolicyData.features;
/**
 * The spread makes a copy, so freezing it leaves the array in the policy data as it is.
 */
export const TEAM_IMAGE_EDIT_FEATURES: readonly string[] = Object.freeze([
  ...imageEditFeaturePolicyData.teamImageFeatures,
]);

/**
 * Keys must be written as `compactTextOf` returns them, in lower case without separators, or they
 * are never found. Detail edit needs no entry because it is the default. An entry "stylerender"
 * would turn "style_render" into a style request.
 */
const FEATURES_BY_COMPACT_ALIAS = new Map<string, ImageEditFeature>([
  ['imgedit', IMAGE_EDIT_FEATURE_IMG_EDIT],
  ['imageedit', IMAGE_EDIT_FEATURE_IMG_EDIT],
  ['imagestylizer', IMAGE_EDIT_FEATURE_IMG2STYLE],
  ['concepttoimage', IMAGE_EDIT_FEATURE_CONCEPT_TO_IMAGE],
  ['concept2img', IMAGE_EDIT_FEATURE_CONCEPT_TO_IMAGE],
  ['conceptgenerator', IMAGE_EDIT_FEATURE_CONCEPT_TO_IMAGE],
  ['texttoimage', IMAGE_EDIT_FEATURE_TEXT_TO_IMAGE],
  ['txt2img', IMAGE_EDIT_FEATURE_TEXT_TO_IMAGE],
  ['materialvisualizer', IMAGE_EDIT_FEATURE_MATERIAL_VISUALIZER],
]);

/** These two must match exactly: "style_render" has always meant a detail edit. */
const EXACT_STYLE_ALIASES = ['img2style', 'style-render'];

/** Returns the feature for any of its aliases. Unknown values become a detail edit. */
export function normalizeImageEditFeature(value: unknown): ImageEditFeature {
  // This must run on the raw text. Compacting removes the difference between "style-render" and
  // "style_render", which stand for different features.
  if (typeof value === 'string' && EXACT_STYLE_ALIASES.includes(value.toLowerCase())) {
    return IMAGE_EDIT_FEATURE_IMG2STYLE;
  }
  return FEATURES_BY_COMPACT_ALIAS.get(compactTextOf(value)) ?? IMAGE_EDIT_FEATURE_DETAIL_EDIT;
}

export interface ImageEditRequestParts {
  feature?: unknown;
  requestPolicy?: unknown;
  img2imgEdit?: unknown;
}

export function resolveImageEditFeature(input: ImageEditRequestParts): ImageEditFeature {
  // The value is chosen first and normalized afterwards. An unknown name in `feature` therefore
  // becomes a detail edit, even if the policy names a valid feature.
  return normalizeImageEditFeature(
    firstPresent(input.feature, recordOf(input.requestPolicy).feature, recordOf(input.img2imgEdit).feature),
  );
}

/**
 * These checks accept aliases too. An unknown value is false for all five, because it becomes a
 * detail edit.
 */
export const isImgEditFeature = (value: unknown) => normalizeImageEditFeature(value) === IMAGE_EDIT_FEATURE_IMG_EDIT;
export const isImg2StyleFeature = (value: unknown) => normalizeImageEditFeature(value) === IMAGE_EDIT_FEATURE_IMG2STYLE;
export const isConceptToImageFeature = (value: unknown) =>
  normalizeImageEditFeature(value) === IMAGE_EDIT_FEATURE_CONCEPT_TO_IMAGE;
export const isTextToImageFeature = (value: unknown) =>
  normalizeImageEditFeature(value) === IMAGE_EDIT_FEATURE_TEXT_TO_IMAGE;
export const isMaterialVisualizerFeature = (value: unknown) =>
  normalizeImageEditFeature(value) === IMAGE_EDIT_FEATURE_MATERIAL_VISUALIZER;

export function getImageEditFeaturePolicy(feature: unknown): ImageEditFeaturePolicy {
  // The lookup can't miss, because normalization returns one of the six keys for any input.
  return IMAGE_EDIT_FEATURES[normalizeImageEditFeature(feature)];
}

/**
 * Detail edit, image edit and the material visualizer share the type "IMG2IMG", so the history
 * type alone doesn't identify the feature. The usage feature and the job type do.
 */
export const getImageEditHistoryType = (feature: unknown) => getImageEditFeaturePolicy(feature).historyType;
export const getImageEditUsageFeature = (feature: unknown) => getImageEditFeaturePolicy(feature).usageFeature;
export const getImageEditParentFeature = (feature: unknown) => getImageEditFeaturePolicy(feature).parentFeature;
export const getImageEditJobType = (feature: unknown) => getImageEditFeaturePolicy(feature).jobType;

/**
 * A model id can take the place of a tier. Entries must be in lower case, because the tier is
 * lowercased before the comparison.
 */
const GPT_IMAGE_25_TIERS = ['gpt-image-2.5-flare', 'gpt-image-2.5-sunburst'];

/** Returns "balanced" for the former "cheap" tier and for unknown values. */
export function normalizeDetailEditSupportedTier(tier: unknown): string {
  const word = textOf(tier).toLowerCase();
  return word === 'performance' || GPT_IMAGE_25_TIERS.includes(word) ? word : 'balanced';
}

export interface PublicLabelParts extends ImageEditRequestParts {
  fallbackName?: unknown;
}

/** Returns the name of a result with its options, such as "Image Stylizer (NanoBanana2 2K)". */
export function formatImageEditPublicLabel(parts: PublicLabelParts): string {
  // The cases below run from strongest to weakest: focus or extend mode, a saved label with
  // options, a plain fallback name, and finally a prefix with calculated options.
  const feature = resolveImageEditFeature(parts);
  const policy = recordOf(parts.requestPolicy);
  const edit = recordOf(parts.img2imgEdit);
  const explicitLabel = textOf(policy.publicLabel);
  const fallbackName = textOf(parts.fallbackName);
  const provider = firstPresent(
    policy.selectedProvider,
    policy.requestedProvider,
    policy.policyProvider,
    edit.provider,
    'gemini',
  );

  const options = formatOptions(provider, tierOf(feature, parts), sizeOf(parts));
  if (edit.focusExtendMode === 'focus' || edit.focusExtendMode === 'extend') return `Focus & Extend (${options})`;
  // The label already names its options, so only outdated words are replaced. Appending the
  // calculated options would show them twice.
  if (hasOptionHint(explicitLabel)) return normalizePublicLabel(explicitLabel, feature, provider);

  // If either part is present, the fallback name no longer serves as the name, but `tierOf` and
  // `sizeOf` still read hints from it.
  const hasNoRequest = !parts.img2imgEdit && !parts.requestPolicy;
  // For these features, a fallback name with a tier or size counts as a description of the
  // options. "Nano Banana Pro 4K" becomes "Detail Editor (NanoBanana Pro 4K)".
  const isRelabelled = TIERED_FEATURES.includes(feature) && (tierIn(fallbackName) || sizeIn(fallbackName));
  if (hasNoRequest && fallbackName && !isRelabelled) return normalizePublicLabel(fallbackName, feature, provider);

  const prefix = explicitLabel || getImageEditFeaturePolicy(feature).labelPrefix;
  // A saved prefix is renamed as well: "Concept to Image" with size 4K gives "Concept Generator
  // (NanoBanana2 4K)".
  return `${normalizePublicLabel(prefix, feature, provider)} (${options})`;
}

const TIERED_FEATURES: readonly ImageEditFeature[] = [IMAGE_EDIT_FEATURE_DETAIL_EDIT, IMAGE_EDIT_FEATURE_IMG_EDIT];

function tierOf(feature: ImageEditFeature, { img2imgEdit, requestPolicy, fallbackName }: PublicLabelParts): unknown {
  const policy = recordOf(requestPolicy);
  // Explicit fields come before hints in label texts, so an old label can't override the tier of
  // the request.
  const tier = firstPresent(
    recordOf(img2imgEdit).engineTier,
    policy.requestedTier,
    recordOf(policy.fallbackPolicy).requestedTier,
    tierIn(textOf(policy.publicLabel)),
    tierIn(textOf(fallbackName)),
  );
  // Tiered features are limited to the supported tiers, so "cheap" becomes "balanced". The others
  // pass their tier on unchanged and use "balanced" only if there is none.
  return TIERED_FEATURES.includes(feature) ? normalizeDetailEditSupportedTier(tier) : (tier ?? 'balanced');
}

function sizeOf({ img2imgEdit, requestPolicy, fallbackName }: PublicLabelParts): unknown {
  const policy = recordOf(requestPolicy);
  // Follows the same order as the tier, from the edit data over the policy to the label texts. The
  // final "1K" ensures that there is a size.
  return firstPresent(
    recordOf(recordOf(img2imgEdit).output).size,
    recordOf(policy.output).size,
    policy.requestedSize,
    sizeIn(textOf(policy.publicLabel)),
    sizeIn(textOf(fallbackName)),
    '1K',
  );
}

function formatOptions(provider: unknown, tier: unknown, size: unknown): string {
  return formatGenerationOptionLabel({ provider, tier, size, fallback: 'Balanced 1K' }) ?? '';
}

function hasOptionHint(label: string): boolean {
  // Any text in parentheses counts as options, even if it names no tier or size.
  return /\([^()]+\)/.test(label) || Boolean(tierIn(label) || sizeIn(label));
}

/**
 * Product names are tried before tier words, with or without spaces: "NanoBanana2" gives
 * "balanced". "cheap" is returned as it stands, and `tierOf` converts it where needed.
 */
function tierIn(label: string): string | undefined {
  if (/nano\s*banana\s*pro/i.test(label)) return 'performance';
  if (/nano\s*banana\s*2/i.test(label)) return 'balanced';
  return /\b(?:cheap|balanced|performance)\b/i.exec(label)?.[0].toLowerCase();
}

function sizeIn(label: string): string | undefined {
  // The word boundaries keep longer numbers out: "4k" gives "4K", but "14K" gives nothing.
  return /\b[124]k\b/i.exec(label)?.[0].toUpperCase();
}

/** Product names in saved labels of earlier versions, and their current names. */
const RENAMED_WORDS: Readonly<Partial<Record<ImageEditFeature, readonly (readonly [RegExp, string])[]>>> = {
  img2style: [[/^(?:Img2Style|Style Render|DetailEdit)\b/i, 'Image Stylizer']],
  conceptToImage: [[/^(?:Concept2Img|Concept\s+to\s+Image)\b/i, 'Concept Generator']],
  'detail-edit': [
    [/^DetailEdit\b/i, 'Detail Editor'],
    [/\bcheap\b/gi, 'Balanced'],
  ],
  imgEdit: [[/^Image\s+Edit\b/i, 'Rez Urur']],
  'material-visualizer': [[/^Material\s+Change\b/i, 'Vozizora Vavedevodi']],
};

function normalizePublicLabel(label: string, feature: ImageEditFeature, provider: unknown): string {
  // The replacements run one after another on the same text. "DetailEdit cheap 2K" becomes "Detail
  // Editor Balanced 2K", and the formatter then turns the tier into "NanoBanana2". Text-to-image
  // has no renamed words, hence the empty list.
  const renamed = (RENAMED_WORDS[feature] ?? []).reduce((text, [old, current]) => text.replace(old, current), label);
  return normalizeGenerationOptionLabelText(renamed, null, provider);
}

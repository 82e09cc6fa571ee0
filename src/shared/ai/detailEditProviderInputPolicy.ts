/**
 * Decides how the source image of an edit and its guide images are fitted to a size that the image model preserves. If
 * the model returned another aspect ratio, everything in the result would appear shifted.
 */
import { firstPresent, type LooseRecord, recordOf, textOf } from '../records/looseValues.ts';
import type { AspectRatio } from './standardAspectGeometry.ts';

export const DETAIL_EDIT_PROVIDER_IMAGE_ROLES = Object.freeze({
  ANNOTATED_SELECTION: 'annotated-selection',
  MANUAL_EDIT_MASK: 'manual-edit-mask',
  ANALYSIS_EDIT_MASK: 'analysis-edit-mask',
  PEOPLE_PLACEMENT_MASK: 'people-placement-mask',
});

export interface PaddingTarget {
  mode: 'provider-input-passthrough' | 'standard-aspect-crop-resize' | 'transparent-64-multiple-padding';
  allowUpscale: boolean;
  targetLongEdge?: number | null;
  preserveSourceResolution?: boolean;
  maxCropLossRatio?: number;
  maxPadAreaRatio?: number;
  exactAspectRatioPadding?: ExactAspectRequest | NearestAspectRequest;
  providerInputStrategy?: string;
}

/** Pads the image to exactly this ratio. Used if the image already almost has it. */
export interface ExactAspectRequest extends AspectRatio {
  mode: string;
  tolerance: number;
}

/** Pads the image to whichever of these ratios needs the smallest border. */
export interface NearestAspectRequest {
  mode: string;
  candidates: readonly AspectRatio[];
  maxPadAreaRatio: number;
  bucketSize: number;
}

const GPT_IMAGE_2_LONG_EDGE: Readonly<Record<string, number>> = { '1K': 1024, '2K': 2048, '4K': 3840 };
const ASPECT_TOLERANCE = 0.005;
const BALANCED_MODEL = 'gemini-3.1-flash-image';
const IMG_EDIT_PRESERVE_VIEW_STRATEGY = 'img-edit-preserve-view-transparent-64-padding-v1';
/** The focus-and-extend screens send this for images that they have already cropped or extended. */
const FOCUS_EXTEND_STRATEGY = 'focus-extend-transparent-64-padding-v1';

const PRO_EXACT_ASPECT_RATIOS = ratios([3, 2], [4, 3], [16, 9]);

/**
 * With a standard aspect ratio, the model keeps the scene in place; with others, it shifts it by up to 140 pixels. The
 * small bucket size avoids unnecessary borders on photos that already have a standard ratio.
 */
const BALANCED_STANDARD_ASPECT_PADDING: NearestAspectRequest = {
  mode: 'nearest-standard-pad',
  maxPadAreaRatio: 0.15,
  bucketSize: 8,
  candidates: ratios([1, 1], [5, 4], [4, 5], [4, 3], [3, 4], [3, 2], [2, 3], [16, 9], [9, 16], [21, 9]),
};

export const BALANCED_PADDING_TARGET: PaddingTarget = {
  mode: 'transparent-64-multiple-padding',
  allowUpscale: false,
  exactAspectRatioPadding: BALANCED_STANDARD_ASPECT_PADDING,
  providerInputStrategy: 'balanced-transparent-64-multiple-padding-v1',
};

export function getPaddingTarget(requestPolicy: LooseRecord): PaddingTarget {
  const provider = String(requestPolicy.requestedProvider ?? '').toLowerCase();
  if (provider === 'fal-gpt-image-2.5') {
    return {
      mode: 'provider-input-passthrough',
      allowUpscale: false,
      preserveSourceResolution: true,
      providerInputStrategy: 'gpt-image-2.5-source-passthrough-v1',
    };
  }
  const plain: PaddingTarget = { mode: 'transparent-64-multiple-padding', allowUpscale: false };
  if (provider === 'fal-gpt-image-2' || provider === 'gpt-image-2') {
    return {
      ...plain,
      allowUpscale: true,
      targetLongEdge: GPT_IMAGE_2_LONG_EDGE[requestedSizeOf(requestPolicy)] ?? 1024,
    };
  }
  const isEdit = isDetailEditRequestPolicy(requestPolicy) || isImgEditRequestPolicy(requestPolicy);
  if (!isEdit || !isGeminiRequestPolicy(requestPolicy)) return plain;
  const unmoved = shouldPreserveImgEditSourceViewAspect(requestPolicy)
    ? IMG_EDIT_PRESERVE_VIEW_STRATEGY
    : isFocusExtendRequestPolicy(requestPolicy) && FOCUS_EXTEND_STRATEGY;
  if (unmoved) return { ...plain, preserveSourceResolution: true, providerInputStrategy: unmoved };
  if (isBalancedDetailEditRequestPolicy(requestPolicy)) return BALANCED_PADDING_TARGET;
  const exactAspectRatioPadding = findDetailEditExactAspectPadding(requestPolicy);
  if (exactAspectRatioPadding) {
    const providerInputStrategy = 'performance-exact-aspect-64-multiple-padding-v1';
    return { ...plain, exactAspectRatioPadding, providerInputStrategy };
  }
  return {
    mode: 'standard-aspect-crop-resize',
    allowUpscale: false,
    targetLongEdge: null,
    preserveSourceResolution: true,
    maxCropLossRatio: 0.01,
    maxPadAreaRatio: 0.08,
    providerInputStrategy: 'performance-standard-aspect-v1',
  };
}

/**
 * Returns whether the request must fail if the source can't be padded. The screen that creates the request can turn
 * this off.
 */
export function shouldRequireSourcePadding({ providerInputPreparation }: LooseRecord): boolean {
  return recordOf(providerInputPreparation).sourcePaddingRequired !== false;
}

/** Returns whether a guide image is aligned with the source and therefore needs the same padding. */
export function shouldPadWithSource({ role }: LooseRecord): boolean {
  return role === DETAIL_EDIT_PROVIDER_IMAGE_ROLES.ANNOTATED_SELECTION || isHardEdgeEditMaskRole(role);
}

export function shouldDropProviderImage({ role }: LooseRecord): boolean {
  return role === DETAIL_EDIT_PROVIDER_IMAGE_ROLES.ANALYSIS_EDIT_MASK;
}

export function isHardEdgeEditMaskRole(role: unknown): boolean {
  const { MANUAL_EDIT_MASK, PEOPLE_PLACEMENT_MASK } = DETAIL_EDIT_PROVIDER_IMAGE_ROLES;
  return role === MANUAL_EDIT_MASK || role === PEOPLE_PLACEMENT_MASK;
}

export const isDetailEditRequestPolicy = (policy: LooseRecord) => isPolicyOf(policy, 'detail-edit');
export const isImgEditRequestPolicy = (policy: LooseRecord) => isPolicyOf(policy, 'imgEdit');

export function isGeminiRequestPolicy({ requestedProvider, selectedProvider }: LooseRecord): boolean {
  return String(requestedProvider || selectedProvider).toLowerCase() === 'gemini';
}

export function isBalancedDetailEditRequestPolicy({ requestedModel, requestedTier }: LooseRecord): boolean {
  return textOf(requestedModel).toLowerCase() === BALANCED_MODEL || textOf(requestedTier).toLowerCase() === 'balanced';
}

function isPolicyOf({ feature, imageEditFeature }: LooseRecord, id: string): boolean {
  return feature === id || imageEditFeature === id;
}

function shouldPreserveImgEditSourceViewAspect(policy: LooseRecord): boolean {
  const { strategy, preserveSourceViewAspect } = recordOf(policy.providerInputPreparation);
  const isPreserved = policy.preserveSourceViewAspect === true || preserveSourceViewAspect === true;
  return isImgEditRequestPolicy(policy) && (isPreserved || strategy === IMG_EDIT_PRESERVE_VIEW_STRATEGY);
}

function isFocusExtendRequestPolicy({ providerInputPreparation }: LooseRecord): boolean {
  return recordOf(providerInputPreparation).strategy === FOCUS_EXTEND_STRATEGY;
}

function findDetailEditExactAspectPadding(policy: LooseRecord): ExactAspectRequest | null {
  const output = recordOf(policy.output);
  const ratio = Number(firstPresent(output.sourceAspectRatio, output.aspectRatio, policy.sourceAspectRatio));
  const match = PRO_EXACT_ASPECT_RATIOS.find((candidate) => Math.abs(candidate.ratio - ratio) <= ASPECT_TOLERANCE);
  return match ? { ...match, tolerance: ASPECT_TOLERANCE, mode: 'bucket-multiple-pad' } : null;
}

function requestedSizeOf({ requestedSize, output, fallbackPolicy }: LooseRecord): string {
  const { gptImage2ImageSize } = recordOf(fallbackPolicy);
  return String(firstPresent(requestedSize, recordOf(output).size, gptImage2ImageSize, '1K')).toUpperCase();
}

function ratios(...sides: [number, number][]): readonly AspectRatio[] {
  return sides.map(([width, height]) => ({ label: `${width}:${height}`, width, height, ratio: width / height }));
}

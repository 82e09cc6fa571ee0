/** Determines the size that a result should have, and compares it with the actual size. */
import {
  buildGeminiImageConfig as buildSharedConfig,
  type GeminiImageRequest,
  normalizeAspectRatioValue,
} from '../../../../shared/ai/geminiImageModelPolicy.ts';
import type { Size } from '../../../../shared/board/model.ts';
import { firstPresent, type LooseRecord, recordOf } from '../../../../shared/records/looseValues.ts';
import { getFalGptImage2InputLongEdge } from './falOptions.ts';
import { readBase64PictureSize, readPictureSize } from './pictureSize.ts';

/**
 * Null means that the value could not be determined. Sides and ratio are found separately, so the
 * ratio can be known while a side is not.
 */
export interface SourceImageInfo {
  width: number | null;
  height: number | null;
  aspectRatio: number | null;
}

const STRICT_ASPECT_TOLERANCE = 0.02;
/**
 * Under these policies the size recorded in the provider output takes precedence over the
 * requested size in `expectedLongEdge`.
 */
const FAL_POLICIES: readonly unknown[] = ['fal_auto_from_resized_input', 'fal_custom_image_size'];

/**
 * Keeps stored ratios short and comparable: 16 / 9 becomes 1.777778.
 */
const sixPlaces = (value: number) => Math.round(value * 1e6) / 1e6;
const roundedOrNull = (value: number | null) => (value === null ? null : Math.round(value));

/** The size comes from the image. For the aspect ratio, the value in the request takes precedence. */
export function resolveSourceImageInfo(request: {
  sourceBase64?: unknown;
  requestPolicy?: unknown;
  img2imgEdit?: unknown;
}): SourceImageInfo {
  // The output settings of the request policy take precedence over those of the edit.
  const output = recordOf(firstPresent(recordOf(request.requestPolicy).output, recordOf(request.img2imgEdit).output));
  const read = readBase64PictureSize(request.sourceBase64);
  // Pixels read from the image win over declared sides. The declared values matter only if the
  // image could not be read and `own` is undefined.
  const side = (own: number | undefined, ...declared: unknown[]) =>
    own ?? normalizeAspectRatioValue(firstPresent(...declared));
  return {
    width: side(read?.width, output.sourceWidth, output.width),
    height: side(read?.height, output.sourceHeight, output.height),
    aspectRatio: getOutputAspectRatio(output) ?? (read ? read.width / read.height : null),
  };
}

/**
 * A declared ratio wins over one computed from the sides. Both sides are needed for the
 * computation, otherwise the result is null.
 */
function getOutputAspectRatio(output: LooseRecord): number | null {
  const declared = normalizeAspectRatioValue(firstPresent(output.sourceAspectRatio, output.aspectRatio));
  if (declared) return declared;
  const width = normalizeAspectRatioValue(firstPresent(output.sourceWidth, output.width));
  const height = normalizeAspectRatioValue(firstPresent(output.sourceHeight, output.height));
  return width && height ? width / height : null;
}

/**
 * Adds only what the output lacks, and returns a new object. For an empty output and a source of
 * 1920 by 1080 with ratio 16 / 9, it adds 1.777778, 1920 and 1080.
 */
export function mergeOutputWithSourceInfo(output: unknown, source: SourceImageInfo): LooseRecord {
  const given = recordOf(output);
  const { width, height, aspectRatio } = source;
  // A condition that fails yields a falsy value, and spreading that adds no field. The ratio is
  // skipped even if the output merely implies one through its sides.
  return {
    ...given,
    ...(!getOutputAspectRatio(given) && aspectRatio && { sourceAspectRatio: sixPlaces(aspectRatio) }),
    ...(!given.sourceWidth && width && { sourceWidth: Math.round(width) }),
    ...(!given.sourceHeight && height && { sourceHeight: Math.round(height) }),
  };
}

export interface StrictAspectRoute {
  route: boolean;
  nearest: {
    sourceAspectRatio: number;
    label: string;
    ratio: number;
    absoluteDelta: number;
    relativeDelta: number;
  } | null;
  sourceAspectRatio: number | null;
}

/** Always returns `route: false`: an aspect ratio that Gemini does not support no longer selects another provider. */
export function shouldRouteGeminiToFalForStrictAspect(sourceAspectRatio: unknown): StrictAspectRoute {
  // Because `nearest` is null, `buildGeminiStrictAspectRoutingMetadata` returns null for this
  // result.
  return { route: false, nearest: null, sourceAspectRatio: normalizeAspectRatioValue(sourceAspectRatio) };
}

/**
 * Needs a nearest ratio to describe. `routeRecommended` and the reason follow `route`, while
 * `routeTaken` is fixed at false.
 */
export function buildGeminiStrictAspectRoutingMetadata({ route, nearest }: StrictAspectRoute): LooseRecord | null {
  if (!nearest) return null;
  return {
    sourceAspectRatio: sixPlaces(nearest.sourceAspectRatio),
    nearestGeminiAspectRatio: nearest.label,
    nearestGeminiAspectRatioValue: sixPlaces(nearest.ratio),
    geminiAspectRatioDelta: sixPlaces(nearest.absoluteDelta),
    geminiAspectRatioRelativeDelta: sixPlaces(nearest.relativeDelta),
    strictAspectTolerance: STRICT_ASPECT_TOLERANCE,
    routeRecommended: route === true,
    routeReason: route === true ? 'gemini_supported_ratio_mismatch' : 'gemini_supported_ratio_within_tolerance',
    routeTaken: false,
  };
}

export function buildGeminiImageConfig(request: GeminiImageRequest) {
  const built = buildSharedConfig(request);
  // Null has to be kept apart before rounding, since `sixPlaces(null)` would calculate with 0 and
  // turn an unknown ratio into 0.
  const value = built.requestedAspectRatioValue;
  return {
    ...built,
    plannedImageSize: built.requestedImageSize,
    requestedAspectRatioValue: value === null ? null : sixPlaces(value),
    requestedAspectRatioDelta: null,
    requestedAspectRatioRelativeDelta: null,
  };
}

/** Compares the provider's image with the requested size and ratio. */
export function buildRenderAspectProviderOutput(render: {
  sourceInfo?: Partial<SourceImageInfo> | null;
  requestedSize?: unknown;
  providerOutput?: unknown;
  actualBuffer?: Uint8Array | null;
  aspectPolicy?: unknown;
}): LooseRecord {
  const { sourceInfo, requestedSize, actualBuffer } = render;
  const output = recordOf(render.providerOutput);
  // A policy reported in the provider output overrides the one passed in by the caller.
  const aspectPolicy = firstPresent(output.aspectPolicy, render.aspectPolicy) ?? null;
  const sourceRatio = normalizeAspectRatioValue(sourceInfo?.aspectRatio);
  const longEdge = expectedLongEdge(output, requestedSize, aspectPolicy);
  // A null ratio passes straight through, so the expected width and height are null while the
  // expected long edge is still reported.
  const expected = sourceRatio && expectedSize(sourceRatio, longEdge);
  const actual = actualBuffer ? readPictureSize(actualBuffer) : null;
  // Measured from the bytes the provider returned, not from what it claims. It stays null without
  // a buffer or if the size cannot be read.
  const actualRatio = actual && sixPlaces(actual.width / actual.height);
  // The delta is the absolute difference between the two ratios: an actual 1.5 against a source of
  // 1.777778 gives 0.277778. It is null unless both are known.
  return {
    sourceWidth: roundedOrNull(sourceInfo?.width ?? null),
    sourceHeight: roundedOrNull(sourceInfo?.height ?? null),
    sourceAspectRatio: sourceRatio && sixPlaces(sourceRatio),
    requestedAspectRatio: output.requestedAspectRatio ?? null,
    requestedImageSize: output.requestedImageSize ?? null,
    expectedLongEdge: Math.round(longEdge),
    expectedWidth: expected ? expected.width : null,
    expectedHeight: expected ? expected.height : null,
    actualWidth: actual?.width ?? null,
    actualHeight: actual?.height ?? null,
    actualAspectRatio: actualRatio,
    aspectRatioDelta: actualRatio && sourceRatio ? sixPlaces(Math.abs(actualRatio - sourceRatio)) : null,
    aspectPolicy,
  };
}

/**
 * A recorded input long edge is used directly, whatever the policy. Otherwise the edge is derived
 * from a size, and only the policies in `FAL_POLICIES` let the size in the output replace the
 * requested one.
 */
function expectedLongEdge(output: LooseRecord, requestedSize: unknown, aspectPolicy: unknown): number {
  const given = normalizeAspectRatioValue(output.inputResizeLongEdge);
  if (given) return given;
  const isFal = FAL_POLICIES.includes(aspectPolicy);
  const size = isFal ? firstPresent(output.requestedImageSize, output.imageSize, requestedSize) : requestedSize;
  return getFalGptImage2InputLongEdge(size);
}

/**
 * The long edge goes to the width for landscape and square, and to the height for portrait. Ratio
 * 1.5 with 1536 gives 1536 by 1024, and 0.5625 with 1920 gives 1080 by 1920. The short side is at
 * least 1, even for extreme ratios.
 */
function expectedSize(ratio: number, longEdge: number): Size {
  const long = Math.round(longEdge);
  return ratio >= 1
    ? { width: long, height: Math.max(1, Math.round(longEdge / ratio)) }
    : { width: Math.max(1, Math.round(longEdge * ratio)), height: long };
}

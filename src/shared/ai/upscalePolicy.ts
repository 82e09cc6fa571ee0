/**
 * The options of the upscaler for an image. The tool uses these rules to list the options, and the service to check the
 * submitted one.
 */

import { textOf } from '../records/looseValues.ts';
import { summarizeDataUrl } from './dataUrlSummary.ts';

export { summarizeDataUrl };

/**
 * Factors have one decimal, so a minimum of 1.15 refuses 1.1 and accepts 1.2. The pixel limit
 * applies only to enhancing without enlargement.
 */
export const UPSCALE_LIMITS = Object.freeze({ minMeaningfulScale: 1.15, enhanceMaxSourcePixels: 50_000_000 });

export type UpscaleOptionId = 'enhance' | '2k' | '4k';

export interface UpscaleTargetOption {
  readonly id: UpscaleOptionId;
  readonly label: string;
  readonly resultLabel: string;
  readonly downloadSlug: string;
  /** The long edge of the result. Null keeps the size and only improves the quality. */
  readonly targetLong: number | null;
}

export const UPSCALE_TARGET_OPTION_BY_ID: Readonly<Record<UpscaleOptionId, UpscaleTargetOption>> = Object.freeze({
  enhance: targetOption('enhance', 'Enhance x1', 'Upscaler Enhance', null),
  '2k': targetOption('2k', 'Up to 2K', 'Upscaler 2K', 2500),
  '4k': targetOption('4k', 'Up to 4K', 'Upscaler 4K', 4000),
});

const { enhance, '2k': upTo2K, '4k': upTo4K } = UPSCALE_TARGET_OPTION_BY_ID;
/**
 * This order is also the order of the options in the results of `calculateUpscaleOptions`.
 */
export const UPSCALE_TARGET_OPTIONS = Object.freeze([enhance, upTo2K, upTo4K]);

const SEEDVR = Object.freeze({
  id: 'seedvr',
  label: 'Standard',
  internalLabel: 'SeedVR',
  description: 'Enhance and upscale',
  endpoint: 'fal-ai/seedvr/upscale/image',
  options: Object.freeze(UPSCALE_TARGET_OPTIONS.map(({ id }) => id)),
  preset: Object.freeze({ upscale_mode: 'factor', noise_scale: 0.1, output_format: 'png', sync_mode: false }),
});

export type UpscaleModel = typeof SEEDVR;

export const UPSCALE_MODEL_ALLOWLIST: Readonly<Record<string, UpscaleModel>> = Object.freeze({ seedvr: SEEDVR });

const ENHANCE_TOO_LARGE = 'Enhance x1은 5,000만 화소 이하 이미지만 사용할 수 있습니다.';
const ENLARGEMENT_TOO_SMALL = '품질 대비 확대 폭이 작아 이 옵션은 숨겼습니다.';
const LARGE_ENOUGH = '이미지 크기는 충분합니다. 품질 개선만 사용할 수 있습니다.';

export interface PictureStats {
  width: number;
  height: number;
  /** The size in megapixels. */
  mp: number;
  longEdge: number;
}

export interface UpscaleOption extends UpscaleTargetOption {
  modelId: string;
  /**
   * Holds the same value as `scale`. `buildUpscaleRequest` reads this one first.
   */
  upscaleFactor: number;
  scale: number;
  output: PictureStats;
  visible: boolean;
  /** The reason why the option is hidden, as shown in the tool. */
  reason: string | null;
}

export interface UpscaleOptions {
  source: PictureStats | null;
  options: UpscaleOption[];
  visibleOptions: UpscaleOption[];
  hiddenOptions: UpscaleOption[];
  message: string | null;
}

/**
 * Builds all options for an image, including the hidden ones, which carry their reason. A missing
 * or zero side gives empty lists and a message instead of an error.
 */
export function calculateUpscaleOptions(dimensions?: { width?: number; height?: number } | null): UpscaleOptions {
  const { width, height } = dimensions ?? {};
  if (!width || !height) {
    return { source: null, options: [], visibleOptions: [], hiddenOptions: [], message: 'Source image required' };
  }
  const options = UPSCALE_TARGET_OPTIONS.map((target) => buildOption(width, height, target));
  const visibleOptions = options.filter(({ visible }) => visible);
  return {
    source: getSourceStats(width, height),
    options,
    visibleOptions,
    hiddenOptions: options.filter(({ visible }) => !visible),
    message: messageFor(width, height, visibleOptions),
  };
}

export type UpscaleBlockReason = 'unsupported_option' | 'source_too_large' | 'source_already_large' | 'scale_too_small';

/** Returns null if the image may be upscaled with this option. */
export function getUpscaleBlockReason(width: number, height: number, optionId: unknown): UpscaleBlockReason | null {
  // The id must match exactly, without trimming or changing its case. Other spellings have to go
  // through `normalizeUpscaleOptionId` first.
  const target = UPSCALE_TARGET_OPTIONS.find(({ id }) => id === optionId);
  if (!target) return 'unsupported_option';
  if (target.targetLong === null) {
    return width * height > UPSCALE_LIMITS.enhanceMaxSourcePixels ? 'source_too_large' : null;
  }
  const sourceLong = Math.max(width, height);
  // An image that already has the target's long edge counts as large, so 2500 pixels block the 2K
  // option.
  if (sourceLong >= target.targetLong) return 'source_already_large';
  const factor = getUpscaleFactor(sourceLong, target.targetLong);
  // Tests the factor after rounding down. A long edge of 2100 would need 1.19 to reach 2500, but
  // this becomes 1.1 and is too small.
  return factor <= 1 || factor < UPSCALE_LIMITS.minMeaningfulScale ? 'scale_too_small' : null;
}

/** Rounds down to one decimal, so that the result never exceeds the target size. */
export function getUpscaleFactor(sourceLong: number, targetLong: number | null): number {
  // A target of null means no enlargement, so the factor is 1.
  return targetLong ? floorTargetScale(targetLong / sourceLong) : 1;
}

/**
 * For example, 2500 / 1800 is about 1.389 and becomes 1.3. Zero, negative and infinite values give
 * 0, which covers a source length of 0.
 */
export function floorTargetScale(value: number): number {
  return Number.isFinite(value) && value > 0 ? Math.floor(value * 10) / 10 : 0;
}

export function getSourceStats(width: number, height: number): PictureStats {
  return { width, height, mp: (width * height) / 1_000_000, longEdge: Math.max(width, height) };
}

export function getOutputStats(width: number, height: number, upscaleFactor: number): PictureStats {
  // Each side is rounded to whole pixels separately: 3333×2000 at 1.2 gives 3999.6 and 2400, so
  // the output is 4000×2400.
  return getSourceStats(Math.round(width * upscaleFactor), Math.round(height * upscaleFactor));
}

export function normalizeUpscaleOptionId(optionId: unknown): UpscaleOptionId | null {
  const wanted = textOf(optionId).toLowerCase();
  return UPSCALE_TARGET_OPTIONS.find(({ id }) => id === wanted)?.id ?? null;
}

/**
 * Accepts the same spellings as `normalizeUpscaleOptionId` and falls back to the general name for
 * unknown ids, so it never throws for them.
 */
export function getUpscaleDisplayLabel(optionId: unknown): string {
  const id = normalizeUpscaleOptionId(optionId);
  return id ? UPSCALE_TARGET_OPTION_BY_ID[id].resultLabel : 'Upscaler';
}

export interface UpscaleRequest {
  endpoint: string;
  input: { image_url: string; upscale_factor: number } & UpscaleModel['preset'];
}

/**
 * Checks the model, then the factor, then the source, and throws at the first problem. It doesn't
 * check the image's size; that is the task of `getUpscaleBlockReason`.
 */
export function buildUpscaleRequest(
  modelId: string,
  options: { upscaleFactor?: unknown; scale?: unknown },
  sourceUrl: string | null | undefined,
): UpscaleRequest {
  // Looks at own keys only, so that a name such as `constructor` isn't taken for a model.
  const model = Object.hasOwn(UPSCALE_MODEL_ALLOWLIST, modelId) ? UPSCALE_MODEL_ALLOWLIST[modelId] : undefined;
  if (!model) throw new Error(`Unsupported upscale model: ${modelId}`);
  // Only null and undefined fall back to `scale`. A factor of 0 is kept and refused below.
  const givenFactor = options.upscaleFactor ?? options.scale;
  const factor = Number(givenFactor);
  if (!Number.isFinite(factor) || factor <= 0) {
    throw new Error(`Unsupported ${modelId} upscale factor: ${givenFactor}`);
  }
  if (!sourceUrl) throw new Error('sourceUrl is required');
  return { endpoint: model.endpoint, input: { image_url: sourceUrl, upscale_factor: factor, ...model.preset } };
}

function buildOption(width: number, height: number, target: UpscaleTargetOption): UpscaleOption {
  // Also calculated for options that end up hidden, where it can be below 1: a long edge of 8000
  // gives 0.3 for the 2K target.
  const upscaleFactor = getUpscaleFactor(Math.max(width, height), target.targetLong);
  const reason = hidingReason(width, height, target);
  return {
    ...target,
    modelId: SEEDVR.id,
    upscaleFactor,
    scale: upscaleFactor,
    output: getOutputStats(width, height, upscaleFactor),
    visible: reason === null,
    reason,
  };
}

function hidingReason(width: number, height: number, target: UpscaleTargetOption): string | null {
  // The texts depend on the same check that `getUpscaleBlockReason` offers to others, so the list
  // and that check can't disagree. The default covers null, which means that the option is shown.
  switch (getUpscaleBlockReason(width, height, target.id)) {
    case 'source_too_large':
      return ENHANCE_TOO_LARGE;
    case 'source_already_large':
      return `${target.label}는 현재 이미지보다 작거나 같습니다.`;
    case 'scale_too_small':
      return ENLARGEMENT_TOO_SMALL;
    default:
      return null;
  }
}

/**
 * The pixel limit comes first, because such an image can't even be enhanced. Otherwise there is a
 * message only if no enlarging option is visible: 3334×2000 gets one, while 2400×1600 doesn't, as
 * 4K is still offered.
 */
function messageFor(width: number, height: number, visibleOptions: readonly UpscaleOption[]): string | null {
  if (width * height > UPSCALE_LIMITS.enhanceMaxSourcePixels) return ENHANCE_TOO_LARGE;
  const canEnlarge = visibleOptions.some(({ targetLong }) => targetLong !== null);
  return canEnlarge ? null : LARGE_ENOUGH;
}

function targetOption(
  id: UpscaleOptionId,
  label: string,
  resultLabel: string,
  targetLong: number | null,
): UpscaleTargetOption {
  // The id doubles as the slug for downloads, so changing an id also changes that slug.
  return Object.freeze({ id, label, resultLabel, downloadSlug: id, targetLong });
}

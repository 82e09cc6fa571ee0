/** The image model of an edit and the size of its result. */

import {
  IMAGE_MODEL_LABELS,
  normalizeGenerationSize,
  normalizeGenerationTier,
} from '../../../shared/ai/generationOptionLabelPolicy.ts';
import {
  GPT_IMAGE_25_QUALITIES,
  gptImage25GridSize,
  gptImage25GridSourceSize,
} from '../../../shared/ai/gptImage25Options.ts';
import type { PlainRecord, Size } from '../../../shared/board/model.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import type { LooseRecord } from '../../../shared/records/looseValues.ts';

export type Quality = { tier: string; size: string };

/** The server identifies the models by their tier. */
export const IMAGE_ENGINES = [
  { tier: 'balanced', label: IMAGE_MODEL_LABELS['gemini-3.1-flash-image'] ?? 'balanced' },
  { tier: 'performance', label: IMAGE_MODEL_LABELS['gemini-3-pro-image'] ?? 'performance' },
] as const;

const GPT = 'gpt-image-2.5-sunburst';

/** GPT renders materials and small details more precisely than the other models, but takes longer. */
const EDIT_ENGINES = [...IMAGE_ENGINES, { tier: GPT, label: IMAGE_MODEL_LABELS[GPT] ?? GPT }] as const;

/** The longer side of the result is about 1,000, 2,000 or 4,000 pixels. */
export const IMAGE_SIZES = ['1K', '2K', '4K'] as const;

export function readQuality({ tier, size }: PlainRecord): Quality {
  const wanted = normalizeGenerationTier(tier);
  const engine = IMAGE_ENGINES.find((each) => each.tier === wanted) ?? IMAGE_ENGINES[0];
  return { tier: engine.tier, size: normalizeGenerationSize(size) ?? '1K' };
}

/** For tools that change a picture. They offer one more model. */
export function readEditQuality(settings: PlainRecord): Quality {
  return { ...readQuality(settings), ...(settings.tier === GPT && { tier: GPT }) };
}

export const isGpt = ({ tier }: Pick<Quality, 'tier'>) => tier === GPT;

/** Returns the models that can change a picture of this size. GPT can't if one side is more than three times as long. */
export function editEnginesFor(size: Size | null): readonly { tier: string; label: string }[] {
  return !size || gptImage25GridSize('1K', size) ? EDIT_ENGINES : IMAGE_ENGINES;
}

/** Replaces the chosen model if it can't change a picture of this size. */
export function usableQuality(quality: Quality, size: Size | null): Quality {
  const isUsable = editEnginesFor(size).some(({ tier }) => tier === quality.tier);
  return isUsable ? quality : { ...quality, tier: IMAGE_ENGINES[0].tier };
}

/** Returns the request policy of an edit: its model and the size of its result. */
export function editPolicy(quality: Quality, source: Size, use: { isPadded: boolean }): LooseRecord {
  if (isGpt(quality)) return gptPolicy(quality, source, gptSizeFor(quality, source, use));
  return { ...qualityPolicy(quality), output: outputOf(quality, source) };
}

export function gptPolicy(quality: Quality, source: Size, imageSize: Size): LooseRecord {
  const provider = 'fal-gpt-image-2.5';
  return {
    requestedTier: GPT,
    requestedModel: GPT,
    requestedSize: quality.size,
    selectedProvider: provider,
    requestedProvider: provider,
    output: outputOf(quality, source),
    gptImage25: { model: GPT, quality: GPT_IMAGE_25_QUALITIES[2], imageSize },
  };
}

/** GPT needs an exact size for the result. It can contain more detail if the source will be padded to its shape. */
export function gptSizeFor({ size }: Quality, source: Size, { isPadded }: { isPadded: boolean }): Size {
  const padded = gptImage25GridSize(size, source);
  // A few shapes have no size that fits without padding.
  const imageSize = isPadded ? padded : (gptImage25GridSourceSize(size, source) ?? padded);
  if (!imageSize) throw codedError(SHAPE_UNSUPPORTED);
  return imageSize;
}

const LONG_EDGES: Readonly<Record<string, number>> = { '1K': 1024, '2K': 2048, '4K': 4096 };

/** Returns the length of the longer side of the result, or null if it is unknown. */
export function resultLongEdge(quality: Quality, source: Size): number | null {
  if (!isGpt(quality)) return LONG_EDGES[quality.size] ?? null;
  const result = gptImage25GridSize(quality.size, source);
  return result && Math.max(result.width, result.height);
}

function outputOf({ size }: Quality, { width, height }: Size) {
  return { size, sourceAspectRatio: height > 0 ? width / height : null };
}

/** The error code if the chosen model can't edit a picture of this shape. */
const SHAPE_UNSUPPORTED = 'image_shape_unsupported';

/** Returns the fields of the request policy that correspond to the quality. */
export function qualityPolicy({ tier, size }: Quality) {
  return {
    requestedTier: tier,
    requestedSize: size,
    selectedProvider: 'gemini',
    requestedProvider: 'gemini',
    output: { size },
  };
}

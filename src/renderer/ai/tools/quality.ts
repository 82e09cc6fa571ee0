/** The image model of an edit and the size of its result. */
import {
  IMAGE_MODEL_LABELS,
  normalizeGenerationSize,
  normalizeGenerationTier,
} from '../../../shared/ai/generationOptionLabelPolicy.ts';
import type { PlainRecord } from '../../../shared/board/model.ts';

export type Quality = { tier: string; size: string };

/** The server identifies the models by their tier. */
export const IMAGE_ENGINES = [
  { tier: 'balanced', label: IMAGE_MODEL_LABELS['gemini-3.1-flash-image'] ?? 'balanced' },
  { tier: 'performance', label: IMAGE_MODEL_LABELS['gemini-3-pro-image'] ?? 'performance' },
] as const;

/** The longer side of the result is about 1,000, 2,000 or 4,000 pixels. */
export const IMAGE_SIZES = ['1K', '2K', '4K'] as const;

export function readQuality({ tier, size }: PlainRecord): Quality {
  const wanted = normalizeGenerationTier(tier);
  const engine = IMAGE_ENGINES.find((each) => each.tier === wanted) ?? IMAGE_ENGINES[0];
  return { tier: engine.tier, size: normalizeGenerationSize(size) ?? '1K' };
}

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

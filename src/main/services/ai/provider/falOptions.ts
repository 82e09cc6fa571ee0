/** Quality and sizes of an edit with GPT Image 2 on fal. */
import { type GeminiImageSize, normalizeGeminiImageSize } from '../../../../shared/ai/geminiImageModelPolicy.ts';
import type { Size } from '../../../../shared/board/model.ts';
import { firstPresent, type LooseRecord, recordOf } from '../../../../shared/records/looseValues.ts';

export interface FalEditOptions {
  quality: unknown;
  requestedSize: GeminiImageSize;
  imageSize: Size | 'auto';
  /**
   * Carries the same value as `imageSize`, so a change to one must be made to the other.
   */
  falImageSize: Size | 'auto';
  inputResizeLongEdge: number;
  /** References are sent as separate images. */
  useContactSheet: false;
}

/** The 4K value stays below the provider's limit. */
export const LONG_EDGES: Readonly<Record<GeminiImageSize, number>> = { '1K': 1024, '2K': 2048, '4K': 3840 };

/**
 * A size that is not recognised counts as `1K`, which gives 1024.
 */
export function getFalGptImage2InputLongEdge(requestedSize: unknown): number {
  return LONG_EDGES[normalizeGeminiImageSize(requestedSize) ?? '1K'];
}

/**
 * Merges the general policy with its `fallbackPolicy`. An explicit quality is passed on unchecked;
 * otherwise the `performance` tier gives `high` and any other tier gives `medium`.
 */
export function resolveFalGptImage2FallbackOptions(requestPolicy: unknown, resolution?: unknown): FalEditOptions {
  const policy = recordOf(requestPolicy);
  const fallback = recordOf(policy.fallbackPolicy);
  const tier = String(firstPresent(policy.requestedTier, fallback.requestedTier) ?? 'balanced').toLowerCase();
  // The order is the precedence, from the most specific setting to the plain argument. Entries
  // that cannot be normalised are passed over, so if `2K` is the first recognised one, the long
  // edge becomes 2048.
  const sizes = [fallback.gptImage2ImageSize, recordOf(policy.output).size, policy.requestedSize, resolution];
  const requestedSize = sizes.map(normalizeGeminiImageSize).find(Boolean) ?? '1K';
  const falImageSize = resolveFalGptImage2ImageSize(policy);
  return {
    quality: firstPresent(fallback.gptImage2Quality) ?? (tier === 'performance' ? 'high' : 'medium'),
    requestedSize,
    imageSize: falImageSize,
    falImageSize,
    inputResizeLongEdge: LONG_EDGES[requestedSize],
    useContactSheet: false,
  };
}

/** Uses the size of the padded image, so that the result has the same one. */
export function resolveFalGptImage2ImageSize(requestPolicy: LooseRecord): Size | 'auto' {
  const { canvasSize } = recordOf(recordOf(requestPolicy.providerInputPadding).source);
  // Sides are rounded to whole pixels, so 1023.6 by 768 becomes 1024 by 768. A missing side
  // becomes NaN.
  const [width, height] = ['width', 'height'].map((side) => Math.round(Number(recordOf(canvasSize)[side])));
  // Both sides must be usable or neither is sent. NaN, zero, negative and infinite values all end
  // as `auto`, as does 0.4, which rounds to 0.
  return width && height && width > 0 && height > 0 && Number.isFinite(width * height) ? { width, height } : 'auto';
}

/** Tells the server which fallbacks are allowed if the chosen image model fails. */
import { normalizeGenerationSize, normalizeGenerationTier } from '../../../shared/ai/generationOptionLabelPolicy.ts';
import type { Quality } from '../../ai/tools/quality.ts';

export type GptImage2Policy =
  | { allowed: true; quality: 'high' | 'medium'; imageSize: string; skippedReason: null }
  | { allowed: false; quality: null; imageSize: null; skippedReason: 'performance_4k' | 'tier_size_not_supported' };

/** Returns the quality of GPT Image 2 that corresponds to the chosen model. */
export function gptImage2Policy(quality: Quality): GptImage2Policy {
  const tier = normalizeGenerationTier(quality.tier, null);
  const size = normalizeGenerationSize(quality.size);
  if (tier === 'performance' && size === '4K') return refused('performance_4k');
  if (tier === 'performance' && size === '2K') return allowed('high', size);
  if (tier === 'balanced' && size) return allowed('medium', size);
  return refused('tier_size_not_supported');
}

function allowed(quality: 'high' | 'medium', imageSize: string): GptImage2Policy {
  return { allowed: true, quality, imageSize, skippedReason: null };
}

function refused(skippedReason: Extract<GptImage2Policy, { allowed: false }>['skippedReason']): GptImage2Policy {
  return { allowed: false, quality: null, imageSize: null, skippedReason };
}

/** Forbids every fallback, because the user has chosen the model explicitly. */
export function directProviderFallbackPolicy(chosen: Quality) {
  const { quality, imageSize, skippedReason } = gptImage2Policy(chosen);
  return {
    enabled: false,
    blockedForPerformance4K: skippedReason === 'performance_4k',
    fallbackAllowed: false,
    fallbackDeferred: false,
    fallbackProvider: null,
    fallbackEndpoint: null,
    fallbackReason: null,
    fallbackSkippedReason: 'direct_provider_selection',
    gptImage2Quality: quality,
    gptImage2ImageSize: imageSize,
  };
}

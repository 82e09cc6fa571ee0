/*
 * Checks which pairs of tier and size give a GPT Image 2 quality, and that the policy for a
 * directly chosen model keeps fallback off.
 */
import { expect, test } from 'vitest';
import { directProviderFallbackPolicy, gptImage2Policy } from './imageModelFallback.ts';

test.each([
  ['performance', '1K', { allowed: false, skippedReason: 'tier_size_not_supported' }],
  ['performance', '2K', { allowed: true, quality: 'high', imageSize: '2K' }],
  ['performance', '4K', { allowed: false, skippedReason: 'performance_4k' }],
  ['balanced', '4K', { allowed: true, quality: 'medium', imageSize: '4K' }],
  ['cheap', '1K', { allowed: false, skippedReason: 'tier_size_not_supported' }],
])('returns the quality of GPT Image 2 that matches %s %s', (tier, size, expected) => {
  // toMatchObject ignores fields that a row leaves out, so the refused rows check the reason but
  // not that quality and imageSize are null.
  expect(gptImage2Policy({ tier, size })).toMatchObject(expected);
});

test('never replaces the chosen model with another one', () => {
  expect(directProviderFallbackPolicy({ tier: 'performance', size: '4K' })).toMatchObject({
    enabled: false,
    fallbackAllowed: false,
    blockedForPerformance4K: true,
    gptImage2Quality: null,
    fallbackSkippedReason: 'direct_provider_selection',
  });
});

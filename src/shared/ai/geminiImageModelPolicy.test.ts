/*
 * Checks how the proportions of a source image become a supported ratio label, when a feature
 * forces that ratio, and which options end up in the request config. The tables pair inputs with
 * expected results, and close values such as 1.15 and 1.16 pin the borders between labels. The
 * cases share only the constant base request, which one of them spreads into a changed copy.
 */
import { expect, it } from 'vitest';
import {
  buildGeminiImageConfig,
  isNearGeminiSupportedAspectRatio,
  nearestGeminiAspectRatio,
  resolveGeminiImageProviderFallbackChain,
  shouldForceGeminiImageAspectRatioForFeature,
} from './geminiImageModelPolicy.ts';

// The borders are geometric means: between 9:16 and 2:3 it is √0.375 ≈ 0.612, and between 1:1 and
// 4:3 about 1.155.
it.each([
  [0.61, '9:16'],
  [0.62, '2:3'],
  [1.15, '1:1'],
  [1.16, '4:3'],
  [1.5, '3:2'],
  [3, '21:9'],
  [0, undefined],
  [Number.POSITIVE_INFINITY, undefined],
])('maps the ratio %d to %s', (ratio, label) => {
  expect(nearestGeminiAspectRatio(ratio)?.label).toBe(label);
});

it('counts a ratio as supported only within the tolerance', () => {
  // 1366 / 768 is about 1.7786, less than 0.001 from 16:9, while 1.25 is 0.083 from 4:3 and needs
  // the wider tolerance.
  expect(isNearGeminiSupportedAspectRatio(1366 / 768)).toBe(true);
  expect(isNearGeminiSupportedAspectRatio(1.25)).toBe(false);
  expect(isNearGeminiSupportedAspectRatio(1.25, { tolerance: 0.1 })).toBe(true);
});

// The last two rows show that the balanced tier or the balanced model alone is enough to prevent
// forcing, even at exactly 3:2.
it.each([
  ['Concept-To-Image', undefined, {}, true],
  ['img2style', 1.5, {}, false],
  ['detail-edit', 1.5, { model: 'gemini-3-pro-image', requestedTier: 'performance' }, true],
  ['detail-edit', 1.25, { model: 'gemini-3-pro-image', requestedTier: 'performance' }, false],
  ['imgEdit', 1.5, { requestedTier: ' Balanced ' }, false],
  ['imgEdit', 1.5, { model: 'gemini-3.1-flash-image', requestedTier: 'performance' }, false],
])('the ratio of %s at %s with %j is forced: %s', (feature, ratio, options, isForced) => {
  expect(shouldForceGeminiImageAspectRatioForFeature(feature, ratio, options)).toBe(isForced);
});

const pro = {
  model: 'gemini-3-pro-image',
  resolution: '2k',
  sourceAspectRatio: 1.5,
  forceAspectRatio: true,
  providerVariant: 'developer-api',
};

it.each([
  [
    'the pro model on the developer API',
    pro,
    { imageConfig: { imageSize: '2K' }, thinkingConfig: { thinkingLevel: 'low' } },
    'gemini_image_config_size_only',
  ],
  [
    'the pro model where its ratio is allowed',
    { ...pro, allowProAspectRatio: true, providerVariant: 'VertexAI' },
    { imageConfig: { imageSize: '2K', aspectRatio: '3:2' } },
    'gemini_image_config_aspect_ratio',
  ],
  [
    'an explicit ratio, sent without force',
    { model: 'gemini-3.1-flash-image', sourceAspectRatio: 1, requestedAspectRatio: ' 16:9 ' },
    { imageConfig: { imageSize: '1K', aspectRatio: '16:9' } },
    'gemini_image_config_aspect_ratio',
  ],
  ['another model', { model: 'gemini-2.5-flash-image', sourceAspectRatio: 1.5 }, {}, 'source_image_auto'],
  ['a forced ratio without a source', { model: 'other', forceAspectRatio: true }, {}, 'source_image_auto'],
])('configures %s', (_, request, config, aspectPolicy) => {
  expect(buildGeminiImageConfig(request)).toMatchObject({
    config: { responseModalities: ['IMAGE'], ...config },
    aspectPolicy,
  });
  // toMatchObject ignores extra keys, so this line is what catches an unwanted imageConfig or
  // thinkingConfig.
  expect(Object.keys(buildGeminiImageConfig(request).config)).toEqual(['responseModalities', ...Object.keys(config)]);
});

it('never uses one provider variant as a fallback for the other', () => {
  expect(resolveGeminiImageProviderFallbackChain('vertex')).toEqual(['vertex-ai']);
  expect(resolveGeminiImageProviderFallbackChain('')).toEqual(['developer-api']);
});

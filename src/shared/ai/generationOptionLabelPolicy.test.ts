/*
 * Checks the texts built from tiers, sizes, model ids and video options. The tables cover image
 * options and engines, where unknown values are kept, dropped or answered with null depending on
 * the formatter. The remaining tests cover video labels and the rewriting of saved labels.
 */
import { expect, it } from 'vitest';
import {
  formatGenerationOptionLabel,
  formatImageEngineLabel,
  formatVideoOptionLabel,
  formatVideoResultLabel,
  getVideoModelLabel,
  normalizeGenerationOptionLabelText,
  normalizeVideoPublicLabel,
} from './generationOptionLabelPolicy.ts';

// A null provider isn't replaced by the default "gemini", so the generic "Balanced" appears.
// "constructor" must not find the property that plain objects inherit.
it.each([
  [{ tier: 'performance', size: '2k' }, 'NanoBanana Pro 2K'],
  [{ tier: 'balanced', size: '1K', provider: null }, 'Balanced 1K'],
  [{ tier: 'balanced', provider: 'GEMINI' }, 'NanoBanana2'],
  [{ tier: 'gpt-image-2.5-flare', size: '1K' }, 'GPT Image 2.5 Flare 1K'],
  [{ tier: 'turbo', size: '8k' }, 'Turbo 8K'],
  [{ tier: 'constructor' }, 'Constructor'],
  [{ fallback: 'Render' }, 'Render'],
  [{}, null],
])('labels the options %j as %s', (options, label) => {
  expect(formatGenerationOptionLabel(options)).toBe(label);
});

// Unlike the options above, an engine label drops the unknown size "8K". Quality appears only for
// GPT Image models and only if it is known.
it.each([
  [{ modelId: 'gpt-image-2.5-sunburst', quality: 'low', size: '1K' }, 'GPT Image 2.5 Sunburst · low · 1K'],
  [{ modelId: 'gemini-3.1-flash-image', quality: 'high', size: '2K' }, 'Nano Banana 2 · 2K'],
  [{ modelId: 'GPT-IMAGE-2.5-FLARE', quality: 'ultra' }, 'GPT Image 2.5 Flare'],
  [{ modelId: 'flux-schnell', size: '8K' }, 'Flux Schnell'],
  [{ modelId: 'unheard-of', quality: 'low', size: '1K' }, null],
])('names the engine of %j as %s', (engine, label) => {
  expect(formatImageEngineLabel(engine)).toBe(label);
});

it('labels videos', () => {
  const video = { modelId: 'seedance-2.5', resolution: '1080p', duration: '5', generateAudio: true };
  expect(formatVideoOptionLabel(video)).toBe('Seedance 2.5 1080p 5s audio');
  // Only text counts as a duration and only the boolean true as sound, so both parts disappear.
  expect(formatVideoOptionLabel({ ...video, duration: 5, generateAudio: 'true' })).toBe('Seedance 2.5 1080p');
  expect(formatVideoOptionLabel({})).toBe('');
  expect(formatVideoResultLabel({ modelId: 'kling-3.0-pro' })).toBe('Kling 3.0 Pro Video');
  expect(formatVideoResultLabel({})).toBe('Video');
  expect(getVideoModelLabel('VERTEX-VEO-3.1')).toBe('VERTEX-VEO-3.1');
  expect(getVideoModelLabel('', 'Vertex Veo 3.1 Lite')).toBe('Veo 3.1 Lite');
});

it('replaces tier names in saved labels, and does so only once', () => {
  const saved = 'Detail Editor (BALANCED 2K), outperformance';
  // "outperformance" stays intact because only whole words are replaced.
  const settled = 'Detail Editor (NanoBanana2 2K), outperformance';
  expect(normalizeGenerationOptionLabelText(saved)).toBe(settled);
  expect(normalizeGenerationOptionLabelText(settled)).toBe(settled);
  expect(normalizeGenerationOptionLabelText(saved, null, 'fal')).toBe(saved);
  expect(normalizeVideoPublicLabel('Vertex vertex Veo 3.1')).toBe('Veo 3.1');
});

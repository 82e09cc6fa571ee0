/*
 * Checks the size choices for GPT image 2.5 with fixed photos whose results were worked out per
 * tier. The three calculated sizes are compared side by side for the same photo, so a change to a
 * tolerance or grid shows which of them moves. Preset sizes and the models offered per page are
 * checked separately.
 */
import { expect, it } from 'vitest';
import {
  gptImage25AspectRatio,
  gptImage25GridSize,
  gptImage25GridSourceSize,
  gptImage25Size,
  gptImage25SourceSize,
  isGptImage25AllowedForPage,
} from './gptImage25Options.ts';

// At 2498 × 1653 the ratio is about 1.511. The 1.5 of 1248×832 passes the 2 % limit of the grid
// size but not the 0.5 % limit of the grid source size, which falls back to 1232×816.
it.each([
  [3000, 2000, '1K', '1248×832', '1248×832', '1248×832'],
  [2498, 1653, '1K', '1232×816', '1248×832', '1232×816'],
  [4000, 3000, '1K', '1168×880', '1152×864', '1152×864'],
  [1920, 1080, '1K', '1360×768', '1344×768', '1312×736'],
  [1920, 1080, '4K', '3840×2160', '3840×2144', '3808×2144'],
  [1000, 1000, '4K', '2880×2880', '2880×2880', '2880×2880'],
  [995, 1000, '1K', null, '1024×1024', null],
  [871, 300, '1K', '1712×592', '1696×576', '1712×592'],
  [3000, 1000, '1K', '1728×576', '1728×576', '1728×576'],
  [1000, 3000, '1K', '576×1728', '576×1728', '576×1728'],
  [3010, 1000, '1K', null, null, null],
  [3000, 2000, '8K', null, null, null],
  [0, 1000, '1K', null, null, null],
])('chooses sizes for a photo of %i × %i at %s', (width, height, tier, source, grid, gridSource) => {
  const told = [gptImage25SourceSize, gptImage25GridSize, gptImage25GridSourceSize].map((choose) => {
    const size = choose(tier, { width, height });
    return size && `${size.width}×${size.height}`;
  });
  expect(told).toEqual([source, grid, gridSource]);
});

it('also considers the aspect ratio of the output', () => {
  expect(gptImage25SourceSize('1K', { width: 3000, height: 2000 }, { width: 1600, height: 1200 })).toBeNull();
});

it('finds the aspect ratio of preset sizes only', () => {
  expect(gptImage25Size('2K', '9:16')).toEqual({ width: 1440, height: 2560 });
  expect(gptImage25Size('2K', '4:3')).toBeNull();
  expect(gptImage25AspectRatio('1K', { width: 1536, height: 864 })).toBe('16:9');
  expect(gptImage25AspectRatio('1K', { width: 1248, height: 832 })).toBe('');
  // A null size equals the missing preset of an unknown tier, so only the tier check yields the
  // empty string.
  expect(gptImage25AspectRatio('8K', null)).toBe('');
});

it.each([
  ['gemini-3-pro-image', 'create', true],
  ['gpt-image-2.5-flare', 'adjust', true],
  ['gpt-image-2.5-flare', 'create', true],
  ['gpt-image-2.5-flare', undefined, false],
  ['gpt-image-2.5-sunburst', 'create', false],
  ['gpt-image-2.5-sunburst', 'edit', true],
])('model %s on a page of kind %s is available: %s', (model, page, isOffered) => {
  expect(isGptImage25AllowedForPage(model, page)).toBe(isOffered);
});

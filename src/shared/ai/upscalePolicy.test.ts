/*
 * Checks the upscaler's rules from the listed options to the finished provider request. The size
 * table sits on the borders between allowed and hidden options, so a small change to a limit or to
 * the rounding shows up there. The other tests cover the spelling of ids, the errors for unusable
 * requests and the shortening of data URLs.
 */
import { expect, it } from 'vitest';
import {
  buildUpscaleRequest,
  calculateUpscaleOptions,
  getUpscaleBlockReason,
  getUpscaleDisplayLabel,
  normalizeUpscaleOptionId,
  summarizeDataUrl,
} from './upscalePolicy.ts';

const TOO_SMALL = '품질 대비 확대 폭이 작아 이 옵션은 숨겼습니다.';
const LARGE_ENOUGH = '이미지 크기는 충분합니다. 품질 개선만 사용할 수 있습니다.';
const TOO_LARGE = 'Enhance x1은 5,000만 화소 이하 이미지만 사용할 수 있습니다.';
const NOT_LARGER = 'Up to 2K는 현재 이미지보다 작거나 같습니다.';
const NOT_LARGER_4K = 'Up to 4K는 현재 이미지보다 작거나 같습니다.';

// Each row lists the enhance, 2K and 4K options in this order, as an output size or as the reason
// for hiding. At 3333 pixels, 4000 / 3333 rounds down to 1.2 and 4K is offered; at 3334, it rounds
// down to 1.1 and 4K is hidden. Exactly 50 million pixels, as in 10000×5000, can still be
// enhanced.
it.each([
  [1600, 1200, ['1600×1200', '2400×1800', '4000×3000'], null],
  [1800, 1200, ['1800×1200', '2340×1560', '3960×2640'], null],
  [2400, 1600, ['2400×1600', TOO_SMALL, '3840×2560'], null],
  [3333, 2000, ['3333×2000', NOT_LARGER, '4000×2400'], null],
  [3334, 2000, ['3334×2000', NOT_LARGER, TOO_SMALL], LARGE_ENOUGH],
  [10_000, 5000, ['10000×5000', NOT_LARGER, NOT_LARGER_4K], LARGE_ENOUGH],
  [8000, 7000, [TOO_LARGE, NOT_LARGER, NOT_LARGER_4K], TOO_LARGE],
])('returns the options for %i × %i pixels', (width, height, offers, message) => {
  const { options, ...result } = calculateUpscaleOptions({ width, height });
  const told = options.map(({ reason, output }) => reason ?? `${output.width}×${output.height}`);
  expect({ told, message: result.message }).toEqual({ told: offers, message });
  expect([...result.visibleOptions, ...result.hiddenOptions]).toHaveLength(3);
});

it('has no options without an image', () => {
  expect(calculateUpscaleOptions({ width: 0, height: 100 })).toMatchObject({
    source: null,
    options: [],
    message: 'Source image required',
  });
});

// The block reason compares the id exactly, so `4K` is unsupported there while `4k` is accepted.
it('accepts other spellings of option ids only where they are normalized', () => {
  expect(normalizeUpscaleOptionId(' 4K ')).toBe('4k');
  expect(getUpscaleDisplayLabel('4K')).toBe('Upscaler 4K');
  expect(getUpscaleDisplayLabel('8k')).toBe('Upscaler');
  expect(getUpscaleBlockReason(1600, 1200, '4K')).toBe('unsupported_option');
  expect(getUpscaleBlockReason(1600, 1200, '4k')).toBeNull();
});

it('builds the provider request', () => {
  expect(buildUpscaleRequest('seedvr', { upscaleFactor: null, scale: 2 }, 'https://a/b.png')).toEqual({
    endpoint: 'fal-ai/seedvr/upscale/image',
    input: {
      image_url: 'https://a/b.png',
      upscale_mode: 'factor',
      upscale_factor: 2,
      noise_scale: 0.1,
      output_format: 'png',
      sync_mode: false,
    },
  });
  expect(() => buildUpscaleRequest('other', { scale: 2 }, 'x')).toThrow('Unsupported upscale model: other');
  // A factor of 0 is an error and doesn't fall back to `scale`, unlike the null above.
  expect(() => buildUpscaleRequest('seedvr', { upscaleFactor: 0, scale: 2 }, 'x')).toThrow(
    'Unsupported seedvr upscale factor: 0',
  );
  expect(() => buildUpscaleRequest('seedvr', { scale: 2 }, '')).toThrow('sourceUrl is required');
});

it('shortens data URLs for logs', () => {
  // The prefix has 22 characters, so the URL has 1000 in total. The summary counts the whole URL,
  // not just its data.
  const url = `data:image/png;base64,${'A'.repeat(978)}`;
  expect(summarizeDataUrl(url)).toBe('data:image/png;base64,<base64:1000 chars>');
  expect(summarizeDataUrl('data:none')).toBe('data:<base64:9 chars>');
  expect(summarizeDataUrl(7)).toBe(7);
});

/*
 * Checks how options become provider requests, which inputs are refused with which message, which
 * resolutions a tier offers and how a request is shortened for display. Most requests go through
 * build, which supplies a prompt and a start frame, so a case names just what it varies. The
 * expected values come from the real model tables, so a change to a model's durations, defaults or
 * options shows up here. The cases share no mutable state and can run in any order.
 */
import { describe, expect, it } from 'vitest';
import { buildVideoRequest, ENGINE_TIERS, sanitizeVideoRequestPreview, videoResolutionOptions } from './videoPolicy.ts';

/**
 * The outer spaces are deliberate test data: requirePrompt trims for its check alone, so the
 * expected inputs contain the prompt with its spaces.
 */
const prompt = ' a slow pan ';
/**
 * The options are spread after the prompt, so a case can replace it, as the one with a blank
 * prompt does.
 */
const build = (modelId: string, options = {}, endUrl?: string) =>
  buildVideoRequest(modelId, { prompt, ...options }, 'https://start', endUrl);

describe('provider request', () => {
  it.each([
    [
      'kling-3.0-pro',
      { duration: '8', negative_prompt: ' blur ', cfg_scale: '0.5', generate_audio: 'false' },
      {
        start_image_url: 'https://start',
        end_image_url: 'https://end',
        prompt,
        duration: '10',
        negative_prompt: 'blur',
        cfg_scale: 0.5,
        generate_audio: true,
      },
    ],
    [
      'seedance-2.0-fast',
      { negative_prompt: 'blur', generate_audio: null, input_mode: 'reference', reference_image_count: '2' },
      {
        image_url: 'https://start',
        end_image_url: 'https://end',
        prompt,
        duration: '4',
        resolution: '720p',
        aspect_ratio: 'auto',
        input_mode: 'reference',
        reference_image_count: 2,
      },
    ],
    [
      'gemini-omni-1.1',
      { duration: '8s', negative_prompt: ' blur ' },
      {
        image: 'https://start',
        prompt,
        duration: '8',
        resolution: '720p',
        aspect_ratio: 'auto',
        lastFrame: 'https://end',
        negative_prompt: 'blur',
      },
    ],
  ])('for %s', (modelId, options, input) => {
    expect(build(modelId, options, 'https://end')).toMatchObject({ input });
    // toMatchObject tolerates additional keys, so the count proves that nothing else is sent. For
    // Seedance it shows that negative_prompt is accepted but left out, and that a null
    // generate_audio adds no field.
    expect(Object.keys(build(modelId, options, 'https://end').input)).toHaveLength(Object.keys(input).length);
  });

  it('contains the configuration of a Google model twice', () => {
    const config = {
      numberOfVideos: 1,
      durationSeconds: 8,
      resolution: '1080p',
      aspectRatio: '16:9',
      lastFrame: 'https://end',
    };
    // The duration '10' is coerced to '8s' and parsed to 8, which is what makes 1080p acceptable.
    // The negative prompt is an allowed option but appears nowhere in the expected request.
    const request = build('veo-3.1-lite', { duration: '10', resolution: '1080p', negative_prompt: 'x' }, 'https://end');
    expect(request).toEqual({
      endpoint: 'veo-3.1-lite-generate-preview',
      input: { prompt, image: 'https://start', config },
      googleConfig: config,
    });
  });
});

// Kling 3.0 knows '8' but not '8s', so '8s' falls back to its shortest duration, '5'. The number
// 15 works like the text '15'.
it.each([
  ['kling-3.0-pro', '8s', '5'],
  ['kling-3.0-pro', '15', '15'],
  ['kling-2.5-turbo-pro', 15, '10'],
  ['seedance-2.0-mini', '10', '8'],
  ['seedance-2.5', '8', '10'],
  ['gemini-omni-1.1', '', '5'],
])('%s changes %s seconds to %s', (modelId, duration, coerced) => {
  expect(build(modelId, { duration }).input.duration).toBe(coerced);
});

// An option counts as used once its key exists, so null is refused too. Veo at 1080p without a
// duration fails because the default is 4 seconds. An empty resolution isn't replaced by the
// default.
it.each([
  ['sora', {}, 'unsupported model: sora'],
  ['veo-3.1-lite', { generate_audio: null }, 'unsupported option for veo-3.1-lite: generate_audio'],
  ['veo-3.1-lite', { resolution: '1080p' }, 'veo-3.1-lite requires 8s duration for 1080p'],
  [
    'vertex-veo-3.1',
    { resolution: '1080p', duration: '8', aspect_ratio: '9:16' },
    'vertex-veo-3.1 requires 16:9 aspect_ratio for 1080p',
  ],
  ['gemini-omni-1.1', { duration: '7' }, 'unsupported duration for gemini-omni-1.1: 7'],
  ['seedance-2.0-standard', { resolution: '4k' }, 'unsupported resolution for seedance-2.0-standard: 4k'],
  ['seedance-2.5', { resolution: '' }, 'unsupported resolution for seedance-2.5: '],
  ['seedance-2.5', { aspect_ratio: '16:9' }, 'unsupported aspect_ratio for seedance-2.5: 16:9'],
  ['kling-3.0-pro', { cfg_scale: 'abc' }, 'unsupported cfg_scale for kling-3.0-pro: abc'],
  ['kling-3.0-pro', { prompt: '  ' }, 'prompt is required'],
])('%s rejects %j', (modelId, options, message) => {
  // An Error object makes toThrow compare the whole message, whereas a string would also match a
  // part of it.
  expect(() => build(modelId, options)).toThrow(new Error(`[video] ${message}`));
});

it('checks the prompt of a Google model before its start frame', () => {
  expect(() => buildVideoRequest('veo-3.1-lite', {})).toThrow('[video] prompt is required');
  expect(() => buildVideoRequest('kling-3.0-pro', {})).toThrow('[video] startUrl is required');
});

const tier = (id: string) => ENGINE_TIERS.find((candidate) => candidate.id === id) ?? {};

it.each([
  ['cheap', { duration: 4 }, ['720p']],
  ['cheap', { duration: '8s' }, ['720p', '1080p']],
  ['cheap', { duration: 4, all: true }, ['720p', '1080p']],
  ['seedance-standard', { duration: 4, isTeam: true }, ['480p', '720p']],
  ['seedance-25', { duration: 15 }, ['480p', '720p']],
  ['balanced', { duration: 5 }, []],
])('tier %s has the resolutions for %j', (id, choice, resolutions) => {
  expect(videoResolutionOptions(tier(id), choice)).toEqual(resolutions);
});

it('shortens data URLs in the preview and keeps everything else', () => {
  // The prefix has 22 characters, and 22 + 78 = 100: the number in the summary counts the whole
  // data URL, not just the base64 part.
  const frame = `data:image/png;base64,${'A'.repeat(78)}`;
  expect(sanitizeVideoRequestPreview({ input: { frames: [frame, 'https://a'], n: 1, end: null } })).toEqual({
    input: { frames: ['data:image/png;base64,<base64:100 chars>', 'https://a'], n: 1, end: null },
  });
});

/*
 * Checks which reference images and videos each model accepts, and how the length of a video is
 * read from its bytes. The first part tries values just inside and outside the limits and compares
 * the error codes. The second part assembles small MP4 structures from byte arrays, so valid and
 * damaged files need no fixtures.
 */
import { describe, expect, it } from 'vitest';
import { normalizeReferenceOptions, readMp4DurationSeconds, referenceVideoLimits } from './videoReferenceInputs.ts';

const normalize = (modelId: string, reference_image_count: unknown, reference_video_seconds?: unknown) =>
  normalizeReferenceOptions(modelId, { input_mode: 'reference', reference_image_count, reference_video_seconds });

// The tolerance is 0.05 seconds: 10.04 passes a limit of 10, and 1.96 a minimum of 2. Accepted
// lengths aren't clamped but rounded to milliseconds, so 4.1235 becomes 4.124. Kling takes a
// fourth image only without a video.
it.each([
  ['gemini-omni-1.1', 1, 10.04, { reference_image_count: 1, reference_video_seconds: 10.04 }],
  ['gemini-omni-1.1', 1, '1.96', { reference_image_count: 1, reference_video_seconds: 1.96 }],
  ['kling-3.0-pro', 3, 4.12345, { reference_image_count: 3, reference_video_seconds: 4.123 }],
  ['kling-3.0-pro', 3, 4.1235, { reference_image_count: 3, reference_video_seconds: 4.124 }],
  ['kling-3.0-pro', '4', null, { reference_image_count: 4 }],
])('%s accepts %s images and a video of %s seconds', (modelId, count, seconds, fields) => {
  expect(normalize(modelId, count, seconds)).toEqual({ input_mode: 'reference', ...fields });
});

// 10.06 and 2.94 lie just beyond the tolerance. 'long' becomes NaN, which fails both comparisons.
// Four images are too many for Kling here because there is a video.
it.each([
  ['kling-3.0-pro', 4, 5, 'reference_image_count_invalid'],
  ['kling-3.0-pro', 0, null, 'reference_image_count_invalid'],
  ['seedance-2.5', 5, null, 'reference_image_count_invalid'],
  ['seedance-2.5', 2.5, null, 'reference_image_count_invalid'],
  ['gemini-omni-1.1', 1, 10.06, 'reference_video_length_invalid'],
  ['kling-3.0-pro', 1, 2.94, 'reference_video_length_invalid'],
  ['seedance-2.5', 1, 'long', 'reference_video_length_invalid'],
  ['veo-3.1-lite', 1, null, 'reference_mode_unsupported_model'],
])('%s rejects %s images and a video of %s seconds', (modelId, count, seconds, referenceCode) => {
  // The code is the same for each failure; referenceCode tells them apart.
  expect(() => normalize(modelId, count, seconds)).toThrow(
    expect.objectContaining({ message: referenceCode, code: 'unsupported_option', referenceCode }),
  );
});

it('rejects reference options when the mode is frames', () => {
  // A null mode means frames, which returns before the model is checked, so even a model without
  // reference mode passes.
  expect(normalizeReferenceOptions('veo-3.1-lite', { input_mode: null, prompt: 'x' })).toEqual({});
  // Null counts as given here: outside reference mode the count must be undefined.
  expect(() => normalizeReferenceOptions('seedance-2.5', { reference_image_count: null })).toThrow(
    'reference_options_without_reference_mode',
  );
  expect(() => normalizeReferenceOptions('seedance-2.5', { input_mode: 'Reference' })).toThrow(
    'unsupported_input_mode',
  );
  expect(referenceVideoLimits()).toEqual({ minSeconds: 2, maxSeconds: 15, maxBytes: 20_971_520 });
});

describe('duration of an MP4 file with its header', () => {
  const text = (type: string) => [...type].map((letter) => letter.charCodeAt(0));
  const uint32 = (value: number) => [value >>> 24, (value >>> 16) & 255, (value >>> 8) & 255, value & 255];
  // The size includes the 8 bytes of the header. Passing another size creates damaged boxes, or
  // with 0 one that runs to the end.
  const box = (type: string, body: number[], size = body.length + 8) => [...uint32(size), ...text(type), ...body];
  // A size of 1 announces a 64-bit size after the type, which makes the header 16 bytes long.
  const longBox = (type: string, body: number[]) => [
    ...uint32(1),
    ...text(type),
    ...uint32(0),
    ...uint32(body.length + 16),
    ...body,
  ];
  // Twelve bytes precede the time scale: version and flags, then two 32-bit times.
  const shortHeader = (scale: number, duration: number) =>
    box('mvhd', [...new Array(12).fill(0), ...uint32(scale), ...uint32(duration)]);
  // Version 1 has 64-bit times, so the time scale follows after 20 bytes and the duration takes 8.
  const longHeader = (scale: number, duration: number) =>
    box('mvhd', [1, ...new Array(19).fill(0), ...uint32(scale), ...uint32(0), ...uint32(duration)]);
  const media = box('mdat', [1, 2, 3]);

  // A duration of 125 at 10 units per second gives 12.5 seconds. A duration of 0 is a valid
  // result, unlike a time scale of 0. The cut-off header has 16 bytes, but the short form needs 12
  // + 4 + 4 = 20.
  it.each([
    ['after the media data', [...media, ...box('moov', shortHeader(10, 125))], 12.5],
    ['in long form', [...longBox('mdat', [1]), ...longBox('moov', [...box('free', []), ...longHeader(10, 125)])], 12.5],
    ['in a last box that runs to the end', [...media, ...box('moov', shortHeader(10, 0), 0)], 0],
    ['without a time scale', box('moov', shortHeader(0, 125)), null],
    ['after a box that extends to the end', [...box('mdat', [], 0), ...box('moov', shortHeader(10, 125))], null],
    ['after a box that is smaller than its header', [...box('mdat', [], 4), ...box('moov', shortHeader(1, 1))], null],
    ['in a box that is larger than the file', box('moov', shortHeader(10, 125), 9999), null],
    ['inside another box', box('wide', box('moov', shortHeader(10, 125))), null],
    ['cut off in the header', box('moov', box('mvhd', new Array(16).fill(0))), null],
    ['in an empty file', [], null],
  ])('%s', (_, bytes, seconds) => {
    expect(readMp4DurationSeconds(Uint8Array.from(bytes))).toBe(seconds);
  });
});

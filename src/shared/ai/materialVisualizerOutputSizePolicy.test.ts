/*
 * Checks how a requested size and the dimensions of a photo lead to an output size, and how
 * dimensions are read from loosely structured input.
 */
import { expect, it } from 'vitest';
import {
  normalizeMaterialVisualizerDimensions,
  normalizeMaterialVisualizerOutputSize,
  resolveMaterialVisualizerOutputPlan,
  sourceDimensionsFromMaskResult,
} from './materialVisualizerOutputSizePolicy.ts';

// The longer side gets the full length of the tier and the other follows the photo: 1024 × 832 /
// 1248 gives 683. Unknown tiers become 1K. Without dimensions there is no output size.
it.each([
  ['2k', 4000, 3000, '2K', [2048, 1536], true],
  [' 4K ', 800, 600, '4K', [3840, 2880], true],
  ['1K', 1248, 832, '1K', [1024, 683], true],
  ['8K', 800, 600, '1K', [1024, 768], true],
  ['4K', 0, 0, '1K', null, false],
])('calculates %s for a photo of %i × %i', (requestedSize, width, height, effectiveSize, output, requestedAllowed) => {
  const outputSize = output && { width: output[0], height: output[1] };
  expect(resolveMaterialVisualizerOutputPlan({ requestedSize, sourceSize: { width, height } })).toMatchObject({
    effectiveSize,
    outputSize,
    requestedAllowed,
  });
});

it('reads each dimension from the first field that contains one', () => {
  const height = 500.4;
  expect(normalizeMaterialVisualizerDimensions({ width: 0, sourceWidth: 1000.6, height })).toEqual({
    width: 1001,
    height: 500,
  });
  // Zero is skipped in favour of the next field, but "abc" isn't, so the result is null despite
  // the valid `sourceWidth`.
  expect(normalizeMaterialVisualizerDimensions({ width: 'abc', sourceWidth: 1200, height })).toBeNull();
  expect(normalizeMaterialVisualizerDimensions({ width: 0.2, height })).toEqual({ width: 1, height: 500 });
  expect(sourceDimensionsFromMaskResult({ preprocessMeta: { naturalWidth: 30, naturalHeight: 20 } })).toEqual({
    width: 30,
    height: 20,
  });
  expect(normalizeMaterialVisualizerOutputSize('abc', '2K')).toBe('2K');
});

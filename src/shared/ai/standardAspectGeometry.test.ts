/*
 * Pins down the numbers of the crop, border and size calculations for standard aspect ratios. The
 * expected values are literal results, so a change in rounding, centering or the choice of ratio
 * shows up as a different pixel count. Cropping and padding are tested with the same 1000 × 800
 * image, which is too far from 4:3 to be cropped by default but can be padded. Every case calls
 * pure calculations with its own sizes.
 */
import { describe, expect, it } from 'vitest';
import {
  buildStandardAspectCropResizePlan,
  buildStandardAspectPadResizePlan,
  nearestStandardAspectRatio,
  standardAspectProviderSize,
} from './standardAspectGeometry.ts';

/**
 * Keeps the cropped or padded size instead of rounding it to bucket units.
 */
const whole = { preserveSourceResolution: true };

describe('cropping to the nearest ratio', () => {
  // The columns are the width, height, options, source crop, provider size and loss. For 1366 ×
  // 768 the largest whole 16:9 area is 85 units, or 1360 × 765, and the leftover 6 × 3 pixels put
  // it at x 3, y 1. In the last row the crop is one full 21:9 unit, larger than the 5 × 2 image.
  it.each([
    ['an image with a standard ratio', 1920, 1080, whole, [0, 0, 1920, 1080], [1920, 1080], 0],
    ['bucket sizing', 1920, 1080, {}, [0, 0, 1920, 1080], [1024, 576], 0],
    ['a square', 1000, 1000, {}, [0, 0, 1000, 1000], [960, 960], 0],
    ['a requested long edge', 4032, 3024, { ...whole, targetLongEdge: 2048 }, [0, 0, 4032, 3024], [2048, 1536], 0],
    ['a thin strip', 1366, 768, whole, [3, 1, 1360, 765], [1360, 765], 0.008281],
    ['a single pixel', 1, 1, {}, [0, 0, 1, 1], [64, 64], 0],
    ['an image smaller than one unit', 5, 2, whole, [0, 0, 21, 9], [21, 9], 0],
  ])('%s', (_, width, height, options, [x, y, cropWidth, cropHeight], [providerWidth, providerHeight], loss) => {
    expect(buildStandardAspectCropResizePlan({ width, height }, options)).toMatchObject({
      sourceCropRect: { x, y, width: cropWidth, height: cropHeight },
      providerSize: { width: providerWidth, height: providerHeight },
      cropLossRatio: loss,
    });
  });

  // Cropping 800 rows to 750 loses 50 / 800 = 0.0625, above the default limit of 0.01. A loss
  // equal to the limit is accepted, and a negative limit counts as 0.
  it('does not crop more than the limit', () => {
    expect(buildStandardAspectCropResizePlan({ width: 1000, height: 800 })).toEqual({
      skipped: true,
      skippedReason: 'standard_aspect_crop_resize_not_safe',
      sourceAspectRatio: 1.25,
      nearest: { label: '4:3', width: 4, height: 3, ratio: 4 / 3, relativeDelta: expect.closeTo(0.0625) },
      sourceCropRect: { x: 0, y: 25, width: 1000, height: 750 },
      cropLossRatio: 0.0625,
      maxCropLossRatio: 0.01,
    });
    const atTheLimit = buildStandardAspectCropResizePlan({ width: 1000, height: 800 }, { maxCropLossRatio: 0.0625 });
    expect(atTheLimit).toMatchObject({ cropLossRatio: 0.0625, maxCropLossRatio: 0.0625 });
    expect(buildStandardAspectCropResizePlan({ width: 1366, height: 768 }, { maxCropLossRatio: -1 })).toMatchObject({
      skipped: true,
      maxCropLossRatio: 0,
    });
  });
});

// 800 / 3 rounds up to 267 units, so the canvas is 1068 × 801. The odd row goes to the bottom.
// `padAreaRatio` is the border's share of the canvas: 55468 / 855468 = 0.064839.
it('pads an image to the nearest ratio', () => {
  const size = { width: 1000, height: 800 };
  expect(buildStandardAspectPadResizePlan(size, whole)).toEqual({
    originalSize: size,
    sourceAspectRatio: 1.25,
    targetAspectRatio: { label: '4:3', width: 4, height: 3, ratio: 4 / 3, relativeDelta: 0.0625 },
    canvasSize: { width: 1068, height: 801 },
    cropRect: { x: 34, y: 0, width: 1000, height: 800 },
    providerSize: { width: 1068, height: 801 },
    pad: { left: 34, top: 0, right: 34, bottom: 1 },
    padAreaRatio: 0.064839,
    maxPadAreaRatio: 0.08,
    bucketSize: 64,
    targetLongEdge: null,
    allowUpscale: false,
    preserveSourceResolution: true,
  });
  expect(buildStandardAspectPadResizePlan(size)).toMatchObject({ providerSize: { width: 1024, height: 768 } });
  // The nearest ratio is 21:9, which needs 143 units. The border would take up 22% of the canvas,
  // so the plan is refused, but its numbers are still returned.
  expect(buildStandardAspectPadResizePlan({ width: 3000, height: 1000 })).toMatchObject({
    skippedReason: 'standard_aspect_edge_pad_resize_not_safe',
    canvasSize: { width: 3003, height: 1287 },
    padAreaRatio: 0.223775,
  });
});

// 1.15 is closer to 1:1 in absolute terms, but relative to the ratio 4:3 is nearer: 0.1375 against
// 0.15. Between 3 and 1, the value 1.5 differs by 0.5 from both, so the first one wins.
it('finds the nearest ratio by relative difference and prefers the earlier one if equal', () => {
  const ratios = [3, 1].map((ratio) => ({ label: `${ratio}`, width: ratio, height: 1, ratio }));
  expect(nearestStandardAspectRatio(1.15)?.label).toBe('4:3');
  expect(nearestStandardAspectRatio(1.5, ratios)?.label).toBe('3');
  expect(nearestStandardAspectRatio(Number.NaN)).toBeNull();
  expect(buildStandardAspectCropResizePlan({ width: 4, height: 3 }, { standardAspectRatios: [] })).toBeNull();
});

// One 21:9 unit with buckets of 64 is 1344 × 576. It is returned although its long edge exceeds
// the requested 1024.
it('never returns less than one bucket unit', () => {
  const cropRect = { width: 1155, height: 495 };
  expect(
    standardAspectProviderSize({ cropRect, ratio: { width: 21, height: 9 }, targetLongEdge: 1024, allowUpscale: true }),
  ).toEqual({ width: 1344, height: 576 });
});

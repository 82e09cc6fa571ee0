/*
 * Transforms pixels on the processor. `warpPlanOf` turns the settings into corners and a crop,
 * which the preview uses too, and `warpPixels` renders that plan. `straightenQuad` does the
 * opposite and stretches a quad of the source to a full rectangle. Both look up a source position
 * for each pixel of the result, so that no gaps appear.
 */
import type { Rect } from '../../../../shared/board/geometry/rects.ts';
import type { Size } from '../../../../shared/board/model.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import type { Pixels } from '../pixels/filters.ts';
import {
  cornersOf,
  cropWithin,
  destinationQuad,
  homographyOf,
  type PerspectiveSettings,
  type Quad,
} from './geometry.ts';

export interface WarpPlan {
  /** The new positions of the picture's corners. */
  quad: Quad;
  /** The part of the result that is kept. */
  crop: Rect;
}

export function warpPlanOf(size: Size, settings: PerspectiveSettings): WarpPlan {
  const quad = destinationQuad(size, settings);
  return { quad, crop: cropWithin(quad, size) };
}

/**
 * The matrix leads from the new corners back to the original ones, the reverse of the preview's.
 * The plan must be made for the size of these pixels, because its values are in pixels.
 */
export function warpPixels(pixels: Pixels, { quad, crop }: WarpPlan): Pixels {
  return samplePixels(pixels, homographyOf(quad, cornersOf(pixels)), crop);
}

/** Returns the part of the picture inside the quad as a rectangle of this size. */
export function straightenQuad(pixels: Pixels, quad: Quad, size: Size): Pixels {
  return samplePixels(pixels, homographyOf(cornersOf(size), quad), { x: 0, y: 0, ...size });
}

/** Calculates each pixel of the result by interpolating between four pixels of the source. */
function samplePixels({ data, width, height }: Pixels, back: number[] | null, crop: Rect): Pixels {
  if (!back) throw codedError('perspective_impossible');
  const [a, b, c, d, e, f, g, h] = back as [number, number, number, number, number, number, number, number];
  // Even an empty crop gives a picture of one pixel.
  const size = { width: Math.max(1, Math.round(crop.width)), height: Math.max(1, Math.round(crop.height)) };
  const result = new Uint8ClampedArray(size.width * size.height * 4);
  const stride = width * 4;
  for (let row = 0; row < size.height; row += 1) {
    const y = crop.y + row + 0.5;
    for (let column = 0; column < size.width; column += 1) {
      const x = crop.x + column + 0.5;
      // The 1 is the ninth number of the matrix, which `homographyOf` fixes. Dividing by a depth
      // that varies across the picture is what creates the perspective.
      const depth = g * x + h * y + 1;
      // Coordinates refer to the centers of pixels.
      const fromX = Math.min(width - 1, Math.max(0, (a * x + b * y + c) / depth - 0.5));
      const fromY = Math.min(height - 1, Math.max(0, (d * x + e * y + f) / depth - 0.5));
      const [left, top] = [Math.floor(fromX), Math.floor(fromY)];
      // A `fromX` of 10.25 takes 75% of column 10 and 25% of column 11.
      const [shareX, shareY] = [fromX - left, fromY - top];
      const at = top * stride + left * 4;
      // In the last column and row, the pixel is its own neighbor. A read past the end would give
      // NaN even with a share of 0, and the array would store it as 0.
      const right = left < width - 1 ? 4 : 0;
      const below = top < height - 1 ? stride : 0;
      const to = (row * size.width + column) * 4;
      for (let channel = 0; channel < 4; channel += 1) {
        const from = at + channel;
        const upper = (data[from] as number) * (1 - shareX) + (data[from + right] as number) * shareX;
        const lower = (data[from + below] as number) * (1 - shareX) + (data[from + below + right] as number) * shareX;
        result[to + channel] = upper * (1 - shareY) + lower * shareY;
      }
    }
  }
  return { data: result, ...size };
}

import { codedError } from '../../../../shared/errors/codedError.ts';

export interface DrawRect {
  x: number;
  y: number;
  width: number;
  height: number;
}

export function penOf(surface: OffscreenCanvas): OffscreenCanvasRenderingContext2D {
  const pen = surface.getContext('2d', { willReadFrequently: true });
  if (!pen) throw codedError('canvas_unavailable');
  pen.imageSmoothingQuality = 'high';
  return pen;
}

/**
 * Returns the picture as a square in RGBA. With `rect`, the picture is placed there and surrounded by gray. Otherwise,
 * it fills the square.
 */
export function readSquare(bitmap: ImageBitmap, side: number, rect?: DrawRect): Uint8ClampedArray {
  const pen = penOf(new OffscreenCanvas(side, side));
  const { x, y, width, height } = rect ?? { x: 0, y: 0, width: side, height: side };
  pen.fillStyle = '#808080';
  pen.fillRect(0, 0, side, side);
  pen.drawImage(bitmap, x, y, width, height);
  return pen.getImageData(0, 0, side, side).data;
}

/** Returns all red values, then all green and all blue ones, each shifted and scaled. */
export function planarOf(
  rgba: Uint8ClampedArray,
  { mean, deviation }: { mean: readonly number[]; deviation: readonly number[] },
): Float32Array {
  const count = rgba.length / 4;
  const planes = new Float32Array(count * 3);
  for (let channel = 0; channel < 3; channel += 1) {
    const [shift, scale] = [mean[channel] ?? 0, 1 / (deviation[channel] ?? 1)];
    const start = channel * count;
    for (let pixel = 0; pixel < count; pixel += 1) {
      planes[start + pixel] = ((rgba[pixel * 4 + channel] ?? 0) - shift) * scale;
    }
  }
  return planes;
}

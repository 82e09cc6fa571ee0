import type { Picture } from './pictures.ts';

const SOLID = 128;

/** Fills the transparent space around a picture with its mirror image. */
export function fillMargins(picture: Picture): Picture {
  const { pixels, width, height } = picture;
  const box = solidBox(picture);
  if (!box) return picture;
  const { left, top, right, bottom } = box;
  if (left === 0 && top === 0 && right === width - 1 && bottom === height - 1) return picture;
  const filled = new Uint8Array(pixels);
  for (let y = 0; y < height; y += 1) {
    const row = mirrored(y, top, bottom) * width;
    for (let x = 0; x < width; x += 1) {
      const at = (y * width + x) * 4;
      if ((pixels[at + 3] ?? 0) >= SOLID) continue;
      const from = (row + mirrored(x, left, right)) * 4;
      filled.set(pixels.subarray(from, from + 3), at);
      filled[at + 3] = 255;
    }
  }
  return { pixels: filled, width, height };
}

function solidBox({ pixels, width, height }: Picture) {
  let [left, top, right, bottom] = [width, height, -1, -1];
  for (let y = 0; y < height; y += 1) {
    for (let x = 0; x < width; x += 1) {
      if ((pixels[(y * width + x) * 4 + 3] ?? 0) < SOLID) continue;
      left = Math.min(left, x);
      right = Math.max(right, x);
      top = Math.min(top, y);
      bottom = y;
    }
  }
  return right < 0 ? null : { left, top, right, bottom };
}

/** Maps a value into the range by reflecting it at both ends. */
function mirrored(value: number, first: number, last: number): number {
  const length = last - first + 1;
  const step = (((value - first) % (2 * length)) + 2 * length) % (2 * length);
  return first + (step < length ? step : 2 * length - 1 - step);
}

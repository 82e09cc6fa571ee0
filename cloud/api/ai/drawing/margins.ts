import { fromPicture, type Picture } from './pictures.ts';

const SOLID = 128;

/**
 * Makes a picture opaque, as AI models do: a photo continues into the transparent space around it, and a cut-out gets a
 * white background.
 */
export async function fillTransparency(picture: Picture): Promise<Picture> {
  const box = solidBox(picture);
  if (box && isSolid(picture, box)) return fillMargins(picture, box);
  const pixels = await fromPicture(picture).flatten({ background: '#ffffff' }).ensureAlpha().raw().toBuffer();
  return { ...picture, pixels };
}

/** Fills the space around the box with a mirror image of its content. */
function fillMargins({ pixels, width, height }: Picture, { left, top, right, bottom }: Box): Picture {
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

interface Box {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

function solidBox({ pixels, width, height }: Picture): Box | null {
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

function isSolid({ pixels, width }: Picture, { left, top, right, bottom }: Box): boolean {
  for (let y = top; y <= bottom; y += 1) {
    for (let x = left; x <= right; x += 1) if ((pixels[(y * width + x) * 4 + 3] ?? 0) < SOLID) return false;
  }
  return true;
}

/** Maps a value into the range by reflecting it at both ends. */
function mirrored(value: number, first: number, last: number): number {
  const length = last - first + 1;
  const step = (((value - first) % (2 * length)) + 2 * length) % (2 * length);
  return first + (step < length ? step : 2 * length - 1 - step);
}

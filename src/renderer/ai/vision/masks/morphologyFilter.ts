/** Enlarges or shrinks a selection by a few pixels. */
import type { AlphaMask } from '../../../../shared/vision/masks.ts';

/** Replaces each pixel with the highest value (`dilate`) or the lowest value in the square around it. */
export function morphologyFilter(
  { width, height, alpha }: AlphaMask,
  radius: number,
  dilate: boolean,
): Uint8Array<ArrayBuffer> {
  if (radius <= 0) return new Uint8Array(alpha);
  const rows = filterLines(alpha, { lines: height, length: width, lineStep: width, step: 1 }, radius, dilate);
  return filterLines(rows, { lines: width, length: height, lineStep: 1, step: width }, radius, dilate);
}

/** Fills holes and gaps that are at most twice as wide as the radius. */
export function closeGaps(mask: AlphaMask, radius: number): Uint8Array<ArrayBuffer> {
  return morphologyFilter({ ...mask, alpha: morphologyFilter(mask, radius, true) }, radius, false);
}

interface Lines {
  lines: number;
  length: number;
  /** The index distance between two lines, and between two pixels of a line. */
  lineStep: number;
  step: number;
}

function filterLines(
  source: Uint8Array,
  { lines, length, lineStep, step }: Lines,
  radius: number,
  dilate: boolean,
): Uint8Array<ArrayBuffer> {
  const result = new Uint8Array(source.length);
  for (let line = 0; line < lines; line += 1) {
    const start = line * lineStep;
    for (let at = 0; at < length; at += 1) {
      let found = source[start + at * step] as number;
      const end = Math.min(length - 1, at + radius);
      for (let other = Math.max(0, at - radius); other <= end; other += 1) {
        const value = source[start + other * step] as number;
        if (dilate ? value > found : value < found) found = value;
      }
      result[start + at * step] = found;
    }
  }
  return result;
}

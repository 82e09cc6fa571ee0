/** Places panoramas on a larger canvas, because the geometry model doesn't know their shape. */
import type { Rect } from '../../../../shared/board/geometry/rects.ts';
import type { Size } from '../../../../shared/board/model.ts';
import type { Moge2Outputs } from './moge2Outputs.ts';

const LONGEST_SIDE = 560;
/** The sides of the input must be multiples of this size. */
const PATCH = 14;
/** The model was trained with pictures up to this shape, wide and upright. */
const MOST_ASPECT = 2;

/** Returns the size of the model's input, and the position of the picture in it. Most pictures fill it. */
export function letterboxOf({ width, height }: Size): { input: Size; content: Rect } {
  const scale = LONGEST_SIDE / Math.max(width, height);
  const least = LONGEST_SIDE / MOST_ASPECT;
  const sideOf = (side: number) => Math.round(Math.max(least, side * scale) / PATCH) * PATCH;
  const input = { width: sideOf(width), height: sideOf(height) };
  const contentOf = (side: number, room: number) =>
    side * scale < least ? Math.max(2, Math.round(side * scale)) : room;
  const content = { width: contentOf(width, input.width), height: contentOf(height, input.height) };
  // The middle of the picture stays in the middle, because the camera looks there.
  const x = Math.floor((input.width - content.width) / 2);
  const y = Math.floor((input.height - content.height) / 2);
  return { input, content: { x, y, ...content } };
}

/** Removes the borders from the output of the model. */
export function withoutBorders(outputs: Moge2Outputs, { x, y, width, height }: Rect): Moge2Outputs {
  if (width === outputs.width && height === outputs.height) return outputs;
  const cut = (values: Float32Array<ArrayBuffer>, channels: number) => {
    const kept = new Float32Array(width * height * channels);
    for (let row = 0; row < height; row += 1) {
      const from = ((row + y) * outputs.width + x) * channels;
      kept.set(values.subarray(from, from + width * channels), row * width * channels);
    }
    return kept;
  };
  const { points, normal, mask } = outputs;
  return { ...outputs, width, height, points: cut(points, 3), normal: cut(normal, 3), mask: cut(mask, 1) };
}

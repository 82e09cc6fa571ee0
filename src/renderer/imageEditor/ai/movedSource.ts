import type { Rect } from '../../../shared/board/geometry/rects.ts';
import type { Matrix } from '../../../shared/imageEditor/imageDocument.ts';
import { IDENTITY } from '../editor/transformLayer.ts';

/** Enough for the rounding of both boxes. */
const TOLERANCE = 2;

/**
 * Returns how the user has moved or scaled a layer while the AI was working on it. `sent` and `now` are the boxes around its
 * pixels. If their shapes differ, the layer was painted on, and the result keeps its place.
 */
export function changeOfSource(sent: Rect, now: Rect | null): Matrix {
  const scale = now ? now.width / sent.width : 0;
  if (!now || !(scale > 0) || Math.abs(now.height - sent.height * scale) > TOLERANCE) return IDENTITY;
  return [scale, 0, 0, scale, now.x - sent.x * scale, now.y - sent.y * scale];
}

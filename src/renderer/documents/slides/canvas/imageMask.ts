/**
 * Images with another outline than a rectangle, such as round photos. Only the outline is stored, not a transparent copy
 * of the file: that would be slower to import, and much slower to print.
 */
import { Path, Point, util } from 'fabric';
import type { LooseRecord } from '../../../../shared/records/looseValues.ts';

/**
 * Converts `sornImageMask` to a clip path of the canvas. The mask is SVG path data, in fractions of the visible part of
 * the image. Other values, such as "none", mean that the image has no mask.
 */
export function clipPathOf({ sornImageMask, width, height }: LooseRecord): Path | undefined {
  if (typeof sornImageMask !== 'string' || !/^M[\s\d.-]/.test(sornImageMask)) return undefined;
  const [w, h] = [Number(width), Number(height)];
  const path = util.makePathSimpler(util.parsePath(sornImageMask));
  // The canvas positions a clip path relative to the center of its object.
  return new Path(util.transformPath(path, [w, 0, 0, h, 0, 0], new Point(0.5, 0.5)), { strokeWidth: 0 });
}

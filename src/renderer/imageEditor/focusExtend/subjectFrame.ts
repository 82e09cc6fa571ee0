import type { Rect } from '../../../shared/board/geometry/rects.ts';
import type { Size } from '../../../shared/board/model.ts';
import { alphaOf, type MaskShape } from '../../ai/kit/mask/maskShapes.ts';
import { boundsOfMask } from '../selection/pixelMask.ts';
import { boundFrameToImage } from './frame.ts';

/** This resolution is enough to locate the subject. */
const MEASURED_SIDE = 512;
/** The margin on each side, as a share of the subject's size. */
const ROOM = 0.15;

/** Returns a frame with a margin around everything that is marked, or null if that is too small. */
export function frameAroundSubject(shapes: readonly MaskShape[], size: Size): Rect | null {
  const scale = Math.min(1, MEASURED_SIDE / Math.max(size.width, size.height));
  const small = { width: Math.ceil(size.width * scale), height: Math.ceil(size.height * scale) };
  const bounds = boundsOfMask({ bytes: alphaOf(shapes, small).alpha, ...small });
  if (!bounds) return null;
  const [across, down] = [bounds.width * ROOM, bounds.height * ROOM];
  return boundFrameToImage(
    {
      x: (bounds.x - across) / scale,
      y: (bounds.y - down) / scale,
      width: (bounds.width + 2 * across) / scale,
      height: (bounds.height + 2 * down) / scale,
    },
    size.width,
    size.height,
  );
}

/** Chooses the output size of an edit for the part of the document that it replaces. */
import type { Size } from '../../../shared/board/model.ts';
import { resultLongEdge } from '../../ai/tools/quality.ts';

/** Returns null if none of the sizes can be compared with the frame. */
export function pickOutputSizeForFrame(tier: string, sizes: readonly string[], frame: Size): string | null {
  if (!(frame.width > 0) || !(frame.height > 0)) return null;
  const wanted = Math.max(frame.width, frame.height);
  let best: { size: string; distance: number } | null = null;
  for (const size of sizes) {
    const longEdge = resultLongEdge({ tier, size }, frame);
    if (!longEdge) continue;
    const distance = Math.abs(Math.log(longEdge / wanted));
    // If two sizes fit equally well, the first one is cheaper.
    if (!best || distance < best.distance - 1e-9) best = { size, distance };
  }
  return best?.size ?? null;
}

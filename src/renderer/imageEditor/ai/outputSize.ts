/** Chooses the output size of an edit for the part of the document that it replaces. */
import { gptImage25GridSize } from '../../../shared/ai/gptImage25Options.ts';
import type { Size } from '../../../shared/board/model.ts';
import { isGpt } from '../../ai/regions/regionSettings.ts';

const LONG_EDGES: Readonly<Record<string, number>> = { '1K': 1024, '2K': 2048, '4K': 4096 };

/** Returns null if none of the sizes can be compared with the frame. */
export function pickOutputSizeForFrame(tier: string, sizes: readonly string[], frame: Size): string | null {
  if (!(frame.width > 0) || !(frame.height > 0)) return null;
  const wanted = Math.max(frame.width, frame.height);
  let best: { size: string; distance: number } | null = null;
  for (const size of sizes) {
    const longEdge = longEdgeOf({ tier, size }, frame);
    if (!longEdge) continue;
    const distance = Math.abs(Math.log(longEdge / wanted));
    // If two sizes fit equally well, the first one is cheaper.
    if (!best || distance < best.distance - 1e-9) best = { size, distance };
  }
  return best?.size ?? null;
}

function longEdgeOf(quality: { tier: string; size: string }, frame: Size): number | null {
  if (!isGpt(quality)) return LONG_EDGES[quality.size] ?? null;
  const result = gptImage25GridSize(quality.size, frame);
  return result && Math.max(result.width, result.height);
}

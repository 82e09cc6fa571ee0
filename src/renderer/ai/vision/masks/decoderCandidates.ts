/** Ranks the masks that the segmentation model proposes for the user's input. */
import type { SubjectPrompt } from '../../../../shared/vision/masks.ts';

/** The points and the box of the user, in pixels of the masks. */
export interface GridPrompt {
  points: readonly { x: number; y: number; isPositive: boolean }[];
}

export interface CandidateStats {
  activePixels: number;
  /** The share of the picture that the mask covers. */
  coverageRatio: number;
  positivePoints: number;
  positiveHitRatio: number;
  positiveProximityScore: number;
  negativeHitRatio: number;
  negativeProximityScore: number;
}

export interface DecoderCandidate {
  index: number;
  logits: Float32Array;
  iouScore: number;
  selectionScore: number;
  stats: CandidateStats;
  valid: boolean;
}

/** The maximum distance at which a point outside the mask still counts, as a share of the grid's side. */
const REACH = 0.08;

/**
 * `logits` contains the masks one after the other, and values above 0 are inside. The best mask comes first in the
 * result.
 */
export function rankDecoderCandidates(
  logits: Float32Array,
  qualities: Float32Array | undefined,
  { side, prompt }: { side: number; prompt: GridPrompt },
): DecoderCandidate[] {
  const size = side * side;
  const count = Math.min(qualities?.length ?? 1, Math.floor(logits.length / size));
  const candidates = Array.from({ length: count }, (_, index): DecoderCandidate => {
    const mask = logits.subarray(index * size, (index + 1) * size);
    const stats = measureCandidate(mask, side, prompt);
    const iouScore = qualities?.[index] ?? 0;
    const valid = stats.activePixels > 0 && (stats.positivePoints === 0 || stats.positiveHitRatio > 0);
    return { index, logits: mask, iouScore, selectionScore: scorePromptCandidate(stats, iouScore), stats, valid };
  });
  return candidates.sort((one, other) => other.selectionScore - one.selectionScore);
}

export function scorePromptCandidate(stats: CandidateStats, iouScore: number): number {
  const missed = stats.positivePoints ? 1 - stats.positiveHitRatio : 0;
  return (
    2.25 * stats.positiveHitRatio -
    1.2 * missed +
    1.1 * stats.positiveProximityScore -
    2.25 * stats.negativeHitRatio -
    0.75 * stats.negativeProximityScore +
    0.25 * iouScore -
    0.06 * stats.coverageRatio
  );
}

function measureCandidate(mask: Float32Array, side: number, { points }: GridPrompt): CandidateStats {
  const activePixels = mask.reduce((sum, value) => sum + (value > 0 ? 1 : 0), 0);
  const hits = points.map((point) => ({ ...point, distance: distanceToMask(mask, side, point) }));
  const share = (isPositive: boolean, scoreOf: (distance: number) => number) => {
    const marks = hits.filter((point) => point.isPositive === isPositive);
    return marks.length ? marks.reduce((sum, { distance }) => sum + scoreOf(distance), 0) / marks.length : 0;
  };
  const hit = (distance: number) => (distance === 0 ? 1 : 0);
  const proximity = (distance: number) => Math.max(0, 1 - distance / (REACH * side));
  return {
    activePixels,
    coverageRatio: activePixels / mask.length,
    positivePoints: points.filter(({ isPositive }) => isPositive).length,
    positiveHitRatio: share(true, hit),
    positiveProximityScore: share(true, proximity),
    negativeHitRatio: share(false, hit),
    negativeProximityScore: share(false, proximity),
  };
}

/** Returns the distance in cells, or infinity if the mask is too far away. */
function distanceToMask(mask: Float32Array, side: number, { x, y }: { x: number; y: number }): number {
  const reach = Math.ceil(REACH * side);
  const [column, row] = [Math.min(side - 1, Math.floor(x)), Math.min(side - 1, Math.floor(y))];
  let nearest = Number.POSITIVE_INFINITY;
  for (let dy = -reach; dy <= reach; dy += 1) {
    for (let dx = -reach; dx <= reach; dx += 1) {
      const [cellX, cellY] = [column + dx, row + dy];
      if (cellX < 0 || cellY < 0 || cellX >= side || cellY >= side) continue;
      if ((mask[cellY * side + cellX] ?? 0) > 0) nearest = Math.min(nearest, Math.hypot(dx, dy));
    }
  }
  return nearest;
}

export function hasMarks({ points, box }: SubjectPrompt): boolean {
  return points.some(({ kind }) => kind === 'positive') || Boolean(box);
}

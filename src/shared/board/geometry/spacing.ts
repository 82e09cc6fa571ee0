/** Finds the position between two neighbors where the gaps on both sides are equal. */
import type { Bounds } from './measures.ts';
import type { SpacingNeighbor, SpacingSnap } from './snapGuides.ts';

/** The other nodes, sorted by each edge. Neighbors are searched from the dragged node outwards. */
export type SpacingIndex = Readonly<Record<Edge, readonly SpacingNeighbor[]>>;

type Edge = 'left' | 'right' | 'top' | 'bottom';

/**
 * Each list is a sorted copy, so the given array keeps its order. Because the lists ascend,
 * `snapToSpacing` can take the first or last match as the nearest neighbor.
 */
export function createSpacingIndex(others: readonly SpacingNeighbor[]): SpacingIndex {
  const by = (edge: Edge) => others.toSorted((first, second) => first.bounds[edge] - second.bounds[edge]);
  return { left: by('left'), right: by('right'), top: by('top'), bottom: by('bottom') };
}

export function snapToSpacing(bounds: Bounds, index: SpacingIndex, threshold: number) {
  // The comparisons are strict, so a node that only touches the row at its upper or lower edge is
  // no neighbor.
  const inRow = ({ bounds: other }: SpacingNeighbor) => other.top < bounds.bottom && other.bottom > bounds.top;
  const inColumn = ({ bounds: other }: SpacingNeighbor) => other.left < bounds.right && other.right > bounds.left;
  // A neighbor may overlap slightly, because snapping can correct that.
  const leftNeighbor = index.right.findLast((item) => item.bounds.right <= bounds.left + threshold && inRow(item));
  // With a right edge at 200 and a threshold of 6, a neighbor that starts at 194 still counts.
  const rightNeighbor = index.left.find((item) => item.bounds.left >= bounds.right - threshold && inRow(item));
  const topNeighbor = index.bottom.findLast((item) => item.bounds.bottom <= bounds.top + threshold && inColumn(item));
  const bottomNeighbor = index.top.find((item) => item.bounds.top >= bounds.bottom - threshold && inColumn(item));
  let [x, y]: (SpacingSnap | null)[] = [null, null];
  if (leftNeighbor && rightNeighbor) {
    // The distance to move until the center is midway between the facing edges. With edges at 100
    // and 300 and a center at 195 it is 5, and a node 80 wide then has 60 on both sides.
    const delta = (leftNeighbor.bounds.right + rightNeighbor.bounds.left) / 2 - bounds.centerX;
    // In a gap narrower than the node, centering would make it overlap both neighbors.
    const fits = rightNeighbor.bounds.left - leftNeighbor.bounds.right >= bounds.width;
    if (fits && Math.abs(delta) <= threshold) x = { delta, leftNeighbor, rightNeighbor };
  }
  if (topNeighbor && bottomNeighbor) {
    const delta = (topNeighbor.bounds.bottom + bottomNeighbor.bounds.top) / 2 - bounds.centerY;
    const fits = bottomNeighbor.bounds.top - topNeighbor.bounds.bottom >= bounds.height;
    if (fits && Math.abs(delta) <= threshold) y = { delta, topNeighbor, bottomNeighbor };
  }
  return { x, y };
}

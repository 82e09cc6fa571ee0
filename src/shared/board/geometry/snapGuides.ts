/** The guide lines that are shown while a dragged node snaps. */
import type { Bounds } from './measures.ts';

export type Axis = 'x' | 'y';
export type LineKind = 'left' | 'centerX' | 'right' | 'top' | 'centerY' | 'bottom';

/**
 * `delta` is the movement still to be added so that the `sourceKind` line of the dragged bounds
 * meets the `targetKind` line of the candidate at `value`.
 */
export interface AlignmentSnap {
  delta: number;
  value: number;
  candidateNodeId: string;
  candidateBounds: Bounds;
  sourceKind: LineKind;
  targetKind: LineKind;
}

export interface SpacingNeighbor {
  nodeId: string;
  bounds: Bounds;
}

/** The dragged node is centered between two neighbors. */
export type SpacingSnap = { delta: number } & (
  | { leftNeighbor: SpacingNeighbor; rightNeighbor: SpacingNeighbor }
  | { topNeighbor: SpacingNeighbor; bottomNeighbor: SpacingNeighbor }
);

/**
 * A guide is a straight line: `value` is its fixed coordinate on `axis`, while `from` and `to` are
 * its ends on the other axis.
 */
export interface SnapGuide {
  id: string;
  axis: Axis;
  kind?: 'spacing';
  value: number;
  from: number;
  to: number;
}

const GUIDE_OVERHANG = 12;

/**
 * The bounds must already include the snap correction, or the guide would end at the place before
 * snapping.
 */
export function alignmentGuide(axis: Axis, snap: AlignmentSnap | null | undefined, bounds: Bounds): SnapGuide | null {
  if (!snap) return null;
  const { value, candidateNodeId, candidateBounds, sourceKind, targetKind } = snap;
  // A line at a fixed x runs vertically, so its ends come from tops and bottoms. With a candidate
  // from 0 to 50 and dragged bounds from 100 to 140, it runs from -12 to 152.
  const [start, end] = axis === 'x' ? (['top', 'bottom'] as const) : (['left', 'right'] as const);
  return {
    id: [axis, value, candidateNodeId, sourceKind, targetKind].join(':'),
    axis,
    value,
    from: Math.min(candidateBounds[start], bounds[start]) - GUIDE_OVERHANG,
    to: Math.max(candidateBounds[end], bounds[end]) + GUIDE_OVERHANG,
  };
}

/** The guide is drawn across the gap, so the gap is measured along the other axis. */
export function spacingGuide(
  axis: Axis,
  snap: SpacingSnap | null | undefined,
  bounds: Bounds | null | undefined,
): SnapGuide | null {
  if (!snap || !bounds) return null;
  // The neighbors' property names tell the two forms of a spacing snap apart.
  if ('leftNeighbor' in snap) {
    const { leftNeighbor: left, rightNeighbor: right } = snap;
    // The id keeps the axis that snapped, while the guide itself is horizontal and so has a fixed
    // y. It spans the whole space between the neighbors, through the dragged node's center.
    return {
      id: ['spacing', axis, left.nodeId, right.nodeId, bounds.centerY].join(':'),
      axis: 'y',
      kind: 'spacing',
      value: bounds.centerY,
      from: left.bounds.right,
      to: right.bounds.left,
    };
  }
  const { topNeighbor: top, bottomNeighbor: bottom } = snap;
  // The same with the axes swapped: a vertical guide from the upper neighbor's bottom to the lower
  // one's top.
  return {
    id: ['spacing', axis, top.nodeId, bottom.nodeId, bounds.centerX].join(':'),
    axis: 'x',
    kind: 'spacing',
    value: bounds.centerX,
    from: top.bounds.bottom,
    to: bottom.bounds.top,
  };
}

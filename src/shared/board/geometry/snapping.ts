/**
 * Snaps dragged nodes to the edges and centers of others and to equal gaps between them. As much as possible is
 * calculated when the drag starts, so that pointer moves are fast even on a board with thousands of nodes.
 */
import type { Point } from '../model.ts';
import { type Bounds, type CanvasNode, measureNode, measureSelectionBounds, movedBounds } from './measures.ts';
import { overlaps, type Rect } from './rects.ts';
import {
  type AlignmentSnap,
  type Axis,
  alignmentGuide,
  type LineKind,
  type SnapGuide,
  type SpacingSnap,
  spacingGuide,
} from './snapGuides.ts';
import { createSpacingIndex, type SpacingIndex, snapToSpacing } from './spacing.ts';

export interface SnapState {
  active: boolean;
  mode: 'node' | 'selection';
  /** The node under the pointer. */
  dragNodeId: string;
  draggedNodeIds: readonly string[];
  /** If true, only the node under the pointer snaps, not the whole selection. */
  forceSubjectOnly: boolean;
  subjectStartBounds: Bounds;
  subjectStartPositions: ReadonlyMap<string, Point>;
  thresholdBoard: number;
  /** Edges and centers of the other nodes, sorted by coordinate. */
  candidateX: readonly CandidateLine[];
  candidateY: readonly CandidateLine[];
  spacingIndex: SpacingIndex | null;
}

export interface SnapOptions {
  zoom: number;
  draggedNodeIds: readonly string[];
  dragNodeId?: string;
  thresholdPx?: number;
  forceSubjectOnly?: boolean;
  spacing?: boolean;
  /** Nodes outside of this area are ignored. */
  visibleArea?: Rect;
}

interface CandidateLine {
  value: number;
  kind: LineKind;
  nodeId: string;
  bounds: Bounds;
}

export const DEFAULT_SNAP_THRESHOLD_PX = 6;
const LINES: Record<Axis, readonly LineKind[]> = {
  x: ['left', 'centerX', 'right'],
  y: ['top', 'centerY', 'bottom'],
};

/** Returns null if none of the dragged nodes can be measured. */
export function beginSnap(nodes: readonly CanvasNode[], options: SnapOptions): SnapState | null {
  const { zoom, draggedNodeIds, thresholdPx = DEFAULT_SNAP_THRESHOLD_PX, forceSubjectOnly = false } = options;
  const dragged = new Set(draggedNodeIds);
  const moving = nodes.filter(({ id }) => dragged.has(id));
  const dragNodeId = options.dragNodeId ?? moving[0]?.id ?? '';
  const subject = forceSubjectOnly ? moving.filter(({ id }) => id === dragNodeId) : moving;
  const subjectStartBounds = measureSelectionBounds(subject);
  if (!subjectStartBounds) return null;
  const others = candidatesOf(nodes, dragged, options.visibleArea);
  return {
    active: true,
    mode: subject.length > 1 ? 'selection' : 'node',
    dragNodeId,
    draggedNodeIds,
    forceSubjectOnly,
    subjectStartBounds,
    subjectStartPositions: new Map(moving.map(({ id, position }) => [id, position])),
    thresholdBoard: thresholdPx / (zoom > 0 ? zoom : 1),
    candidateX: linesOf(others, 'x'),
    candidateY: linesOf(others, 'y'),
    spacingIndex: options.spacing === false ? null : createSpacingIndex(others),
  };
}

/** Returns the corrected movement and the guide lines to show. */
export function applySnapToDragDelta(
  delta: Point,
  state: SnapState | null | undefined,
): { delta: Point; guides: SnapGuide[] } {
  if (!delta || !state?.active) return { delta, guides: [] };
  const moved = movedBounds(state.subjectStartBounds, delta);
  const lines = snapBoundsToCandidates(moved, state);
  const gaps = state.spacingIndex && snapToSpacing(moved, state.spacingIndex, state.thresholdBoard);
  const x = closer(lines?.xSnap, gaps?.x);
  const y = closer(lines?.ySnap, gaps?.y);
  if (!x && !y) return { delta, guides: [] };
  const corrected = { x: delta.x + (x?.delta ?? 0), y: delta.y + (y?.delta ?? 0) };
  const bounds = movedBounds(state.subjectStartBounds, corrected);
  const guides = [guideOf('x', x, bounds), guideOf('y', y, bounds)].filter((guide) => guide !== null);
  return { delta: corrected, guides };
}

/** Returns null if there is no line nearby on either axis. */
export function snapBoundsToCandidates(bounds: Bounds, { candidateX, candidateY, thresholdBoard }: SnapState) {
  const xSnap = nearestLine(bounds, candidateX, 'x', thresholdBoard);
  const ySnap = nearestLine(bounds, candidateY, 'y', thresholdBoard);
  return xSnap || ySnap ? { dx: xSnap?.delta ?? 0, dy: ySnap?.delta ?? 0, xSnap, ySnap } : null;
}

function candidatesOf(nodes: readonly CanvasNode[], dragged: ReadonlySet<string>, visibleArea: Rect | undefined) {
  const parents = new Map(nodes.map(({ id, parentId }) => [id, parentId]));
  const movesAlong = (id: string | undefined): boolean => {
    for (let current = id, depth = 0; current && depth < nodes.length; current = parents.get(current), depth += 1) {
      if (dragged.has(current)) return true;
    }
    return false;
  };
  return nodes.flatMap((node) => {
    const bounds = movesAlong(node.id) ? null : measureNode(node);
    return bounds && (!visibleArea || overlaps(bounds, visibleArea)) ? [{ nodeId: node.id, bounds }] : [];
  });
}

function linesOf(others: readonly { nodeId: string; bounds: Bounds }[], axis: Axis): CandidateLine[] {
  return others
    .flatMap(({ nodeId, bounds }) => LINES[axis].map((kind) => ({ value: bounds[kind], kind, nodeId, bounds })))
    .sort((first, second) => first.value - second.value);
}

/** If several nodes are on the nearest line, uses the closest one to keep the guide short. */
function nearestLine(
  bounds: Bounds,
  lines: readonly CandidateLine[],
  axis: Axis,
  threshold: number,
): AlignmentSnap | null {
  const center = axis === 'x' ? 'centerY' : 'centerX';
  let best: AlignmentSnap | null = null;
  let bestAway = Number.POSITIVE_INFINITY;
  for (const sourceKind of LINES[axis]) {
    const source = bounds[sourceKind];
    for (let index = firstAtLeast(lines, source - threshold); index < lines.length; index += 1) {
      const line = lines[index] as CandidateLine;
      if (line.value > source + threshold) break;
      const delta = line.value - source;
      const away = Math.abs(line.bounds[center] - bounds[center]);
      const gain = Math.abs(best?.delta ?? Number.POSITIVE_INFINITY) - Math.abs(delta);
      if (gain < 0 || (gain === 0 && away >= bestAway)) continue;
      bestAway = away;
      const { value, kind: targetKind, nodeId: candidateNodeId, bounds: candidateBounds } = line;
      best = { delta, value, candidateNodeId, candidateBounds, sourceKind, targetKind };
    }
  }
  return best;
}

function firstAtLeast(lines: readonly CandidateLine[], value: number): number {
  let [low, high] = [0, lines.length];
  while (low < high) {
    const middle = (low + high) >> 1;
    if ((lines[middle] as CandidateLine).value < value) low = middle + 1;
    else high = middle;
  }
  return low;
}

type Snap = AlignmentSnap | SpacingSnap;

/** If a line and a gap are equally near, the line is preferred. */
function closer(line: AlignmentSnap | null | undefined, gap: SpacingSnap | null | undefined): Snap | null {
  if (!line || !gap) return line ?? gap ?? null;
  return Math.abs(gap.delta) < Math.abs(line.delta) ? gap : line;
}

function guideOf(axis: Axis, snap: Snap | null, bounds: Bounds): SnapGuide | null {
  return snap && 'candidateNodeId' in snap ? alignmentGuide(axis, snap, bounds) : spacingGuide(axis, snap, bounds);
}

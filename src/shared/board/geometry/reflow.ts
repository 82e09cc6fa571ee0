/** When the user drags the width of a selection, arranges its nodes in rows, like words in a narrower column. */
import type { Point, Size } from '../model.ts';
import {
  type Bounds,
  boundsOf,
  type CanvasNode,
  measureSelectionBounds,
  nodeSize,
  type SelectionBounds,
} from './measures.ts';
import { readingRows } from './readingOrder.ts';

export interface ReflowLayoutState {
  bounds: SelectionBounds;
  /** In reading order. */
  entries: readonly ReflowEntry[];
  baseColumnGap: number;
  initialLayoutWidth: number;
  minColumnGap: number;
  minLayoutWidth: number;
  rowGap: number;
}

interface ReflowEntry {
  nodeId: string;
  bounds: Bounds;
}

interface ReflowOptions {
  /** The size of nodes whose own size is unknown. */
  fallback?: Size;
  minColumnGap?: number;
  rowGap?: number;
}

interface ReflowDrag {
  zoom?: number;
  clientDeltaX?: number;
  deltaBoardX?: number;
}

export const DEFAULT_COLUMN_GAP = 24;
export const DEFAULT_ROW_GAP = 24;
/** Averaged gaps can add up to slightly more than the original width. */
const ROUNDING = 0.01;

/** Returns null unless there are at least two nodes with the same parent and none of them is locked. */
export function beginReflowLayout(
  nodes: readonly (CanvasNode & { data?: { locked?: unknown } })[],
  { fallback, minColumnGap = Number.NaN, rowGap = Number.NaN }: ReflowOptions = {},
): ReflowLayoutState | null {
  if (nodes.some((node) => node.data?.locked === true || node.parentId !== nodes[0]?.parentId)) return null;
  // Nodes in a frame are arranged in the coordinates of the frame.
  const placed = nodes.map(({ id, position, ...node }) => {
    const { width, height } = nodeSize({ id, position, ...node });
    return { id, position, width: width || fallback?.width, height: height || fallback?.height };
  });
  const bounds = measureSelectionBounds(placed);
  if (!bounds || bounds.nodeIds.length < 2) return null;
  const measured = new Set(bounds.nodeIds);
  const cards = placed
    .filter(({ id }) => measured.has(id))
    .map(({ id, position, width, height }) => ({ id, ...position, width: Number(width), height: Number(height) }));
  const rows = readingRows(cards);
  const entries = rows.flat().map(({ id, ...rect }) => ({ nodeId: id, bounds: boundsOf(rect) }));
  const columnGaps = rows.flatMap((row) => row.slice(1).map((card, index) => card.x - endOf(row[index])));
  return {
    bounds,
    entries,
    baseColumnGap: averageGap(columnGaps) ?? DEFAULT_COLUMN_GAP,
    initialLayoutWidth: bounds.width,
    minColumnGap: Number.isFinite(minColumnGap) ? minColumnGap : DEFAULT_COLUMN_GAP,
    minLayoutWidth: Math.max(...entries.map((entry) => entry.bounds.width)),
    rowGap: Number.isFinite(rowGap) ? rowGap : estimateReflowRowGap(entries),
  };
}

export function computeReflowPositions(
  state: ReflowLayoutState | null | undefined,
  { zoom = 1, clientDeltaX = 0, deltaBoardX }: ReflowDrag,
): Map<string, Point> {
  const positions = new Map<string, Point>();
  if (!state || state.entries.length < 2) return positions;
  const scale = Number.isFinite(zoom) && zoom > 0 ? zoom : 1;
  const delta = deltaBoardX ?? (Number.isFinite(clientDeltaX) ? clientDeltaX / scale : 0);
  const width = Math.max(state.minLayoutWidth, state.initialLayoutWidth + delta);
  const gap = Math.max(state.minColumnGap, state.baseColumnGap);
  let [x, y, rowHeight] = [0, state.bounds.top, 0];
  for (const { nodeId, bounds } of state.entries) {
    if (x > 0 && x + bounds.width > width + ROUNDING) {
      y += rowHeight + state.rowGap;
      x = 0;
      rowHeight = 0;
    }
    positions.set(nodeId, { x: state.bounds.left + x, y });
    x += bounds.width + gap;
    rowHeight = Math.max(rowHeight, bounds.height);
  }
  return positions;
}

/** Returns the average height of the empty space between rows. */
export function estimateReflowRowGap(entries: readonly ReflowEntry[]): number {
  const gaps: number[] = [];
  let bottom = Number.POSITIVE_INFINITY;
  for (const { bounds } of entries.toSorted((first, second) => first.bounds.top - second.bounds.top)) {
    gaps.push(bounds.top - bottom);
    // Overlapping nodes belong to the same row and extend it.
    bottom =
      bounds.top > bottom ? bounds.bottom : Math.max(Number.isFinite(bottom) ? bottom : bounds.bottom, bounds.bottom);
  }
  return averageGap(gaps) ?? DEFAULT_ROW_GAP;
}

function averageGap(gaps: readonly number[]): number | null {
  const usable = gaps.filter((gap) => Number.isFinite(gap) && gap > 0);
  return usable.length ? usable.reduce((sum, gap) => sum + gap, 0) / usable.length : null;
}

function endOf(card: { x: number; width: number } | undefined): number {
  return card ? card.x + card.width : Number.NaN;
}

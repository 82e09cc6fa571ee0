/**
 * Calculates new positions for nodes that the user aligns, distributes or rotates. These functions don't change the
 * board.
 */
import { finiteNumberOf, isRecord } from '../../records/looseValues.ts';
import { isSameValue } from '../content/plainValues.ts';
import type { PlainRecord, Point, Size } from '../model.ts';
import { type CanvasNode, measureNode, nodeSize, originOf, type SelectionBounds } from './measures.ts';

export type AlignEdge = 'left' | 'center' | 'right' | 'top' | 'middle' | 'bottom';

export interface NodePositionChange {
  nodeId: string;
  position: Point;
}

export interface LayoutPatch {
  position?: Point;
  style?: PlainRecord;
  data?: PlainRecord;
}

const ALIGNED: Record<AlignEdge, (bounds: SelectionBounds, size: Size) => Partial<Point>> = {
  left: (bounds) => ({ x: bounds.left }),
  center: (bounds, { width }) => ({ x: bounds.centerX - width / 2 }),
  right: (bounds, { width }) => ({ x: bounds.right - width }),
  top: (bounds) => ({ y: bounds.top }),
  middle: (bounds, { height }) => ({ y: bounds.centerY - height / 2 }),
  bottom: (bounds, { height }) => ({ y: bounds.bottom - height }),
};

/**
 * Returns the new position, or null if the edge is unknown or the node has no size. Takes into account that positions
 * in frames are relative.
 */
export function alignNodeToBounds(node: CanvasNode, bounds: SelectionBounds, edge: string): { position: Point } | null {
  if (!Object.hasOwn(ALIGNED, edge) || !measureNode(node)) return null;
  const aligned = ALIGNED[edge as AlignEdge](bounds, nodeSize(node));
  const origin = originOf(node);
  const position = { ...node.position };
  if (aligned.x !== undefined) position.x = aligned.x - origin.x;
  if (aligned.y !== undefined) position.y = aligned.y - origin.y;
  return { position };
}

/**
 * Returns positions with equal gaps between the nodes. The two outer nodes stay in place. Needs at least three nodes.
 */
export function distributeNodes(nodes: readonly CanvasNode[], axis: 'x' | 'y'): Map<string, Point> {
  const side = axis === 'x' ? 'width' : 'height';
  const measured = nodes.flatMap((node) => {
    const bounds = measureNode(node);
    return bounds ? [{ node, start: bounds[axis], size: bounds[side] }] : [];
  });
  const positions = new Map<string, Point>();
  if (measured.length < 3) return positions;
  measured.sort((first, second) => first.start + first.size / 2 - (second.start + second.size / 2));
  const begin = Math.min(...measured.map(({ start }) => start));
  const end = Math.max(...measured.map(({ start, size }) => start + size));
  const gap = (end - begin - measured.reduce((sum, { size }) => sum + size, 0)) / (measured.length - 1);
  let next = begin;
  for (const { node, size } of measured) {
    positions.set(node.id, { ...node.position, [axis]: next - originOf(node)[axis] });
    next += size + gap;
  }
  return positions;
}

/** Applies the patches. Unchanged nodes, and the list if nothing changes, stay the same objects. */
export function applyNodeLayoutPatches<Node extends CanvasNode & { data?: unknown }>(
  nodes: readonly Node[],
  patches: ReadonlyMap<string, LayoutPatch>,
): readonly Node[] {
  if (!Array.isArray(nodes) || !patches?.size) return nodes;
  return nodes.map((node) => {
    const { position, style, data } = patches.get(node.id) ?? {};
    const merged = data && { ...(isRecord(node.data) ? node.data : {}), ...data };
    const changes = {
      ...(position && !isSameValue(position, node.position) && { position }),
      ...(style && !isSameValue(style, node.style) && { style }),
      ...(merged && !isSameValue(merged, node.data) && { data: merged }),
    };
    return Object.keys(changes).length ? { ...node, ...changes } : node;
  });
}

/** Returns whether an image with this rotation, in degrees, has its width and height swapped on the board. */
export function isSideways(rotation: unknown): boolean {
  return Math.round((finiteNumberOf(rotation) ?? 0) / 90) % 2 !== 0;
}

/** Rotates the node by 90 degrees around its center. */
export function quarterTurnBounds(node: CanvasNode): (NodePositionChange & { size: Size }) | null {
  const { width, height } = nodeSize(node);
  const position = finitePoint(node.position);
  if (!position || !(width > 0 && height > 0) || !Number.isFinite(width + height)) return null;
  return {
    nodeId: node.id,
    position: { x: position.x + (width - height) / 2, y: position.y + (height - width) / 2 },
    size: { width: height, height: width },
  };
}

/**
 * Orders two nodes from left to right, or from top to bottom in the same column. Returns null unless there are exactly
 * two nodes.
 */
export function orderNodePair<Node extends Pick<CanvasNode, 'id' | 'position'>>(
  nodes: readonly Node[],
): [Node, Node] | null {
  const [first, second] = nodes;
  if (nodes.length !== 2 || !first?.id || !second?.id) return null;
  const dx = (first.position?.x ?? 0) - (second.position?.x ?? 0);
  const dy = (first.position?.y ?? 0) - (second.position?.y ?? 0);
  return dx < 0 || (dx === 0 && dy <= 0) ? [first, second] : [second, first];
}

/** Returns the changes in the order of the nodes. Nodes without a valid or new position are omitted. */
export function positionChanges(
  nodes: readonly Pick<CanvasNode, 'id' | 'position'>[],
  targets: ReadonlyMap<string, { position: Point }>,
): NodePositionChange[] {
  if (!Array.isArray(nodes)) return [];
  return nodes.flatMap(({ id, position }) => movedTo(id, position, targets.get(id)?.position));
}

/** Returns the nodes that were moved by a drag. */
export function diffNodePositions(
  previousNodes: readonly Pick<CanvasNode, 'id' | 'position'>[],
  nextNodes: readonly Pick<CanvasNode, 'id' | 'position'>[],
): NodePositionChange[] {
  if (!Array.isArray(previousNodes) || !Array.isArray(nextNodes)) return [];
  const previous = new Map(previousNodes.map(({ id, position }) => [id, position]));
  return nextNodes.flatMap(({ id, position }) => (previous.has(id) ? movedTo(id, previous.get(id), position) : []));
}

function movedTo(nodeId: string, from: Point | undefined, to: Point | undefined): NodePositionChange[] {
  if (from === to) return [];
  const position = finitePoint(to);
  return position && !isSameValue(position, finitePoint(from)) ? [{ nodeId, position }] : [];
}

function finitePoint(point: Point | undefined): Point | null {
  return Number.isFinite(point?.x) && Number.isFinite(point?.y) ? { x: Number(point?.x), y: Number(point?.y) } : null;
}

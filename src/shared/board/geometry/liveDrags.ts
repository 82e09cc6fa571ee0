/** Shows drags to the other people on a shared board while they are still in progress. */

import { isSameValue } from '../content/plainValues.ts';
import type { Point } from '../model.ts';
import type { CanvasNode } from './measures.ts';

export interface LiveDragState {
  /** Increases with every update of a drag. */
  sequence: number;
  /** True on the last update, when the pointer is released. */
  released: boolean;
  nodes: readonly LiveDragNode[];
}

export interface LiveDragNode extends Point {
  nodeId: string;
  /** The position of the node when the drag began. */
  baseX: number;
  baseY: number;
}

export interface DraggingParticipant {
  sessionId: string;
  drag?: LiveDragState | null;
}

type PlacedNode = Pick<CanvasNode, 'id' | 'position'>;

export const MAX_LIVE_DRAG_NODES = 200;
export const MAX_LIVE_DRAG_COORDINATE = 1_000_000_000;

/** Returns null if no node was moved. */
export function buildLiveDragState(
  sourceNodes: readonly PlacedNode[],
  draftNodes: readonly PlacedNode[],
  sequence: number,
  released: boolean,
): LiveDragState | null {
  const sources = new Map(sourceNodes.map(({ id, position }) => [id, position]));
  const nodes: LiveDragNode[] = [];
  for (const { id, position } of draftNodes) {
    const base = sources.get(id);
    if (!base || isSameValue(base, position)) continue;
    const node = { nodeId: id, x: position.x, y: position.y, baseX: base.x, baseY: base.y };
    if ([node.x, node.y, node.baseX, node.baseY].every(isPublishable)) nodes.push(node);
    if (nodes.length === MAX_LIVE_DRAG_NODES) break;
  }
  return nodes.length ? { sequence, released, nodes } : null;
}

/**
 * Shows the nodes at the positions to which others drag them. If several people drag the same node, only one drag
 * counts. Drags are ignored once the node itself has moved.
 */
export function mergeRemoteDrags<Node extends PlacedNode>(
  nodes: readonly Node[],
  participants: readonly DraggingParticipant[],
  disabled = false,
): readonly Node[] {
  if (disabled || !participants.length) return nodes;
  const drags = new Map<string, LiveDragNode>();
  for (const { drag } of participants.toSorted((first, second) => first.sessionId.localeCompare(second.sessionId))) {
    for (const dragged of drag?.nodes ?? []) if (!drags.has(dragged.nodeId)) drags.set(dragged.nodeId, dragged);
  }
  return nodes.map((node) => {
    const drag = drags.get(node.id);
    return drag && node.position.x === drag.baseX && node.position.y === drag.baseY
      ? { ...node, position: { x: drag.x, y: drag.y } }
      : node;
  });
}

/** Calculates the positions of dragged nodes under the pointer, for `buildLiveDragState`. */
export function buildNodeDragPreview(
  dragged: readonly (readonly [id: string, position: Point])[],
  pointer: Point,
  pointerAtStart: Point,
  zoom: number,
  released: unknown,
) {
  const scale = zoom > 0 ? zoom : 1;
  const [dx, dy] = [(pointer.x - pointerAtStart.x) / scale, (pointer.y - pointerAtStart.y) / scale];
  return {
    sourceNodes: dragged.map(([id, position]) => ({ id, position })),
    draftNodes: dragged.map(([id, { x, y }]) => ({ id, position: { x: x + dx, y: y + dy } })),
    released: released === true,
  };
}

function isPublishable(coordinate: number): boolean {
  return Math.abs(coordinate) <= MAX_LIVE_DRAG_COORDINATE;
}

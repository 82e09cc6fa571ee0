/** Prepares a group of new nodes and edges that a tool inserts together. */

import { normalizeBoardNode } from '../../../shared/board/content/storedForm.ts';
import { type Rect, unionOf } from '../../../shared/board/geometry/rects.ts';
import type { BoardEdge, BoardNode, Point, Size } from '../../../shared/board/model.ts';
import { findFreeNodePosition } from '../../../shared/board/nodes/placement.ts';
import { sizeOf } from '../canvas/scene.ts';

export interface InsertedNodes {
  nodes: readonly BoardNode[];
  edges: readonly BoardEdge[];
  /**
   * If the caller names none, these are the ids of all inserted nodes in their sorted order.
   */
  focusNodeIds: readonly string[];
}

/** Sorts nodes along their edges, starting with nodes that have no incoming edge. */
export function orderNodesByEdges(nodes: readonly BoardNode[], edges: readonly BoardEdge[]): readonly BoardNode[] {
  if (!edges.length) return nodes;
  const nodesById = new Map(nodes.map((node) => [node.id, node]));
  const targets = new Set(edges.map(({ target }) => target));
  const beginnings = edges.filter(({ source }) => !targets.has(source)).map(({ source }) => source);
  // The set below keeps the first occurrence of each id. For the edges b→c and a→b, the only
  // beginning is a, so the list a, b, c, a, b, … becomes a, b, c. Nodes without edges come last,
  // through the keys. In a pure cycle there is no beginning, and the order of the edges decides.
  const order = [...beginnings, ...edges.flatMap(({ source, target }) => [source, target]), ...nodesById.keys()];
  // Drops ids that edges mention but that are not among the given nodes.
  return [...new Set(order)].flatMap((id) => nodesById.get(id) ?? []);
}

/** Moves the group to a free place without changing its layout. */
export function prepareInsertedNodes(
  { nodes, edges = [], focusNodeIds = [] }: { nodes: readonly BoardNode[] } & Partial<InsertedNodes>,
  { existingNodes }: { existingNodes: readonly BoardNode[] },
): InsertedNodes {
  if (!nodes.length) return { nodes: [], edges, focusNodeIds };
  const ordered = orderNodesByEdges(nodes, edges).map(normalizeBoardNode);
  // Nodes with a parent are positioned relative to it. They move along with it, so they must
  // neither count for the area nor be shifted themselves.
  const roots = ordered.filter(({ parentId }) => !parentId);
  const area = unionOf(roots.map((node) => ({ ...node.position, ...sizeOf(node) })));
  // Frames are no obstacles, so the group may land on top of one.
  const obstacles = existingNodes.filter(({ type, parentId }) => type !== 'frameNode' && !parentId);
  const free = area && findFreeNodePosition(area, obstacles, area.width, area.height);
  // All roots move by the same distance, which keeps the layout: if the area starts at x 100 and
  // the free place at x 340, each moves by 240. Without any root there is no area, and nothing
  // moves.
  const travel = area && free ? { x: free.x - area.x, y: free.y - area.y } : { x: 0, y: 0 };
  return {
    nodes: ordered.map((node) => (node.parentId ? node : { ...node, position: plus(node.position, travel) })),
    edges,
    focusNodeIds: focusNodeIds.length ? focusNodeIds : ordered.map(({ id }) => id),
  };
}

/** Returns the bounds of items whose positions are offsets from `origin`. */
export function boundsOfPlacedItems(items: readonly { offset: Point; size: Size }[], origin: Point): Rect {
  const rects = items.map(({ offset, size }) => ({ ...plus(origin, offset), ...size }));
  // An empty list gives a rectangle without size at the origin.
  return unionOf(rects) ?? { ...origin, width: 0, height: 0 };
}

function plus(first: Point, second: Point): Point {
  return { x: first.x + second.x, y: first.y + second.y };
}

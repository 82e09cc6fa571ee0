/** Nodes inside frames. Their positions are relative to the frame, and frames must not contain themselves. */

import { cloneBoardValue } from '../content/plainValues.ts';
import type { BoardNode, Point, RecordPatch } from '../model.ts';

export type NodesById = ReadonlyMap<string, BoardNode>;

/** Returns the position of the node on the board. */
export function boardPositionOf(node: BoardNode, nodesById: NodesById): Point {
  let { x, y } = node.position;
  for (const parent of parentsOf(node, nodesById)) {
    x += parent.position.x;
    y += parent.position.y;
  }
  return { x, y };
}

/** Returns the parents of the node, starting with the nearest one. Stops if the parents form a cycle. */
export function parentsOf(node: BoardNode, nodesById: NodesById): BoardNode[] {
  const parents = new Set<BoardNode>();
  let parent = parentOf(node, nodesById);
  while (parent && parent !== node && !parents.has(parent)) {
    parents.add(parent);
    parent = parentOf(parent, nodesById);
  }
  return [...parents];
}

/** Moves nodes into a frame, or onto the board if `parentId` is null, without changing their position on screen. */
export function reparentPatches(
  nodes: readonly BoardNode[],
  nodeIds: readonly string[],
  parentId: string | null,
): RecordPatch[] {
  const nodesById = new Map(nodes.map((node) => [node.id, node]));
  const parent = parentId === null ? undefined : nodesById.get(parentId);
  const origin = parent ? boardPositionOf(parent, nodesById) : { x: 0, y: 0 };
  const blocked = new Set(parent ? [parent.id, ...parentsOf(parent, nodesById).map(({ id }) => id)] : []);
  return nodeIds.flatMap((id): RecordPatch[] => {
    const node = nodesById.get(id);
    if (!node || blocked.has(id) || node.parentId === parent?.id) return [];
    const { x, y } = boardPositionOf(node, nodesById);
    const position = { x: x - origin.x, y: y - origin.y };
    return [parent ? { id, set: { position, parentId: parent.id } } : { id, set: { position }, remove: ['parentId'] }];
  });
}

/**
 * Repairs the parents of nodes after conflicting edits, for example if two people moved two frames into each other at
 * the same time. A node whose parent no longer exists is moved to the board. In a cycle, this is the first node in
 * board order. Everybody who has the same nodes gets the same result.
 */
export function repairParents(nodes: readonly BoardNode[]): readonly BoardNode[] {
  if (!nodes.some(({ parentId }) => parentId)) return nodes;
  const nodesById = new Map(nodes.map((node) => [node.id, node]));
  const lost = nodes.filter(({ parentId }) => parentId && !nodesById.has(parentId));
  const freed = new Set([...lost, ...firstOfCycles(nodes, nodesById)]);
  if (freed.size === 0) return nodes;
  return nodes.map((node) => {
    if (!freed.has(node)) return node;
    const { parentId: _, ...fields } = node;
    return cloneBoardValue(fields) as BoardNode;
  });
}

/** Visits every node only once. Frames of somebody else can be nested thousands of levels deep. */
function firstOfCycles(nodes: readonly BoardNode[], nodesById: NodesById): BoardNode[] {
  const places = new Map(nodes.map((node, place) => [node, place]));
  const visits = new Map<BoardNode, BoardNode>();
  return nodes.flatMap((start) => {
    let node: BoardNode | undefined = start;
    for (; node && !visits.has(node); node = parentOf(node, nodesById)) visits.set(node, start);
    if (!node || visits.get(node) !== start) return [];
    const cycle = [node, ...parentsOf(node, nodesById)];
    return cycle.reduce((first, other) => (Number(places.get(other)) < Number(places.get(first)) ? other : first));
  });
}

export function isInsideItself(node: BoardNode, nodesById: NodesById): boolean {
  const outermost = parentsOf(node, nodesById).at(-1) ?? node;
  return outermost.parentId === node.id;
}

function parentOf({ parentId }: BoardNode, nodesById: NodesById): BoardNode | undefined {
  return parentId ? nodesById.get(parentId) : undefined;
}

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
  const parents: BoardNode[] = [];
  let parent = node.parentId ? nodesById.get(node.parentId) : undefined;
  while (parent && parent !== node && !parents.includes(parent)) {
    parents.push(parent);
    parent = parent.parentId ? nodesById.get(parent.parentId) : undefined;
  }
  return parents;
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
  let healed: BoardNode[] | null = null;
  for (const [index, node] of nodes.entries()) {
    if (!node.parentId || (nodesById.has(node.parentId) && !isInsideItself(node, nodesById))) continue;
    const { parentId: _, ...fields } = node;
    const freed = cloneBoardValue(fields) as BoardNode;
    nodesById.set(node.id, freed);
    healed ??= [...nodes];
    healed[index] = freed;
  }
  return healed ?? nodes;
}

export function isInsideItself(node: BoardNode, nodesById: NodesById): boolean {
  const outermost = parentsOf(node, nodesById).at(-1) ?? node;
  return outermost.parentId === node.id;
}

/** Nodes inside frames: their positions are relative to the frame, and every road outwards must end on the board. */

import { cloneBoardValue } from '../content/plainValues.ts';
import type { BoardNode, Point, RecordPatch } from '../model.ts';

export type NodesById = ReadonlyMap<string, BoardNode>;

/** Where the node stands on the board itself. */
export function boardPositionOf(node: BoardNode, nodesById: NodesById): Point {
  let { x, y } = node.position;
  for (const parent of parentsOf(node, nodesById)) {
    x += parent.position.x;
    y += parent.position.y;
  }
  return { x, y };
}

/** From the nearest parent outwards. A ring of parents ends where it would begin again. */
export function parentsOf(node: BoardNode, nodesById: NodesById): BoardNode[] {
  const parents: BoardNode[] = [];
  let parent = node.parentId ? nodesById.get(node.parentId) : undefined;
  while (parent && parent !== node && !parents.includes(parent)) {
    parents.push(parent);
    parent = parent.parentId ? nodesById.get(parent.parentId) : undefined;
  }
  return parents;
}

/** Puts nodes into a frame, or with null onto the board itself, without moving them on the screen. */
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
 * Two people can remove a frame and fill it, or put two frames into each other, at the same moment. The node whose
 * parent is lost then stands on the board itself; in a ring the first node in board order does. Everyone who holds the
 * same nodes mends them alike.
 */
export function healParents(nodes: readonly BoardNode[]): readonly BoardNode[] {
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

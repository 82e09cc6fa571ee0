/**
 * Repairs conflicts between edits that are valid on their own. For example, one person deletes a node while another
 * connects an edge to it, or both restore the same node. The validation would reject the merged document, so it has to
 * be repaired first. All clients repair it in the same way, so separate repairs can be merged again.
 */
import * as Y from 'yjs';
import { isSameValue } from '../content/plainValues.ts';
import type { BoardContent, BoardNode, Point } from '../model.ts';
import { boardPositionOf, repairParents } from '../nodes/nodeTree.ts';
import { COLLECTIONS, type CollectionTypes, type DocumentTypes } from './documentLayout.ts';
import { deleteFromOrder, writeChangeSet } from './documentWriting.ts';

/**
 * Repairs the document and returns the ids whose position in the order has changed. Must be called inside a
 * transaction.
 */
export function repairMergedDocument({ collections }: DocumentTypes): ReadonlySet<string> {
  removeOrphanEdges(collections.edges, collections.nodes);
  const mendedIds = new Set(COLLECTIONS.flatMap(({ key }) => mendOrder(collections[key])));
  detachLostNodes(collections.nodes);
  return mendedIds;
}

/** A node that this window has added to a frame, while somebody else deleted the frame. */
interface FreedNode {
  frameId: string;
  /** Its place on the board. */
  place: Point;
}

/** By node id. */
export type FreedNodes = Map<string, FreedNode>;

/**
 * Keeps nodes where this window shows them if somebody else has deleted their frame. Positions are relative to the frame,
 * so without this, a node that was added to the frame meanwhile would jump to another part of the board. The merged
 * document no longer contains the frame, but `own`, the content of this window before the merge, does. Must be called
 * inside a transaction, after `repairMergedDocument`.
 */
export function keepPlacesOfFreedNodes(
  { collections }: DocumentTypes,
  changedIds: ReadonlySet<string>,
  own: BoardContent,
  freed: FreedNodes = new Map(),
): void {
  const { records } = collections.nodes;
  const deletedIds = new Set([...changedIds].filter((id) => !records.has(id)));
  if (!deletedIds.size) return;
  const ownNodes = new Map(own.nodes.map((node) => [node.id, node]));
  const patches = own.nodes.flatMap((node) => {
    const record = node.parentId && deletedIds.has(node.parentId) ? records.get(node.id) : undefined;
    if (!record || record.has('parentId')) return [];
    const [merged, place] = [record.toJSON().position, boardPositionOf(node, ownNodes)];
    // Whoever deleted the frame has already moved the nodes that were in it. A simultaneous drag in one direction replaces
    // only one of the two coordinates.
    const relative = (['x', 'y'] as const).filter((axis) => merged[axis] === node.position[axis]);
    if (relative.length === 2) freed.set(node.id, { frameId: String(node.parentId), place });
    return [{ id: node.id, patch: { position: Object.fromEntries(relative.map((axis) => [axis, place[axis]])) } }];
  });
  writeChangeSet(collections.nodes, { upsert: [], patches, deleteIds: [] });
}

/**
 * Returns nodes to their frame when its deletion is undone. That only returns those that were in the frame when it was
 * deleted, so the others would no longer move with it. Must be called inside a transaction.
 */
export function returnToRestoredFrames({ collections }: DocumentTypes, freed: FreedNodes): void {
  const { records } = collections.nodes;
  const returning = [...freed].filter(([id, { frameId }]) => records.has(frameId) || !records.has(id));
  if (!returning.length) return;
  const nodes = new Map([...records].map(([id, record]) => [id, record.toJSON() as BoardNode]));
  const patches = returning.flatMap(([id, { frameId, place }]) => {
    freed.delete(id);
    const [node, frame] = [nodes.get(id), nodes.get(frameId)];
    // Otherwise, somebody has moved it since.
    const isInPlace = node && !node.parentId && isSameValue(node.position, place);
    if (!isInPlace || !frame) return [];
    const { x, y } = boardPositionOf(frame, nodes);
    return [{ id, patch: { parentId: frameId, position: { x: place.x - x, y: place.y - y } } }];
  });
  writeChangeSet(collections.nodes, { upsert: [], patches, deleteIds: [] });
}

function removeOrphanEdges(edges: CollectionTypes, nodes: CollectionTypes): void {
  const orphans = [...edges.records.entries()].filter(([, edge]) => {
    const ends = edge instanceof Y.Map ? [edge.get('source'), edge.get('target')] : [];
    return ends.some((id) => typeof id === 'string' && !nodes.records.has(id));
  });
  for (const [id] of orphans) edges.records.delete(id);
  deleteFromOrder(edges.order, new Set(orphans.map(([id]) => id)));
}

/** Removes nodes from frames that no longer exist or that are inside their own content. */
function detachLostNodes({ records, order }: CollectionTypes): void {
  const nodes = order.toArray().map((id) => {
    const record: unknown = records.get(id);
    const parentId = record instanceof Y.Map ? record.get('parentId') : null;
    return { ...PLACELESS, id, ...(typeof parentId === 'string' && { parentId }) };
  });
  const healed = repairParents(nodes);
  for (const [index, { id, parentId }] of nodes.entries()) {
    if (parentId !== healed[index]?.parentId) records.get(id)?.delete('parentId');
  }
}

const PLACELESS = { type: '', position: { x: 0, y: 0 }, data: {} };

/** If a record is listed several times, keeps the first entry. Adds missing records at the end. */
function mendOrder({ records, order }: CollectionTypes): string[] {
  const placed = new Set<string>();
  const superfluous: number[] = [];
  const mended: string[] = [];
  for (const [index, id] of order.toArray().entries()) {
    if (records.has(id) && !placed.has(id)) placed.add(id);
    else superfluous.push(index);
  }
  for (const index of superfluous.reverse()) {
    mended.push(order.get(index));
    order.delete(index);
  }
  const homeless = [...records.keys()].filter((id) => !placed.has(id)).sort();
  if (homeless.length) order.push(homeless);
  return [...mended, ...homeless];
}

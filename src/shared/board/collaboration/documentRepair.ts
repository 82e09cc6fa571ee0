/**
 * Repairs conflicts between edits that are valid on their own. For example, one person deletes a node while another
 * connects an edge to it, or both restore the same node. The validation would reject the merged document, so it has to
 * be repaired first. All clients repair it in the same way, so separate repairs can be merged again.
 */
import * as Y from 'yjs';
import { repairParents } from '../nodes/nodeTree.ts';
import { COLLECTIONS, type CollectionTypes, type DocumentTypes } from './documentLayout.ts';
import { deleteFromOrder } from './documentWriting.ts';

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

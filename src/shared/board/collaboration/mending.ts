/**
 * Sound edits of two people can meet in a document that neither would have written: one removes a node while the other
 * ties an edge to it, or both put back the same node. The contract refuses such a document, so whoever merges an update
 * mends it first. Everyone mends alike, and what two have mended separately merges again.
 */
import * as Y from 'yjs';
import { healParents } from '../nodes/nodeTree.ts';
import { COLLECTIONS, type CollectionTypes, type DocumentTypes } from './documentLayout.ts';
import { deleteFromOrder } from './documentWriting.ts';

/** Returns the ids whose place in the order was mended. Call it inside a transaction. */
export function mendMergedDocument({ collections }: DocumentTypes): ReadonlySet<string> {
  removeOrphanEdges(collections.edges, collections.nodes);
  const mendedIds = new Set(COLLECTIONS.flatMap(({ key }) => mendOrder(collections[key])));
  freeLostNodes(collections.nodes);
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

/** A frame that is gone, or that stands inside its own content, holds nothing. */
function freeLostNodes({ records, order }: CollectionTypes): void {
  const nodes = order.toArray().map((id) => {
    const record: unknown = records.get(id);
    const parentId = record instanceof Y.Map ? record.get('parentId') : null;
    return { ...PLACELESS, id, ...(typeof parentId === 'string' && { parentId }) };
  });
  const healed = healParents(nodes);
  for (const [index, { id, parentId }] of nodes.entries()) {
    if (parentId !== healed[index]?.parentId) records.get(id)?.delete('parentId');
  }
}

const PLACELESS = { type: '', position: { x: 0, y: 0 }, data: {} };

/** Of several places the first stays; a record without a place goes to the end. */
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

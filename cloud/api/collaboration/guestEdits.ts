/** Removes what guests may not add from their edits. */
import * as Y from 'yjs';
import { documentTypes } from '../../../src/shared/board/collaboration/documentLayout.ts';
import { documentOfCard } from '../../../src/shared/board/collaboration/documentTrial.ts';
import { writeChangeSet } from '../../../src/shared/board/collaboration/documentWriting.ts';
import { picturesIn, picturesInFields } from './storedDocuments.ts';

/** What guests may add, because the board has shown it before. */
interface KnownFiles {
  documents: ReadonlySet<string>;
  named: ReadonlySet<string>;
  shown: ReadonlySet<string>;
}

/**
 * Returns the update without new nodes that contain other pictures or documents. A guest adds such a node again by undoing
 * or redoing a step after a member has removed it. If the update was rejected, the guest would lose all edits that it
 * contains, for example everything that was written offline. `document` is the board before the update.
 */
export function withoutForeignNodes(document: Y.Doc, update: Uint8Array, known: KnownFiles): Uint8Array {
  const copy = new Y.Doc();
  for (const part of [Y.encodeStateAsUpdate(document), update]) Y.applyUpdate(copy, part);
  const { records } = documentTypes(document).collections.nodes;
  const { nodes } = documentTypes(copy).collections;
  const foreign = [...nodes.records].filter(([id, node]) => !records.has(id) && !isKnown(node, known));
  const deleteIds = foreign.map(([id]) => id);
  copy.transact(() => writeChangeSet(nodes, { upsert: [], patches: [], deleteIds }));
  // Yjs has deleted the content of these nodes, but the result still replaces the whole update.
  const remaining = Y.encodeStateAsUpdate(copy, Y.encodeStateVector(document));
  copy.destroy();
  return remaining;
}

function isKnown(node: unknown, { documents, named, shown }: KnownFiles): boolean {
  const card = documentOfCard(node);
  const content: unknown = node instanceof Y.Map ? node.toJSON() : node;
  const pictures = picturesIn(Buffer.from(JSON.stringify(content)));
  const isDocumentKnown = !card || documents.has(card.id);
  return (
    isDocumentKnown && pictures.isSubsetOf(named) && pictures.intersection(picturesInFields(content)).isSubsetOf(shown)
  );
}

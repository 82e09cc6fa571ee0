/** Removes what guests may not add from their edits. */
import * as Y from 'yjs';
import { documentTypes } from '../../../src/shared/board/collaboration/documentLayout.ts';
import { documentOfCard } from '../../../src/shared/board/collaboration/documentTrial.ts';
import { writeChangeSet } from '../../../src/shared/board/collaboration/documentWriting.ts';
import { loadablePicturesIn } from './guestPictures.ts';
import { picturesIn, picturesInFields } from './storedDocuments.ts';

/** The documents and pictures in nodes. */
export interface FilesOfNodes {
  documents: Set<string>;
  /** All ids of pictures, including those in texts. */
  named: Set<string>;
  /** Pictures in the fields that programs read to show them. */
  shown: Set<string>;
  /** Pictures that guests can load. */
  loadable: Set<string>;
}

export function filesOf(nodes: readonly unknown[]): FilesOfNodes {
  const content = nodes.map((node) => (node instanceof Y.Map ? (node.toJSON() as unknown) : node));
  const named = picturesIn(Buffer.from(JSON.stringify(content)));
  const documents = new Set(nodes.flatMap((node) => documentOfCard(node)?.id ?? []));
  return {
    documents,
    named,
    shown: named.intersection(picturesInFields(content)),
    loadable: named.intersection(loadablePicturesIn(content)),
  };
}

export function withFiles(files: FilesOfNodes, more: FilesOfNodes): FilesOfNodes {
  return {
    documents: files.documents.union(more.documents),
    named: files.named.union(more.named),
    shown: files.shown.union(more.shown),
    loadable: files.loadable.union(more.loadable),
  };
}

/**
 * Returns the update without new nodes that contain other pictures or documents. A guest adds such a node again by undoing
 * or redoing a step after a member has removed it. If the update was rejected, the guest would lose all edits that it
 * contains, for example everything that was written offline. `document` is the board before the update.
 */
export function withoutForeignNodes(document: Y.Doc, update: Uint8Array, known: FilesOfNodes): Uint8Array {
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

function isKnown(node: unknown, known: FilesOfNodes): boolean {
  const files = filesOf([node]);
  return (['documents', 'named', 'shown', 'loadable'] as const).every((kind) => files[kind].isSubsetOf(known[kind]));
}

/**
 * Holds every change of a shared document to the contract before anybody else sees it. Moves and typing come many times
 * a second, so they are tried on a copy of the document and only the records that they touch are read.
 */
import * as Y from 'yjs';
import {
  type CollaborationDocumentBaseline,
  previewBoardCollaborationUpdate,
} from '../../../src/shared/board/collaboration/boardCollaborationDocumentContract.ts';
import { COLLECTIONS, documentTypes } from '../../../src/shared/board/collaboration/documentLayout.ts';
import { watchDocument } from '../../../src/shared/board/collaboration/documentReading.ts';
import { readSharedRecord } from '../../../src/shared/board/collaboration/documentValidation.ts';
import { watchSelection } from '../../../src/shared/board/collaboration/selectionRules.ts';

/** Fields that tie a record to others: what they name may be gone by now. */
const TIES: ReadonlySet<unknown> = new Set(['parentId', 'source', 'target']);
/** Larger changes are left to the contract, which also knows how large a document may grow. */
const MAX_EDIT_BYTES = 256 * 1024;

/** For a document that is sound. Throws the contract's refusal. */
export function createChangeCheck(document: Y.Doc, boardId: string): (update: Uint8Array) => void {
  let copy: Y.Doc | null = null;
  const drop = () => {
    copy?.destroy();
    copy = null;
  };
  document.on('update', (update: Uint8Array) => copy && Y.applyUpdate(copy, update));
  document.on('destroy', drop);

  return (update) => {
    if (!copy) {
      copy = new Y.Doc();
      Y.applyUpdate(copy, Y.encodeStateAsUpdate(document));
    }
    if (update.length <= MAX_EDIT_BYTES && isPlainEdit(copy, update, document, boardId)) return;
    drop();
    const current = { currentBaseline: baselineOf(document), mend: true };
    const preview = previewBoardCollaborationUpdate(document, update, { boardId }, current);
    // Now the document is mended itself, and its copy has to follow that.
    if (preview.repair) preview.document.destroy();
    else copy = preview.document;
  };
}

/** What a sound document is compared by; an empty one has nothing to be compared with. */
function baselineOf(document: Y.Doc): CollaborationDocumentBaseline | undefined {
  const { metadata, collections } = documentTypes(document);
  if (!metadata.size) return undefined;
  const { nodes, edges, flowStrokes } = collections;
  return {
    metadata: {
      documentSchemaVersion: metadata.get('documentSchemaVersion'),
      documentId: metadata.get('documentId'),
      boardId: metadata.get('boardId'),
      boardSnapshotSchemaVersion: metadata.get('boardSnapshotSchemaVersion'),
    },
    orders: { nodes: nodes.order.toArray(), edges: edges.order.toArray(), flowStrokes: flowStrokes.order.toArray() },
  };
}

/** Whether it only writes fields of records that are there already, and soundly. The copy has taken it then. */
function isPlainEdit(copy: Y.Doc, update: Uint8Array, current: Y.Doc, boardId: string): boolean {
  const types = documentTypes(copy);
  const changes = watchDocument(types);
  const selection = watchSelection(copy);
  let isPlain = true;
  const look = (_update: Uint8Array, _origin: unknown, _document: Y.Doc, { changed }: Y.Transaction) => {
    isPlain = [...changed].every(([type, fields]) => type._item && ![...fields].some((field) => TIES.has(field)));
  };
  copy.on('update', look);
  try {
    const news = Y.diffUpdate(update, Y.encodeStateVector(copy));
    Y.applyUpdate(copy, update);
    if (!isPlain || copy.store.pendingStructs || copy.store.pendingDs) return false;
    for (const descriptor of COLLECTIONS) {
      const { records } = types.collections[descriptor.key];
      for (const id of changes.records[descriptor.key]) readSharedRecord(descriptor, records.get(id), id, boardId);
    }
    selection.assertAllowed(news, current);
    return true;
  } catch {
    return false; // the contract says which rule was broken
  } finally {
    copy.off('update', look);
    selection.stop();
    changes.stop();
  }
}

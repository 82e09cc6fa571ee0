/*
 * Tests the fast check of document updates against the full preview, and covers cases where
 * updates are incomplete or come from a replaced document. Each test creates a valid document,
 * copies its state into a second Yjs document that plays another client, edits there and passes
 * the encoded result to a trial. The trial doesn't write to the document it was created for, so a
 * test has to apply an accepted update itself if later checks build on it.
 */
import { describe, expect, it } from 'vitest';
import * as Y from 'yjs';
import { toBoardContent } from '../content/storedForm.ts';
import { previewBoardCollaborationUpdate } from './boardCollaborationDocumentContract.ts';
import { documentTypes } from './documentLayout.ts';
import { createDocumentTrial } from './documentTrial.ts';
import { createBoardCollaborationDocument } from './documentWriting.ts';

const boardId = 'board_a';
/**
 * Fits the pattern for document ids, also after the first "0b" has been replaced by "1b", which
 * gives the tests a second valid id.
 */
const documentId = 'board_collab_0b9c6d9e-6f1c-4c58-9c1c-0b9c6d9e6f1c';
const node = (id: string) => ({ id, type: 'noteNode', position: { x: 0, y: 0 }, data: {} });
/**
 * Only the record itself becomes a shared map. Nested values such as `position` and `data` stay
 * plain objects.
 */
const record = (fields: object) => new Y.Map(Object.entries(fields));

type Types = ReturnType<typeof documentTypes>;
/**
 * The document is passed as well for edits outside of the known types.
 */
type Edit = (types: Types, document: Y.Doc) => void;

/**
 * Each edit starts from the nodes a and b, in this order, and the edge e from a to b. The keys are
 * the test titles.
 */
const EDITS: Record<string, Edit> = {
  'a move': ({ collections }) => collections.nodes.records.get('a')?.set('position', { x: 5, y: 5 }),
  'a new node': ({ collections: { nodes } }) => {
    nodes.records.set('c', record(node('c')));
    nodes.order.push(['c']);
  },
  'a node that leaves its edge behind': ({ collections: { nodes } }) => {
    // The edge e still points to b, so the repair has to remove it. Index 1 is the place of b in
    // the order.
    nodes.records.delete('b');
    nodes.order.delete(1);
  },
  'a record that is no shared map': ({ collections }) => collections.nodes.records.set('a', node('a') as never),
  // This key is also compared by name below: only this edit may be reported as a change of the
  // planning.
  planning: ({ planning }) => planning.set('notes', { text: 'soon' }),
  'other metadata': ({ metadata }) => metadata.set('objectAnalysis', { a: 1 }),
  'a selection': ({ collections }) => collections.nodes.records.get('a')?.set('selected', true),
  'a node of another board': ({ collections }) => collections.nodes.records.get('a')?.set('boardId', 'board_b'),
  'another order': ({ collections: { nodes } }) => {
    // Moves a from the front to the end, so the order becomes b, a.
    nodes.order.delete(0);
    nodes.order.push(['a']);
  },
  'a number that is none': ({ planning }) => planning.set('notes', { days: Number.NaN }),
  'an unknown type': (_types, document) => document.getMap('extra').set('a', 1),
  'an activity': ({ collections }) => collections.edges.activity.set('a', 1),
  'another document id': ({ metadata }) => metadata.set('documentId', documentId.replace('0b', '1b')),
};

describe('gives the same result as the full validation', () => {
  it.each(Object.entries(EDITS))('%s', (name, edit) => {
    const content = toBoardContent({ nodes: [node('a'), node('b')], edges: [{ id: 'e', source: 'a', target: 'b' }] });
    const document = createBoardCollaborationDocument({ boardId, documentId, content });
    const other = new Y.Doc();
    Y.applyUpdate(other, Y.encodeStateAsUpdate(document));
    // Must be taken before the edit. The update then carries what the edit wrote instead of the
    // whole content.
    const before = Y.encodeStateVector(other);
    other.transact(() => edit(documentTypes(other), other));
    const update = Y.encodeStateAsUpdate(other, before);
    const expected = { boardId, expectedDocumentId: documentId };
    // Turns either check into a comparable result: the error code, or the content after the update
    // and its repair. The repairs themselves aren't compared, since their bytes can differ
    // although they lead to the same content.
    const judge = (look: () => { changed: boolean; repair: Uint8Array | null }) => {
      try {
        const { changed, repair } = look();
        const next = new Y.Doc();
        // The repair comes last because it builds on the merged update. It is null if nothing had
        // to be repaired.
        for (const part of [Y.encodeStateAsUpdate(document), update, repair]) if (part) Y.applyUpdate(next, part);
        return { changed, body: next.toJSON() };
      } catch (error) {
        return (error as { code?: string }).code;
      }
    };
    const trial = createDocumentTrial(document);
    const judged = judge(() => trial.check(update, expected));
    expect(judged).toEqual(judge(() => previewBoardCollaborationUpdate(document, update, expected, { mend: true })));
    // An error without a code gives undefined on both sides, which would count as equal above.
    expect(judged).toBeDefined();
    // A rejected edit gives a string here, and checking it again would only throw.
    if (typeof judged !== 'object') return;
    // Needs a new trial: the copy in the first one may already contain the update and would then
    // report no change.
    expect(createDocumentTrial(document).check(update, expected).changesPlanning).toBe(name === 'planning');
  });
});

// The metadata makes the full validation run.
it.each([false, true])('lists the image documents that an edit adds to nodes (with metadata: %s)', (hasMetadata) => {
  const pictureOf = (id: string, docId: string) => ({ ...node(id), data: { imageDocRef: { docId, saveId: 's' } } });
  const nodes = [pictureOf('a', 'known'), pictureOf('b', 'old'), node('c')];
  const document = createBoardCollaborationDocument({ boardId, documentId, content: toBoardContent({ nodes }) });
  const other = new Y.Doc();
  Y.applyUpdate(other, Y.encodeStateAsUpdate(document));
  const { collections, metadata } = documentTypes(other);
  const { records } = collections.nodes;
  const dataOf = (id: string) => records.get(id)?.get('data') as Y.Map<unknown>;
  other.transact(() => {
    // Moves a but keeps its image document, so "known" must not be listed.
    records.get('a')?.set('position', { x: 5, y: 5 });
    dataOf('b').set('imageDocRef', { docId: 'new', saveId: 's' });
    dataOf('b').set('imageDocSource', { docId: 'old', boardId });
    // A source without an `imageDocRef` adds no image document, so c must not be listed either.
    dataOf('c').set('imageDocSource', { docId: 'copied' });
    // In the full validation, all nodes are compared instead of only the changed ones. The result
    // must be the same.
    if (hasMetadata) metadata.set('objectAnalysis', { a: 1 });
  });
  const { imageDocuments } = createDocumentTrial(document).check(Y.encodeStateAsUpdate(other), { boardId });
  expect(imageDocuments).toEqual([{ id: 'new', sourceId: 'old', sourceBoardId: boardId }]);
});

it('rejects an edit whose predecessor is missing and accepts it afterwards', () => {
  const document = createBoardCollaborationDocument({
    boardId,
    documentId,
    content: toBoardContent({ nodes: [node('a')] }),
  });
  const author = new Y.Doc();
  Y.applyUpdate(author, Y.encodeStateAsUpdate(document));
  const updates: Uint8Array[] = [];
  // Each `set` below runs in its own transaction, so this collects two updates, and the second
  // builds on the first.
  author.on('update', (update: Uint8Array) => updates.push(update));
  for (const x of [1, 2]) documentTypes(author).collections.nodes.records.get('a')?.set('position', { x, y: 0 });
  const trial = createDocumentTrial(document);
  const [first, second] = updates as [Uint8Array, Uint8Array];
  // Yjs would hold the second update back until the first arrives. The trial drops its copy when
  // it throws, so nothing is left waiting in it for the next check.
  expect(() => trial.check(second, { boardId })).toThrow('board_collaboration_update_invalid');
  for (const update of [first, second]) {
    expect(trial.check(update, { boardId })).toMatchObject({ changed: true });
    // The trial's copy receives this update again through its listener, which changes nothing.
    Y.applyUpdate(document, update);
  }
  // The document already contains this update, so nothing is written.
  expect(trial.check(second, { boardId })).toMatchObject({ changed: false });
});

it('rejects edits of a document that was replaced when sharing ended and started again', () => {
  const documentOf = (id: string, nodes: string[]) =>
    createBoardCollaborationDocument({ boardId, documentId: id, content: toBoardContent({ nodes: nodes.map(node) }) });
  // Same board, but created separately: the documents share no history, and each has its own id.
  const documents = [documentOf(documentId, ['a', 'b']), documentOf(documentId.replace('0b', '1b'), ['a', 'c'])];
  // Yjs keeps the same id in both directions, so only one of them changes the id.
  for (const [document, old] of [documents, documents.toReversed()] as [Y.Doc, Y.Doc][]) {
    // Sends the whole state of the old document, like a client that reconnects after sharing was
    // restarted.
    const check = () => createDocumentTrial(document).check(Y.encodeStateAsUpdate(old), { boardId });
    expect(check).toThrow('board_collaboration_metadata_mismatch');
  }
});

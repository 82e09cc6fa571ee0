/*
 * Checks which board documents and Yjs updates are accepted, and with which exact error code the
 * others are refused. A case describes its change as an `Edit`: `edited` runs it on a fresh
 * document to test the whole state, while `updateOf` runs it on a copy of a document and returns
 * only the resulting update. `refusalOf` turns a thrown error into its code, so that accepted and
 * refused cases can share one table, where null stands for accepted. The last tests cover what a
 * preview reports besides a refusal: an unchanged state, the durable document and a repair.
 */
import { describe, expect, it } from 'vitest';
import * as Y from 'yjs';
import { codeOf } from '../../errors/codedError.ts';
import { BOARD_ID, board, edge, node } from '../testBoards.ts';
import {
  createBoardCollaborationDocumentBaseline,
  decodeBoardCollaborationDocument,
  encodeBoardCollaborationDocument,
  previewBoardCollaborationUpdate,
  readBoardCollaborationDurableDocument,
} from './boardCollaborationDocumentContract.ts';
import { documentTypes, parseBoardCollaborationDocumentName, type RecordMap } from './documentLayout.ts';
import { validateBoardCollaborationDocument } from './documentValidation.ts';
import { createBoardCollaborationDocument } from './documentWriting.ts';

/**
 * Tests derive a second well-formed id from this one by replacing its first `3f` with `4f`, so
 * that part has to stay.
 */
const DOCUMENT_ID = 'board_collab_3f2c8a52-8d5e-4b1a-9c3d-0123456789ab';
/**
 * Three nodes and one edge give the record count of 4 that is expected below. The edits also rely
 * on the order a, b, c.
 */
const content = board({ nodes: [node('a'), node('b'), node('c')], edges: [edge('ab', 'a', 'b')] });
/**
 * Builds a new document on every call, because the edits change it in place.
 */
const create = () => createBoardCollaborationDocument({ boardId: BOARD_ID, documentId: DOCUMENT_ID, content });
const expected = { boardId: BOARD_ID };

type Edit = (types: ReturnType<typeof documentTypes>, document: Y.Doc) => void;

function edited(edit: Edit): Y.Doc {
  const document = create();
  document.transact(() => edit(documentTypes(document), document));
  return document;
}

/**
 * Returns null if nothing is thrown, so a case without a refusal can be compared in the same way
 * as one with a code.
 */
function refusalOf(run: () => unknown): string | null {
  try {
    run();
    return null;
  } catch (error) {
    return codeOf(error);
  }
}

/**
 * Wraps a string in `depth` lists: `nested(2)` is `[['leaf']]`, and `nested(0)` is just `'leaf'`.
 */
const nested = (depth: number): unknown => (depth ? [nested(depth - 1)] : 'leaf');
/**
 * An unknown id is skipped silently, so a misspelled one would test an unchanged document.
 */
const setOn =
  (id: string, field: string, value: unknown): Edit =>
  ({ collections }) =>
    void collections.nodes.records.get(id)?.set(field, value);

it.each<[string, Edit, string | null]>([
  ['a valid document', () => {}, null],
  ['a foreign top-level type', (_, document) => void document.getMap('more').set('a', 1), 'top_level_types_invalid'],
  [
    'an entry in the activity list',
    ({ collections }) => void collections.edges.activity.set('a', 1),
    'edge_activity_forbidden',
  ],
  ['a node listed twice', ({ collections }) => collections.nodes.order.push(['a']), 'duplicate_node_order_id'],
  ['a listed id without a node', ({ collections }) => collections.nodes.order.push(['x']), 'missing_node_order_record'],
  ['a node that is not listed', ({ collections }) => collections.nodes.order.delete(0), 'incomplete_node_order'],
  [
    'an edge without a target',
    ({ collections }) => void collections.edges.records.get('ab')?.set('target', 'x'),
    'orphan_edge',
  ],
  ['a node of another board', setOn('a', 'data', { sourceBoardId: 'other' }), 'node_board_mismatch'],
  ['a node without a board id', setOn('a', 'boardId', null), null],
  ['a document uploaded for another node', setOn('a', 'type', 'documentFileNode'), 'invalid_node_record'],
  ['a node stored under another id', setOn('a', 'id', 'b'), 'invalid_node_record'],
  ['a field with 99 nested lists', setOn('a', 'more', nested(99)), null],
  ['a field with 100 nested lists', setOn('a', 'more', nested(100)), 'node_record_too_deep'],
  ['planning without number', ({ planning }) => void planning.set('at', Number.NaN), 'planning_at_invalid'],
  [
    'a string instead of a list',
    ({ metadata }) => void metadata.set('globalReferences', 'x'),
    'static_metadata_invalid',
  ],
  [
    'another schema version',
    ({ metadata }) => void metadata.set('documentSchemaVersion', 2),
    'document_schema_invalid',
  ],
  ['an additional field', ({ metadata }) => void metadata.set('more', 1), 'metadata_fields_invalid'],
  [
    'a stroke of another board',
    ({ collections: { flowStrokes } }) => {
      // Unlike a node, whose foreign `sourceBoardId` is refused above, a stroke that names another
      // board is accepted.
      flowStrokes.records.set('s', new Y.Map(Object.entries({ id: 's', boardId: 'other' })) as RecordMap);
      flowStrokes.order.push(['s']);
    },
    null,
  ],
])('validates %s', (_case, edit, code) => {
  const refusal = refusalOf(() => validateBoardCollaborationDocument(edited(edit), expected));
  // A null code stays null here instead of becoming part of a string, so the case then requires
  // that nothing was thrown.
  expect(refusal).toBe(code && `board_collaboration_${code}`);
});

it('reads a document from its bytes and rejects other input', () => {
  const { stateBytes } = encodeBoardCollaborationDocument(create(), expected);
  const { contract } = decodeBoardCollaborationDocument(stateBytes, expected);
  expect(contract).toMatchObject({ documentId: DOCUMENT_ID, recordCount: 4, records: { nodes: content.nodes } });
  // Spreading gives a plain array with the same numbers, which is refused because of its type. The
  // empty `Uint8Array` below has the right type and is refused because of its size.
  expect(refusalOf(() => decodeBoardCollaborationDocument([...stateBytes], expected))).toBe(
    'board_collaboration_state_bytes_invalid',
  );
  expect(refusalOf(() => decodeBoardCollaborationDocument(new Uint8Array(), expected))).toBe(
    'board_collaboration_state_size_invalid',
  );
  const foreign = { boardId: BOARD_ID, expectedDocumentId: DOCUMENT_ID.replace('3f', '4f') };
  expect(refusalOf(() => decodeBoardCollaborationDocument(stateBytes, foreign))).toBe(
    'board_collaboration_document_id_mismatch',
  );
});

it('uses everything after the prefix of a document name as the board id', () => {
  // Only the first colon separates the prefix; later ones belong to the id.
  expect(parseBoardCollaborationDocumentName('board:b1:canvas:cv1_b1')).toBe('b1:canvas:cv1_b1');
  expect(refusalOf(() => parseBoardCollaborationDocumentName('board: b1'))).toBe(
    'board_collaboration_board_id_invalid',
  );
  // The prefix is case-sensitive. A wrong one has its own `reason` instead of the default one of
  // `contractError`.
  expect(() => parseBoardCollaborationDocumentName('Board:b1')).toThrow(
    expect.objectContaining({ reason: 'collaboration-access-denied' }),
  );
});

describe('updates', () => {
  /** Returns the update of a client that edits a copy of the document. */
  function updateOf(current: Y.Doc, edit: Edit): Uint8Array {
    const peer = new Y.Doc();
    Y.applyUpdate(peer, Y.encodeStateAsUpdate(current));
    // Has to be taken before the edit, so that the update carries the newly written items and not
    // the whole document.
    const before = Y.encodeStateVector(peer);
    peer.transact(() => edit(documentTypes(peer), peer));
    return Y.encodeStateAsUpdate(peer, before);
  }
  const withOldSelection = () => edited(setOn('a', 'selected', true));
  const replaceRecord: Edit = ({ collections }) => {
    collections.nodes.records.set('a', new Y.Map(Object.entries(node('a'))) as RecordMap);
  };
  // Turns a, b, c into c, a, b without touching the records. Inserting first would shift the
  // positions, and `delete(2)` would then remove b.
  const move: Edit = ({ collections: { nodes } }) => {
    nodes.order.delete(2);
    nodes.order.insert(0, ['c']);
  };
  // The edge ab starts at a, so it has to go too. Both a and ab are first in their lists, hence
  // the index 0.
  const remove: Edit = ({ collections: { nodes, edges } }) => {
    nodes.records.delete('a');
    nodes.order.delete(0);
    edges.records.delete('ab');
    edges.order.delete(0);
  };
  const selection = 'renderer_selection_forbidden';

  it.each<[string, Y.Doc, Edit, string | null]>([
    ['a new field', create(), setOn('a', 'zIndex', 1), null],
    ['a new selection', create(), setOn('a', 'selected', true), selection],
    ['the same selection written again', withOldSelection(), setOn('a', 'selected', true), selection],
    [
      'an old selection that is removed',
      withOldSelection(),
      ({ collections }) => collections.nodes.records.get('a')?.delete('selected'),
      null,
    ],
    ['a selected record replaced', withOldSelection(), replaceRecord, selection],
    ['a selected record removed', withOldSelection(), remove, null],
    [
      'a selection that is written and removed again',
      create(),
      ({ collections }, document) => {
        // With garbage collection, Yjs would drop the deleted value at the end of the transaction,
        // and the update would no longer contain the selection.
        document.gc = false;
        collections.nodes.records.get('a')?.set('selected', true);
        collections.nodes.records.get('a')?.delete('selected');
      },
      selection,
    ],
    ['two nodes in a different order', create(), move, 'order_mismatch'],
    [
      'another document id',
      create(),
      ({ metadata }) => void metadata.set('documentId', DOCUMENT_ID.replace('3f', '4f')),
      'metadata_mismatch',
    ],
  ])('checks an update with %s', (_case, current, edit, code) => {
    const before = Y.encodeStateAsUpdate(current);
    const update = updateOf(current, edit);
    const refusal = refusalOf(() => {
      const preview = previewBoardCollaborationUpdate(current, update, expected);
      expect(preview.changed).toBe(true);
    });
    expect(refusal).toBe(code && `board_collaboration_${code}`);
    // A preview must leave the current document untouched, whether it accepts the update or
    // refuses it.
    expect(Y.encodeStateAsUpdate(current)).toEqual(before);
  });

  it('does not repeat validation that the caller has already done', () => {
    const current = create();
    const currentBaseline = createBoardCollaborationDocumentBaseline(
      validateBoardCollaborationDocument(current, expected),
    );
    const known = { currentStateBytes: Y.encodeStateAsUpdate(current), currentBaseline };
    expect(refusalOf(() => previewBoardCollaborationUpdate(current, updateOf(current, move), expected, known))).toBe(
      'board_collaboration_order_mismatch',
    );
    // The document already contains its own full state, so applying it changes nothing and no
    // contract is returned.
    const again = previewBoardCollaborationUpdate(current, known.currentStateBytes, expected);
    expect(again).toMatchObject({ changed: false });
    expect(again.durable.contract).toBeUndefined();
    expect(readBoardCollaborationDurableDocument(again.durable)).toBe(again.durable);
    // A copy with the same fields is refused, so callers have to pass on the very object that the
    // preview returned.
    expect(refusalOf(() => readBoardCollaborationDurableDocument({ ...again.durable }))).toBe(
      'board_collaboration_durable_document_unsealed',
    );
  });

  it('repairs conflicts between two valid edits', () => {
    const current = create();
    // Created before the removal is applied, so this client still sees a and can connect c to it.
    // Each edit is valid alone, but together they leave an edge without its target.
    const tie = updateOf(current, ({ collections: { edges } }) => {
      edges.records.set('bc', new Y.Map(Object.entries(edge('bc', 'c', 'a'))) as RecordMap);
      edges.order.push(['bc']);
    });
    Y.applyUpdate(current, updateOf(current, remove));
    expect(refusalOf(() => previewBoardCollaborationUpdate(current, tie, expected))).toBe(
      'board_collaboration_orphan_edge',
    );
    const preview = previewBoardCollaborationUpdate(current, tie, expected, { mend: true });
    expect(preview.durable.contract?.records.edges).toEqual([]);
    Y.applyUpdate(current, tie);
    Y.applyUpdate(current, preview.repair as Uint8Array);
    // Only the nodes b and c remain: the removal deleted a and ab, and the repair dropped bc.
    expect(validateBoardCollaborationDocument(current, expected).recordCount).toBe(2);
  });
});

/*
 * Tests how several windows edit one shared Yjs board through collaboration bindings. Windows open
 * the same encoded state, commit commands to their own document, and exchange the resulting
 * updates by hand, so that a test decides who learns what and when. After the exchange, the tests
 * compare the bindings' snapshots, which must contain the edits of all people, with each typed
 * word present exactly once. Two tests use random action sequences; the others replay one fixed
 * conflict, often with fixed client ids, because these decide which simultaneous value Yjs keeps.
 * The last tests cover rejected commands, undo and redo lists, and documents that may not be
 * applied or opened.
 */
import * as fc from 'fast-check';
import { expect, it, vi } from 'vitest';
import * as Y from 'yjs';
import type { BoardCommand, BoardContent } from '../model.ts';
import { normalizeTable } from '../table/tableModel.ts';
import { BOARD_ID, board, commands, edge, fullBoard, node } from '../testBoards.ts';
import {
  applyRemoteUpdate,
  type CollaborationBinding,
  createCollaborationBinding,
  disposeCollaborationBinding,
  REMOTE_ORIGIN,
} from './collaborationBinding.ts';
import {
  commitCollaborationEnvelope,
  commitPlanningChange,
  redoCollaborationStep,
  undoCollaborationStep,
} from './collaborationCommits.ts';
import { documentTypes } from './documentLayout.ts';
import { readBoardDocument } from './documentReading.ts';
import { validateBoardCollaborationDocument } from './documentValidation.ts';
import { createBoardCollaborationDocument } from './documentWriting.ts';

const documentId = 'board_collab_3f2c8a52-8d5e-4b1a-9c3d-0123456789ab';
/**
 * Windows that exchange updates must be opened from the same returned bytes. Two calls with equal
 * content create unrelated Yjs histories, which would not merge as one board.
 */
const stateOf = (content: BoardContent) =>
  Y.encodeStateAsUpdate(createBoardCollaborationDocument({ boardId: BOARD_ID, documentId, content }));
const open = (state: Uint8Array) => createCollaborationBinding({ boardId: BOARD_ID, documentId, state });
const commit = (binding: CollaborationBinding, ...envelope: BoardCommand[]) =>
  commitCollaborationEnvelope(binding, { boardId: BOARD_ID, commands: envelope });
/**
 * The cast lets tests pass partial nested objects. A patch is merged into the node: `{ position: {
 * x: 5 } }` leaves `y` as it was.
 */
const patch = (id: string, set: object): BoardCommand => ({
  commandId: `patch-${id}`,
  type: 'nodes.patch',
  patches: [{ id, set: set as never }],
});

/** A window that collects its updates in an outbox instead of sending them. */
function openWindow(state: Uint8Array) {
  const binding = open(state);
  const outbox: Uint8Array[] = [];
  // Incoming updates are skipped, otherwise windows would send each other's edits back and forth.
  // Undo steps and anything that the binding itself writes in response to an incoming update do
  // land here, and several tests depend on passing those on.
  binding.doc.on('update', (update: Uint8Array, origin: unknown) => {
    if (origin !== REMOTE_ORIGIN) outbox.push(update);
  });
  return { binding, outbox };
}

it('keeps all windows equal and valid when they exchange random edits in any order', async () => {
  // `nat(2)` picks window 0, 1 or 2. The weights make 4 of 9 actions edits, 2 undo steps and 3
  // deliveries, so windows usually diverge for a while before they hear from each other.
  const action = fc.oneof(
    { weight: 4, arbitrary: fc.record({ window: fc.nat(2), edit: commands }) },
    { weight: 2, arbitrary: fc.record({ window: fc.nat(2), undo: fc.constant(true) }) },
    { weight: 3, arbitrary: fc.record({ window: fc.nat(2), send: fc.nat(2) }) },
  );
  await fc.assert(
    fc.property(fc.array(action, { maxLength: 16 }), (actions) => {
      const state = stateOf(fullBoard);
      const windows = [0, 1, 2].map(() => openWindow(state));
      const deliver = (from: number, to: number) => {
        // Sends the whole document instead of the outbox. Yjs ignores what the receiver already
        // has, so a delivery can be repeated, skipped or come late without leaving a gap.
        const bytes = Y.encodeStateAsUpdate(windows[from]!.binding.doc);
        if (from !== to) applyRemoteUpdate(windows[to]!.binding, bytes);
      };
      for (const { window, ...what } of actions) {
        const { binding } = windows[window]!;
        if ('edit' in what) commit(binding, ...what.edit);
        else if ('send' in what) deliver(window, what.send);
        else undoCollaborationStep(binding);
      }
      // If two windows repaired the document at the same time, a second round may be needed.
      for (let round = 0; round < 3; round += 1) {
        for (const from of [0, 1, 2]) for (const to of [0, 1, 2]) deliver(from, to);
      }
      const [first, ...others] = windows.map(({ binding }) => binding);
      validateBoardCollaborationDocument(first!.doc, { boardId: BOARD_ID });
      // The binding's snapshot must equal a fresh reading of its document. Comparing only the
      // snapshots with each other would miss an error that all windows make in the same way.
      expect(readBoardDocument(first!.types)).toEqual(first!.snapshot);
      for (const other of others) expect(other.snapshot).toEqual(first!.snapshot);
    }),
    { numRuns: 150 },
  );
});

it('keeps the changes of two people to the same node', () => {
  const state = stateOf(board({ nodes: [node('a', { data: { label: 'x' } })] }));
  const [mine, theirs] = [openWindow(state), openWindow(state)];
  commit(mine.binding, patch('a', { data: { label: 'mine' } }));
  commit(theirs.binding, patch('a', { data: { color: 'red' }, position: { x: 5 } }));
  for (const update of theirs.outbox) applyRemoteUpdate(mine.binding, update);
  expect(mine.binding.snapshot.nodes).toEqual([
    node('a', { data: { label: 'mine', color: 'red' }, position: { x: 5, y: 0 } }),
  ]);
  // The undo takes back only the label of this window. The color comes from the other person and
  // stays, and nothing is skipped, because nobody else has changed the label since.
  expect(undoCollaborationStep(mine.binding)).toMatchObject({ skipped: [] });
  expect(mine.binding.snapshot.nodes[0]?.data).toEqual({ label: 'x', color: 'red' });
  expect(redoCollaborationStep(mine.binding)?.content.nodes[0]?.data).toEqual({ label: 'mine', color: 'red' });
});

it('keeps every letter when three people type in the same text', async () => {
  const action = fc.record({ window: fc.nat(2), what: fc.constantFrom('type', 'type', 'send', 'receive') });
  await fc.assert(
    fc.property(fc.array(action, { minLength: 20, maxLength: 80 }), (actions) => {
      const state = stateOf(board({ nodes: [node('a', { data: { textHtml: '0. 1. 2.' } })] }));
      // Each window types only behind its own number, so the expected text doesn't depend on the
      // order of delivery. `received` counts how many entries of `server` the window has already
      // applied.
      const windows = [0, 1, 2].map((number) => ({ ...openWindow(state), number, typed: '', received: 0 }));
      const server: Uint8Array[] = [];
      const textIn = ({ binding }: (typeof windows)[number]) => String(binding.snapshot.nodes[0]?.data.textHtml);
      const act = { type, send, receive };
      function type(window: (typeof windows)[number]) {
        const letter = String.fromCharCode(97 + (window.typed.length % 26));
        // If window 1 has typed "ab", this replaces "1ab." with "1abc.". If a letter was lost or
        // doubled before, the search text isn't found, the new letter is never written, and the
        // final comparison fails.
        const [before, after] = [`${window.number}${window.typed}.`, `${window.number}${window.typed}${letter}.`];
        window.typed += letter;
        commit(window.binding, patch('a', { data: { textHtml: textIn(window).replace(before, after) } }));
      }
      function send({ outbox }: (typeof windows)[number]) {
        server.push(...outbox.splice(0));
      }
      function receive(window: (typeof windows)[number]) {
        // The list also contains the window's own updates. Applying them again changes nothing, so
        // they needn't be filtered out.
        for (const update of server.slice(window.received)) applyRemoteUpdate(window.binding, update);
        window.received = server.length;
      }
      for (const { window, what } of actions) act[what](windows[window]!);
      // Receiving can make a binding write a merged text, which fills its outbox again. Therefore
      // a single round isn't enough: the loop ends only when all outboxes are empty and each
      // window has read the whole list.
      while (windows.some(({ outbox, received }) => outbox.length || received < server.length)) {
        for (const window of windows) receive(window);
        for (const window of windows) send(window);
      }
      const all = windows.map(({ number, typed }) => `${number}${typed}.`).join(' ');
      expect(windows.map(textIn)).toEqual([all, all, all]);
    }),
  );
});

it.each([1, 2])('merges offline edits with the text of somebody who has left (client id %d)', (clientID) => {
  const state = stateOf(board({ nodes: [node('a', { data: { textHtml: 'sofa' } })] }));
  const [mine, theirs] = [openWindow(state), openWindow(state)];
  // Yjs keeps the value of the larger client id.
  mine.binding.doc.clientID = clientID;
  // Gives the other window the remaining id of 1 and 2. The text of this window wins in one run
  // and loses in the other, and the merged result must be the same.
  theirs.binding.doc.clientID = 3 - clientID;
  for (const textHtml of ['r sofa', 're sofa', 'red sofa']) commit(mine.binding, patch('a', { data: { textHtml } }));
  for (const textHtml of ['sofa of', 'sofa of oak']) commit(theirs.binding, patch('a', { data: { textHtml } }));
  const merged = applyRemoteUpdate(mine.binding, Y.encodeStateAsUpdate(theirs.binding.doc), { isReconnected: true });
  expect(merged.nodes[0]?.data.textHtml).toBe('red sofa of oak');
  // The outbox now contains the three commits and also what this window wrote while merging. The
  // other window must arrive at the same board from these alone.
  applyRemoteUpdate(theirs.binding, Y.mergeUpdates(mine.outbox));
  expect(theirs.binding.snapshot).toEqual(merged);
});

it('leaves the words of others to them after an undo that removes a field of the same node', () => {
  const state = stateOf(board({ nodes: [node('a', { data: { textHtml: 'sofa' } })] }));
  const [mine, first, second] = [openWindow(state), openWindow(state), openWindow(state)];
  // The ids become 1, 2 and 3, so the simultaneous text of `second` wins over those of `mine` and
  // `first`.
  for (const [index, { binding }] of [mine, first, second].entries()) binding.doc.clientID = index + 1;
  commit(second.binding, patch('a', { data: { textHtml: 'sofa of oak' } }));
  commit(mine.binding, patch('a', { data: { textHtml: 'big sofa' } }));
  applyRemoteUpdate(first.binding, Y.mergeUpdates(mine.outbox));
  commit(first.binding, patch('a', { data: { textHtml: 'big red sofa' } }));
  applyRemoteUpdate(mine.binding, Y.mergeUpdates(first.outbox));
  commit(mine.binding, patch('a', { data: { label: 'new' } }));
  undoCollaborationStep(mine.binding);
  const merged = applyRemoteUpdate(mine.binding, Y.mergeUpdates(second.outbox));
  // "red" is missing on purpose. This window puts back only its own "big"; the word of `first` is
  // left to that window, since it would appear twice if both added it. The undo of the label must
  // not make this window treat the whole text as its own.
  expect(merged.nodes[0]?.data).toEqual({ textHtml: 'big sofa of oak' });
});

const table = (text: string) => normalizeTable({ rows: 1, columns: 1, cells: [{ text }] });

it.each([
  ['text', 200, (text: string) => ({ textHtml: text })],
  ['table', 10, (text: string) => ({ table: table(text) })],
])('adds a long %s only once if somebody has typed a lot since the connection broke', (_, repeats, dataOf) => {
  const set = (text: string) => patch('a', { data: dataOf(text) });
  const state = stateOf(board({ nodes: [node('a', { data: dataOf('') as never })] }));
  const [mine, theirs] = [openWindow(state), openWindow(state)];
  // Commits one letter at a time, like real typing. `from` must be the beginning of `to`, because
  // only its length is used. For the text case, the 200 repeats of 11 characters make 2200
  // commits.
  const type = (from: string, to: string) => {
    for (let end = from.length + 1; end <= to.length; end += 1) commit(mine.binding, set(to.slice(0, end)));
  };
  const more = ' and a lamp'.repeat(repeats);
  type('', 'an oak table');
  applyRemoteUpdate(theirs.binding, Y.mergeUpdates(mine.outbox));
  type('an oak table', `an oak table${more}`);
  // The other window knows only "an oak table" at this point, so its text competes with everything
  // typed since. The client ids are random here: the result must be right whichever text wins.
  commit(theirs.binding, set('an old oak table'));
  const merged = applyRemoteUpdate(mine.binding, Y.mergeUpdates(theirs.outbox), { isReconnected: true });
  expect(merged.nodes[0]?.data).toEqual(dataOf(`an old oak table${more}`));
});

it('opens the edits that were saved right before a crash, without those of others that they contain', () => {
  const content = board({ nodes: [node('a', { data: { textHtml: 'sofa' } })] });
  const state = stateOf(content);
  const [mine, theirs] = [openWindow(state), openWindow(state)];
  mine.binding.doc.clientID = 2;
  theirs.binding.doc.clientID = 1;
  commit(mine.binding, patch('a', { data: { textHtml: 'sofa of oak' } }));
  // The copy is taken before "red sofa" arrives, so it contains only the words of this window.
  const copy = Y.encodeStateAsUpdate(mine.binding.doc);
  commit(theirs.binding, patch('a', { data: { textHtml: 'red sofa' } }));
  applyRemoteUpdate(mine.binding, Y.mergeUpdates(theirs.outbox), { isReconnected: true });
  const reopened = open(copy);
  // Tells the reopened binding what the board was like without the unsaved edits. The difference,
  // " of oak", is in the copy as well as in the outbox, but may appear only once in the result.
  reopened.texts.noteUnsaved(reopened.types, reopened.snapshot, content);
  const opened = applyRemoteUpdate(reopened, Y.mergeUpdates(mine.outbox));
  expect(opened.nodes[0]?.data.textHtml).toBe('red sofa of oak');
});

it.each([
  ['a styled text', { fontSize: 16, color: 'black' }],
  ['a text without a style', undefined],
])('keeps the size and the color that two people choose for %s at the same time', (_, textStyle) => {
  const state = stateOf(board({ nodes: [node('a', { data: { textHtml: 'sofa', ...(textStyle && { textStyle }) } })] }));
  const [mine, theirs] = [openWindow(state), openWindow(state)];
  commit(mine.binding, patch('a', { data: { textStyle: { ...textStyle, fontSize: 24 } } }));
  commit(theirs.binding, patch('a', { data: { textStyle: { ...textStyle, color: 'red' } } }));
  // Emptying both outboxes first separates the edits from the reactions: whatever is in them after
  // the next two loops was written while merging, and is exchanged afterwards. In the case without
  // a style, both windows create the style object at the same time, so one whole object would
  // otherwise replace the other.
  const [sent, received] = [mine, theirs].map(({ outbox }) => outbox.splice(0));
  for (const update of received ?? []) applyRemoteUpdate(mine.binding, update);
  for (const update of sent ?? []) applyRemoteUpdate(theirs.binding, update);
  for (const update of mine.outbox) applyRemoteUpdate(theirs.binding, update);
  for (const update of theirs.outbox) applyRemoteUpdate(mine.binding, update);
  const both = { fontSize: 24, color: 'red' };
  expect([mine, theirs].map(({ binding }) => binding.snapshot.nodes[0]?.data.textStyle)).toEqual([both, both]);
});

it('keeps a text that replaced a simultaneous one while the connection broke', () => {
  const state = stateOf(board({ nodes: [node('a', { data: { textHtml: 'sofa' } })] }));
  const [mine, theirs] = [openWindow(state), openWindow(state)];
  mine.binding.doc.clientID = 2;
  theirs.binding.doc.clientID = 1;
  commit(mine.binding, patch('a', { data: { textHtml: 'red sofa' } }));
  commit(theirs.binding, patch('a', { data: { textHtml: 'sofa of oak' } }));
  // The server keeps only my text, and no longer knows what theirs was.
  const server = new Y.Doc();
  // This window has the larger client id, so its text wins on the server. A Yjs document discards
  // overwritten content by default, so the state sent back shows that a competing value existed,
  // but not its words. The window must not mistake this for a change to its own text.
  for (const update of [state, ...theirs.outbox, ...mine.outbox]) Y.applyUpdate(server, update);
  applyRemoteUpdate(mine.binding, Y.encodeStateAsUpdate(server), { isReconnected: true });
  expect(mine.binding.snapshot.nodes[0]?.data.textHtml).toBe('red sofa');
});

it.each([
  ['adds the last words of this window', 'red sofa', 'red sofa'],
  ['keeps words deleted that somebody else has deleted', 'sofa', 'sofa'],
])('%s to a text that is restored after its deletion', (_, corrected, restored) => {
  const state = stateOf(board({ nodes: [node('a', { data: { textHtml: 'sofa' } })] }));
  const [mine, theirs] = [openWindow(state), openWindow(state)];
  const send = (from: typeof mine, to: typeof mine) => {
    for (const update of from.outbox.splice(0)) applyRemoteUpdate(to.binding, update);
  };
  commit(mine.binding, patch('a', { data: { textHtml: 'red sofa' } }));
  // In the first case this is skipped, so the other window removes the node without ever having
  // seen "red". In the second case it has seen the word and deleted it, so the restored text must
  // stay without it.
  if (corrected !== 'red sofa') {
    send(mine, theirs);
    commit(theirs.binding, patch('a', { data: { textHtml: corrected } }));
    send(theirs, mine);
  }
  commit(theirs.binding, { commandId: 'remove', type: 'nodes.remove', ids: ['a'] });
  send(theirs, mine);
  send(mine, theirs);
  undoCollaborationStep(theirs.binding);
  send(theirs, mine);
  // Passes on what this window added to the restored text. Without this step, only one of the two
  // would show "red sofa" in the first case.
  send(mine, theirs);
  expect([mine, theirs].map(({ binding }) => binding.snapshot.nodes[0]?.data.textHtml)).toEqual([restored, restored]);
});

it('keeps each letter once if a deletion and the restored text arrive together', () => {
  const state = stateOf(board({ nodes: [node('a', { data: { textHtml: '' } })] }));
  const [mine, theirs] = [openWindow(state), openWindow(state)];
  for (const textHtml of ['o', 'ok']) commit(mine.binding, patch('a', { data: { textHtml } }));
  applyRemoteUpdate(theirs.binding, Y.mergeUpdates(mine.outbox));
  commit(theirs.binding, { commandId: 'remove', type: 'nodes.remove', ids: ['a'] });
  undoCollaborationStep(theirs.binding);
  commit(theirs.binding, patch('a', { data: { textHtml: 'ok for me' } }));
  // The removal, the restored node and the longer text arrive as one update. The window must
  // notice that its "ok" is already in the text, and not add it a second time.
  applyRemoteUpdate(mine.binding, Y.mergeUpdates(theirs.outbox));
  expect(mine.binding.snapshot.nodes[0]?.data.textHtml).toBe('ok for me');
});

it('writes nothing if one of three commands is rejected, and nothing twice', () => {
  const { binding, outbox } = openWindow(stateOf(fullBoard));
  const before = binding.snapshot;
  // The edge starts at the node from the first command but ends at one that doesn't exist. The
  // second command fails, so the valid first and third must have no effect either.
  const refused = commit(
    binding,
    { commandId: 'one', type: 'nodes.add', nodes: [node('new')] },
    { commandId: 'two', type: 'edges.add', edges: [edge('e', 'new', 'nowhere')] },
    { commandId: 'three', type: 'nodes.remove', ids: ['n1'] },
  );
  expect(refused).toEqual({ ok: false, reason: 'edge-orphan', commandId: 'two', snapshot: before });
  // The node already has this label. Such a commit succeeds, but creates neither an update nor an
  // undo step.
  expect(commit(binding, patch('n3', { data: { label: 'b' } }))).toMatchObject({ ok: true, changed: false });
  expect([outbox.length, binding.undoEntries.length]).toEqual([0, 0]);
});

it('restores many deleted nodes at their old places without reading the order for each of them', () => {
  const nodes = Array.from({ length: 100 }, (_, index) => node(`n${index}`));
  const { binding } = openWindow(stateOf(board({ nodes })));
  const ids = nodes.map(({ id }) => id);
  commit(binding, { commandId: 'remove', type: 'nodes.remove', ids: ids.filter((_, index) => index % 2 === 0) });
  const reads = vi.spyOn(Y.Array.prototype, 'toArray');
  undoCollaborationStep(binding);
  // The undo restores 50 nodes. Reading the order once for each would take at least 50 calls, so
  // the limit of 20 catches that and still leaves room for a fixed number of reads.
  expect(reads.mock.calls.length).toBeLessThan(20);
  reads.mockRestore();
  expect(binding.snapshot.nodes.map(({ id }) => id)).toEqual(ids);
});

it('undoes planning changes separately', () => {
  const { binding } = openWindow(stateOf(fullBoard));
  commit(binding, patch('n3', { zIndex: 2 }));
  undoCollaborationStep(binding);
  // The board already has this planning, so nothing changes and the redo step survives. The passed
  // object replaces the whole planning: the next call omits `label`, which is why the undo entry
  // lists that path, too.
  expect(commitPlanningChange(binding, { label: 1 })).toMatchObject({ changed: false });
  expect(binding.redoEntries).toHaveLength(1);
  expect(commitPlanningChange(binding, { ganttTasks: [{ id: 't' }] })).toMatchObject({ changed: true });
  expect([binding.undoEntries.length, binding.redoEntries.length]).toEqual([1, 0]);
  expect(binding.undoEntries[0]).toMatchObject({
    paths: [
      ['planning', 'label'],
      ['planning', 'ganttTasks'],
    ],
    conflicted: false,
  });
});

it('rejects an update that breaks the board and accepts the next one', () => {
  const { binding } = openWindow(stateOf(fullBoard));
  const peer = new Y.Doc();
  Y.applyUpdate(peer, Y.encodeStateAsUpdate(binding.doc));
  // Marks the state before the invalid change. Both updates below are encoded from here, so the
  // second one contains the rejected edit again, together with its correction.
  const sound = Y.encodeStateVector(peer);
  documentTypes(peer).collections.nodes.records.get('n3')?.set('boardId', 'another');
  const before = binding.snapshot;
  expect(() => applyRemoteUpdate(binding, Y.encodeStateAsUpdate(peer, sound))).toThrow(
    'board_collaboration_node_board_mismatch',
  );
  expect(binding.snapshot).toBe(before);
  documentTypes(peer).collections.nodes.records.get('n3')?.delete('boardId');
  documentTypes(peer).collections.nodes.records.get('n3')?.set('zIndex', 4);
  const after = applyRemoteUpdate(binding, Y.encodeStateAsUpdate(peer, sound));
  expect(after.nodes[2]).toMatchObject({ zIndex: 4 });
  // Compares by identity: nodes that an update doesn't touch keep their object. The same holds for
  // the entire snapshot after the rejected update above.
  expect(after.nodes[0]).toBe(before.nodes[0]);
  disposeCollaborationBinding(binding);
  // Disposing an object that has none of a binding's fields must not throw.
  disposeCollaborationBinding({});
});

it('does not open documents of another board or format', () => {
  const state = stateOf(fullBoard);
  expect(() => createCollaborationBinding({ boardId: 'other', state })).toThrow(
    'collaboration-document-board-mismatch',
  );
  // Changes the first "3f", which gives an id of the same form that differs from the one stored in
  // the document. The board id matches here, so only the document id can cause the error.
  const announced = documentId.replace('3f', '4f');
  expect(() => createCollaborationBinding({ boardId: BOARD_ID, documentId: announced, state })).toThrow(
    'collaboration-document-bootstrap-mismatch',
  );
});

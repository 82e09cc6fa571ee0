import { expect, it, onTestFinished, vi } from 'vitest';
import * as Y from 'yjs';
import {
  applyRemoteUpdate,
  createCollaborationBinding,
} from '../../../shared/board/collaboration/collaborationBinding.ts';
import { commitPlanningChange, mergeRowEdits } from '../../../shared/board/collaboration/collaborationCommits.ts';
import { documentTypes } from '../../../shared/board/collaboration/documentLayout.ts';
import { createBoardCollaborationDocument } from '../../../shared/board/collaboration/documentWriting.ts';
import { toBoardContent } from '../../../shared/board/content/storedForm.ts';
import type { BoardContent } from '../../../shared/board/model.ts';
import { board, node } from '../../../shared/board/testBoards.ts';
import type { EditDelivery } from './editDelivery.ts';
import { createSharedDocument } from './sharedDocument.ts';
import { createTestDisk } from './testDisk.ts';

/** `earlier` are the unsynced edits of a window that has crashed. */
function openDocument(state: Uint8Array, earlier: readonly Uint8Array[] = [], stored: BoardContent | null = null) {
  const updates = [...earlier];
  const disk = createTestDisk();
  const edits: Partial<EditDelivery> = {
    of: (documentId) => earlier.map((update, index) => ({ operationId: String(index), documentId, update })),
    isPending: () => updates.length > 0,
    add: (_documentId, update) => void updates.push(update),
    take: () => [],
    push: async () => {},
    drop: async () => {},
  };
  const shared = createSharedDocument({
    boardId: 'house',
    unsent: disk,
    edits: edits as EditDelivery,
    scope: () => 'read-write',
    onChange() {},
    onBroken() {},
  });
  shared.install(state, null, stored);
  const { binding } = shared;
  if (!binding) throw new Error('The document is not open.');
  return { shared, binding, updates, disk };
}

it('keeps what a colleague has undone while this window was offline with edits of its own', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const planned = (demolition: number, painting: number) => ({
    ganttTasks: [
      { id: 'demolition', days: demolition },
      { id: 'painting', days: painting },
    ],
  });
  const documentId = `board_collab_${crypto.randomUUID()}`;
  const content = toBoardContent({ planning: planned(1, 1) });
  const server = createBoardCollaborationDocument({ boardId: 'house', documentId, content });
  const { shared, binding, updates } = openDocument(Y.encodeStateAsUpdate(server));
  const plan = documentTypes(server).planning;

  commitPlanningChange(binding, planned(1, 2));
  for (const update of updates) Y.applyUpdate(server, update);
  plan.set('ganttTasks', planned(5, 2).ganttTasks);
  shared.take(Y.encodeStateAsUpdate(server));
  await vi.advanceTimersByTimeAsync(1_000);
  expect(binding.snapshot.planning).toEqual(planned(5, 2));
  plan.set('ganttTasks', planned(1, 2).ganttTasks);
  shared.reinstall(Y.encodeStateAsUpdate(server), documentId);
  expect(binding.snapshot.planning).toEqual(planned(1, 2));
});

it('sends only edits of this window to the new document after sharing was turned off and on', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const createServer = (text: string) => {
    const documentId = `board_collab_${crypto.randomUUID()}`;
    const content = board({ nodes: [node('sofa', { data: { text } })] });
    return {
      state: Y.encodeStateAsUpdate(createBoardCollaborationDocument({ boardId: 'house', documentId, content })),
      documentId,
    };
  };
  const { state } = createServer('grey');
  const { shared, binding } = openDocument(state);
  commitPlanningChange(binding, { title: 'mine' });

  const colleague = createCollaborationBinding({ boardId: 'house', state });
  mergeRowEdits(colleague, {
    base: colleague.snapshot,
    mine: board({ nodes: [node('sofa', { data: { text: 'dark' } }), node('lamp')] }),
  });
  shared.take(Y.encodeStateAsUpdate(colleague.doc));
  await vi.advanceTimersByTimeAsync(1_000);
  expect(binding.snapshot.nodes).toHaveLength(2);

  // Meanwhile, the colleague has changed the text again and deleted the lamp.
  const next = createServer('dark brown');
  shared.reinstall(next.state, next.documentId);
  expect(shared.binding?.snapshot).toMatchObject({
    nodes: [{ id: 'sofa', data: { text: 'dark brown' } }],
    planning: { title: 'mine' },
  });
});

it('keeps unsynced words that were merged with those of a colleague when sharing is turned off and on', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const written = (textHtml: string) => board({ nodes: [node('note', { data: { textHtml } })] });
  const createServer = (textHtml: string) => {
    const documentId = `board_collab_${crypto.randomUUID()}`;
    const document = createBoardCollaborationDocument({ boardId: 'house', documentId, content: written(textHtml) });
    return { state: Y.encodeStateAsUpdate(document), documentId };
  };
  const { state } = createServer('sofa');
  const { shared, binding } = openDocument(state);
  mergeRowEdits(binding, { base: binding.snapshot, mine: written('red sofa') });
  const colleague = createCollaborationBinding({ boardId: 'house', state });
  // The edit with the higher id replaces the other one, and the window whose edit was replaced merges both.
  colleague.doc.clientID = binding.doc.clientID + 1;
  mergeRowEdits(colleague, { base: colleague.snapshot, mine: written('sofa of oak') });
  shared.take(Y.encodeStateAsUpdate(colleague.doc));
  await vi.advanceTimersByTimeAsync(1_000);

  const next = createServer('sofa of oak');
  shared.reinstall(next.state, next.documentId);
  expect(shared.binding?.snapshot).toEqual(written('red sofa of oak'));
});

it.each<[string, own: (string | null)[], server: string | null, merged: string | null]>([
  ['merges unsynced words with newer ones of a colleague', ['red sofa'], 'sofa of oak', 'red sofa of oak'],
  ['does not repeat words that had arrived without a confirmation', ['a sofa', 'a red sofa'], 'a sofa', 'a red sofa'],
  ['keeps a deleted text in which a colleague has written since', [null], 'sofa of oak', 'sofa of oak'],
  ['deletes a text whose last words had arrived without a confirmation', ['red sofa', null], 'red sofa', null],
  ['keeps unsynced words in a text that a colleague has deleted', ['red sofa'], null, 'red sofa'],
])('%s when sharing is turned off and on', (_case, own, server, merged) => {
  const written = (textHtml: string | null) =>
    board({ nodes: textHtml === null ? [] : [node('note', { data: { textHtml } })] });
  const createServer = (textHtml: string | null) => {
    const documentId = `board_collab_${crypto.randomUUID()}`;
    const document = createBoardCollaborationDocument({ boardId: 'house', documentId, content: written(textHtml) });
    return { state: Y.encodeStateAsUpdate(document), documentId };
  };
  const { shared, binding } = openDocument(createServer('sofa').state);
  for (const textHtml of own) mergeRowEdits(binding, { base: binding.snapshot, mine: written(textHtml) });
  const next = createServer(server);
  shared.reinstall(next.state, next.documentId);
  expect(shared.binding?.snapshot).toEqual(written(merged));
});

it.each([-1, 1])(
  'merges words that were written offline right before a crash with those of a colleague (%i)',
  (order) => {
    const documentId = `board_collab_${crypto.randomUUID()}`;
    const written = (textHtml: string) => board({ nodes: [node('note', { data: { textHtml } })] });
    const state = Y.encodeStateAsUpdate(
      createBoardCollaborationDocument({ boardId: 'house', documentId, content: written('sofa') }),
    );
    const crashed = openDocument(state);
    mergeRowEdits(crashed.binding, { base: crashed.binding.snapshot, mine: written('red sofa') });
    const colleague = createCollaborationBinding({ boardId: 'house', state });
    // Yjs keeps the text of the higher id.
    colleague.doc.clientID = crashed.binding.doc.clientID + order;
    mergeRowEdits(colleague, { base: colleague.snapshot, mine: written('sofa of oak') });

    // The copy of the board on this computer is older than the last edit.
    const { shared, binding, updates } = openDocument(state, crashed.updates);
    shared.reinstall(Y.encodeStateAsUpdate(colleague.doc), documentId);
    applyRemoteUpdate(colleague, Y.mergeUpdates(updates));
    expect([binding.snapshot, colleague.snapshot]).toEqual([written('red sofa of oak'), written('red sofa of oak')]);
  },
);

it('does not restore a deleted text after a crash if the server had its last words', async () => {
  const documentId = `board_collab_${crypto.randomUUID()}`;
  const written = (textHtml: string, other: string) =>
    board({ nodes: [node('note', { data: { textHtml } }), node('other', { data: { textHtml: other } })] });
  const content = written('sofa', 'lamp');
  const state = Y.encodeStateAsUpdate(createBoardCollaborationDocument({ boardId: 'house', documentId, content }));
  const crashed = openDocument(state);
  mergeRowEdits(crashed.binding, { base: content, mine: written('red sofa', 'lamp') });
  await crashed.shared.keep();
  const colleague = createCollaborationBinding({ boardId: 'house', state });
  applyRemoteUpdate(colleague, Y.mergeUpdates(crashed.updates.splice(0)));
  crashed.shared.noteStored();
  mergeRowEdits(crashed.binding, { base: crashed.binding.snapshot, mine: written('red sofa', 'old lamp') });
  mergeRowEdits(colleague, {
    base: colleague.snapshot,
    mine: board({ nodes: [node('other', { data: { textHtml: 'lamp' } })] }),
  });

  const copy = await crashed.disk.readDocument();
  const { shared, binding } = openDocument(copy?.state ?? state, crashed.updates, copy?.stored);
  shared.reinstall(Y.encodeStateAsUpdate(colleague.doc), documentId);
  expect(binding.snapshot).toEqual(board({ nodes: [node('other', { data: { textHtml: 'old lamp' } })] }));
});

it('saves the copy again later if the disk was full', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const content = board({ nodes: [node('lamp')] });
  const documentId = `board_collab_${crypto.randomUUID()}`;
  const server = createBoardCollaborationDocument({ boardId: 'house', documentId, content });
  const { shared, disk } = openDocument(Y.encodeStateAsUpdate(server));
  vi.spyOn(disk, 'keepDocument').mockRejectedValueOnce(new Error('QuotaExceededError'));
  await shared.keep();
  expect(await disk.readDocument()).toBeNull();
  await vi.advanceTimersByTimeAsync(10_000);
  expect(await disk.readDocument()).not.toBeNull();
});

it.each([
  ['keeps', 'in which a colleague has written since', 'sofa of oak', ['note', 'lamp']],
  ['deletes', 'that a colleague has only moved since', 'sofa', ['lamp']],
])('%s a text that was deleted offline, %s', (_, _since, textHtml, ids) => {
  const documentId = `board_collab_${crypto.randomUUID()}`;
  const note = node('note', { data: { textHtml: 'sofa' } });
  const content = board({ nodes: [note, node('lamp')] });
  const server = createBoardCollaborationDocument({ boardId: 'house', documentId, content });
  const { shared, binding, updates } = openDocument(Y.encodeStateAsUpdate(server));
  const colleague = createCollaborationBinding({ boardId: 'house', state: Y.encodeStateAsUpdate(server) });

  mergeRowEdits(binding, { base: content, mine: board({ nodes: [node('lamp')] }) });
  const edited = { ...note, position: { x: 5, y: 5 }, data: { textHtml } };
  mergeRowEdits(colleague, { base: content, mine: board({ nodes: [edited, node('lamp')] }) });
  shared.reinstall(Y.encodeStateAsUpdate(colleague.doc), documentId);
  applyRemoteUpdate(colleague, Y.mergeUpdates(updates));
  expect(binding.snapshot.nodes.map(({ id }) => id)).toEqual(ids);
  expect(colleague.snapshot).toEqual(binding.snapshot);
  if (ids.includes('note')) expect(binding.snapshot.nodes[0]).toEqual(edited);
});

it.each([
  ['keeps', 'in which this window has written since', { textHtml: 'sofa of oak' }, ['lamp', 'rug', 'note']],
  ['deletes', 'that this window has only moved since', { textHtml: 'sofa' }, ['lamp', 'rug']],
])('%s a text that a colleague deleted while this window was offline, %s', (_, _since, data, ids) => {
  const documentId = `board_collab_${crypto.randomUUID()}`;
  const note = node('note', { parentId: 'frame', data: { textHtml: 'sofa' } });
  const content = board({ nodes: [node('frame'), note, node('lamp')] });
  const server = createBoardCollaborationDocument({ boardId: 'house', documentId, content });
  const { shared, binding, updates } = openDocument(Y.encodeStateAsUpdate(server));
  const colleague = createCollaborationBinding({ boardId: 'house', state: Y.encodeStateAsUpdate(server) });

  const edited = { ...note, position: { x: 5, y: 5 }, data };
  mergeRowEdits(binding, {
    base: content,
    mine: board({ nodes: [node('frame'), edited, node('lamp'), node('rug')] }),
  });
  mergeRowEdits(colleague, { base: content, mine: board({ nodes: [node('lamp')] }) });
  shared.reinstall(Y.encodeStateAsUpdate(colleague.doc), documentId);
  applyRemoteUpdate(colleague, Y.mergeUpdates(updates));
  expect(binding.snapshot.nodes.map(({ id }) => id)).toEqual(ids);
  expect(colleague.snapshot).toEqual(binding.snapshot);
  if (ids.includes('note')) expect(binding.snapshot.nodes[2]).toMatchObject({ position: { x: 5, y: 5 }, data });
});

it.each([
  ['one after the other', false],
  ['at the same time', true],
])(
  'keeps the words of two people who wrote offline in a text that a third one deleted, and reconnect %s',
  async (_, isSimultaneous) => {
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    const documentId = `board_collab_${crypto.randomUUID()}`;
    const written = (textHtml: string) => board({ nodes: [node('note', { data: { textHtml } })] });
    const server = createBoardCollaborationDocument({ boardId: 'house', documentId, content: written('sofa') });
    const people = ['red sofa', 'sofa of oak'].map((textHtml) => {
      const person = openDocument(Y.encodeStateAsUpdate(server));
      mergeRowEdits(person.binding, { base: person.binding.snapshot, mine: written(textHtml) });
      return person;
    });
    const third = createCollaborationBinding({ boardId: 'house', state: Y.encodeStateAsUpdate(server) });
    mergeRowEdits(third, { base: third.snapshot, mine: board({ nodes: [] }) });
    Y.applyUpdate(server, Y.encodeStateAsUpdate(third.doc));

    const deleted = Y.encodeStateAsUpdate(server);
    for (const { shared, updates } of people) {
      shared.reinstall(isSimultaneous ? deleted : Y.encodeStateAsUpdate(server), documentId);
      for (const update of updates) Y.applyUpdate(server, update);
    }
    for (let round = 0; round < 3; round += 1) {
      for (const { shared, updates } of people) {
        shared.take(Y.encodeStateAsUpdate(server));
        await vi.advanceTimersByTimeAsync(1_000);
        for (const update of updates) Y.applyUpdate(server, update);
      }
    }
    for (const { binding } of people) {
      const [note, ...others] = binding.snapshot.nodes;
      expect([note?.data.textHtml, others]).toEqual(['red sofa of oak', []]);
    }
  },
);

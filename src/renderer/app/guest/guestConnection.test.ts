/*
 * Runs connectGuest against a mocked provider, so each test plays the server itself: it applies
 * Yjs updates to the provider's document and calls the callbacks that the connection passed in. A
 * test first applies the board's state and then reports it as synced, because the board is created
 * from what the document holds at that moment. Later updates need the provider as their origin,
 * since the connection ignores changes with another one.
 */
import { expect, test, vi } from 'vitest';
import * as Y from 'yjs';
import {
  applyRemoteUpdate,
  createCollaborationBinding,
} from '../../../shared/board/collaboration/collaborationBinding.ts';
import { commitCollaborationEnvelope } from '../../../shared/board/collaboration/collaborationCommits.ts';
import { createBoardCollaborationDocument } from '../../../shared/board/collaboration/documentWriting.ts';
import { toBoardContent } from '../../../shared/board/content/storedForm.ts';
import type { BoardCommand } from '../../../shared/board/model.ts';
import { connectGuest, type GuestConnection, type GuestConnectionOptions } from './guestConnection.ts';

interface ProviderOptions {
  document: Y.Doc;
  onSynced(event: { state: boolean }): void;
  onUnsyncedChanges(event: { number: number }): void;
  onClose(event: { event: { code: number } }): void;
  onMessage(event: { message: object }): void;
}

/**
 * Vitest moves vi.mock above the file's constants, so the list that its factory uses is created
 * with vi.hoisted. Tests empty it with splice after connecting, so that a second connection in the
 * same test doesn't get the provider of the first.
 */
const providers = vi.hoisted((): { options: ProviderOptions }[] => []);
vi.mock('@hocuspocus/provider', () => ({
  HocuspocusProviderWebsocket: class {
    destroy() {}
  },
  HocuspocusProvider: class {
    readonly options: ProviderOptions;
    constructor(options: ProviderOptions) {
      this.options = options;
      providers.push(this);
    }
    attach() {}
    destroy() {}
  },
}));

const boardId = 'board_a';

/**
 * Encodes a board with one note. Two results with different document IDs stand for the same board
 * before and after sharing was restarted.
 */
function stateOf(documentId: string, text: string): Uint8Array {
  const nodes = [{ id: 'a', type: 'noteNode', position: { x: 0, y: 0 }, data: { text } }];
  return Y.encodeStateAsUpdate(
    createBoardCollaborationDocument({ boardId, documentId, content: toBoardContent({ nodes }) }),
  );
}

test('opens the link again if sharing ended and started again while the guest was offline', async () => {
  vi.stubGlobal('location', { origin: 'http://cloud' });
  const states = ['1', '2'].map((digit) =>
    stateOf(`board_collab_${digit}b9c6d9e-6f1c-4c58-9c1c-0b9c6d9e6f1c`, `version ${digit}`),
  );
  // Yjs keeps the same version in both directions, which is the outdated one in one of them.
  for (const [before, now] of [states, states.toReversed()] as [Uint8Array, Uint8Array][]) {
    const onEnded = vi.fn();
    const opened = { boardId, canvasId: 'cv1_board_a', guest: null, ticket: 'ticket' } as never;
    const connection = connectGuest({ opened, onReady: () => {}, onEnded });
    const [provider] = providers.splice(0);
    if (!provider) throw new Error('The guest has not connected.');
    const { document, onSynced } = provider.options;
    Y.applyUpdate(document, before, provider);
    onSynced({ state: true });
    expect(connection.binding.snapshot.nodes).toHaveLength(1);
    // The update writes another document ID, which ends the connection before the change reaches
    // the guest's board.
    Y.applyUpdate(document, now, provider);
    await vi.waitFor(() => expect(onEnded).toHaveBeenCalledOnce());
    connection.dispose();
  }
});

test('keeps edits that were not sent while sharing was restarted, and merges them into the new document', async () => {
  vi.stubGlobal('location', { origin: 'http://cloud' });
  const [first, second] = ['1', '2'].map((digit) =>
    stateOf(`board_collab_${digit}b9c6d9e-6f1c-4c58-9c1c-0b9c6d9e6f1c`, `version ${digit}`),
  ) as [Uint8Array, Uint8Array];
  const guest = { id: 'AAAAAAAAAAAAAAAAAAAAAA', name: 'Jun' };
  const opened = { boardId, canvasId: 'cv1_board_a', guest, ticket: 'ticket' } as never;
  const open = (state: Uint8Array, more: Partial<GuestConnectionOptions> = {}) => {
    const onEnded = vi.fn<GuestConnectionOptions['onEnded']>();
    const connection = connectGuest({ opened, onReady: () => {}, onEnded, ...more });
    const [provider] = providers.splice(0);
    if (!provider) throw new Error('The guest has not connected.');
    Y.applyUpdate(provider.options.document, state, provider);
    provider.options.onSynced({ state: true });
    return { connection, onEnded, provider };
  };
  // Edits the guest's board, not the provider's document. The connection remembers the board from
  // before the first unsent edit and passes the change on to that document.
  const move = (connection: GuestConnection, position: object) => {
    const patch = { type: 'nodes.patch', commandId: 'c', patches: [{ id: 'a', set: { position } }] };
    commitCollaborationEnvelope(connection.binding, { boardId, commands: [patch as BoardCommand] });
  };
  // If the first move was confirmed, the next board keeps the note at x 0 of the second document.
  // If not, the moves are carried over and the note ends at x 5, y 7.
  for (const isSent of [true, false]) {
    const { connection, onEnded, provider } = open(first);
    move(connection, { x: 5, y: 0 });
    // A count of 0 means that the server has everything, so the connection forgets the board from
    // before the move and has nothing left to carry over.
    if (isSent) provider.options.onUnsyncedChanges({ number: 0 });
    // A new connection counts as one change until both documents are the same.
    provider.options.onUnsyncedChanges({ number: 1 });
    Y.applyUpdate(provider.options.document, second, provider);
    await vi.waitFor(() => expect(onEnded).toHaveBeenCalledExactlyOnceWith({ hasLostEdits: false }));
    // The board stays visible while the link is being opened again.
    if (!isSent) move(connection, { x: 5, y: 7 });
    // This confirms only the outdated document. The connection has ended, so the count must not
    // discard the unsent moves.
    provider.options.onUnsyncedChanges({ number: 0 });
    // The result includes the move made after the end, because the board is read at this call,
    // before dispose gives it up.
    const unsentEdits = connection.readUnsentEdits();
    connection.dispose();

    const next = open(second, { unsentEdits });
    const [node] = next.connection.binding.snapshot.nodes;
    expect(node).toMatchObject({ position: isSent ? { x: 0, y: 0 } : { x: 5, y: 7 }, data: { text: 'version 2' } });
    next.connection.dispose();
  }
});

test('keeps unsent words of a guest that were merged with those of a colleague', async () => {
  vi.stubGlobal('location', { origin: 'http://cloud' });
  const note = { id: 'a', type: 'textNode', position: { x: 0, y: 0 }, data: { textHtml: 'sofa' } };
  const documentId = 'board_collab_1b9c6d9e-6f1c-4c58-9c1c-0b9c6d9e6f1c';
  const content = toBoardContent({ nodes: [note] });
  const state = Y.encodeStateAsUpdate(createBoardCollaborationDocument({ boardId, documentId, content }));
  const opened = { boardId, canvasId: 'cv1_board_a', guest: { id: 'A'.repeat(22), name: 'Jun' }, ticket: 't' } as never;
  const connection = connectGuest({ opened, onReady: () => {}, onEnded: () => {} });
  const [provider] = providers.splice(0);
  if (!provider) throw new Error('The guest has not connected.');
  const { document, onSynced } = provider.options;
  Y.applyUpdate(document, state, provider);
  onSynced({ state: true });

  const colleague = createCollaborationBinding({ boardId, state });
  // The edit with the higher id replaces the other one, and the window whose edit was replaced merges both.
  colleague.doc.clientID = connection.binding.doc.clientID + 1;
  const write = (binding: typeof colleague, textHtml: string) => {
    const patch = { type: 'nodes.patch', commandId: 'c', patches: [{ id: 'a', set: { data: { textHtml } } }] };
    commitCollaborationEnvelope(binding, { boardId, commands: [patch as BoardCommand] });
  };
  write(connection.binding, 'red sofa');
  write(colleague, 'sofa of oak');
  // Neither side has seen the other's words until now, so both edits start from 'sofa'.
  Y.applyUpdate(document, Y.encodeStateAsUpdate(colleague.doc), provider);
  const textOf = ({ nodes }: typeof content) => nodes[0]?.data.textHtml;
  await vi.waitFor(() => expect(textOf(connection.binding.snapshot)).toBe('red sofa of oak'));
  // The base takes in the colleague's words but not 'red', so a later merge counts only 'red' as
  // the guest's edit. Without a base, the fallback 'sofa' fails the check.
  expect(textOf(connection.readUnsentEdits()?.base ?? content)).toBe('sofa of oak');
  connection.dispose();
});

/**
 * Nobody writes in note b, so it must stay deleted in both cases. This shows that only the edited
 * text comes back.
 */
const removeBoth: BoardCommand = { type: 'nodes.remove', commandId: 'c', ids: ['a', 'b'] };
const writeInA = (textHtml: string) =>
  ({ type: 'nodes.patch', commandId: 'c', patches: [{ id: 'a', set: { data: { textHtml } } }] }) as BoardCommand;

test.each([
  ['a guest has deleted offline while a colleague wrote in it', removeBoth, writeInA('sofa of oak'), 'sofa of oak'],
  ['a colleague has deleted while a guest wrote in it offline', writeInA('red sofa'), removeBoth, 'red sofa'],
])('keeps a text that %s', (_, ownCommand, commandOfColleague, textHtml) => {
  vi.stubGlobal('location', { origin: 'http://cloud' });
  const note = { id: 'a', type: 'textNode', position: { x: 0, y: 0 }, data: { textHtml: 'sofa' } };
  const documentId = 'board_collab_1b9c6d9e-6f1c-4c58-9c1c-0b9c6d9e6f1c';
  const content = toBoardContent({ nodes: [note, { ...note, id: 'b' }] });
  const state = Y.encodeStateAsUpdate(createBoardCollaborationDocument({ boardId, documentId, content }));
  const opened = { boardId, canvasId: 'cv1_board_a', guest: { id: 'A'.repeat(22), name: 'Jun' }, ticket: 't' } as never;
  const connection = connectGuest({ opened, onReady: () => {}, onEnded: () => {} });
  const [provider] = providers.splice(0);
  if (!provider) throw new Error('The guest has not connected.');
  const { document, ...server } = provider.options;
  Y.applyUpdate(document, state, provider);
  server.onSynced({ state: true });

  // 1006 is not among the final codes, so the connection waits for a reconnect. Only in that state
  // does it look into messages for offline edits.
  server.onClose({ event: { code: 1006 } });
  commitCollaborationEnvelope(connection.binding, { boardId, commands: [ownCommand] });
  const colleague = createCollaborationBinding({ boardId, state });
  commitCollaborationEnvelope(colleague, { boardId, commands: [commandOfColleague] });
  const missed = Y.encodeStateAsUpdate(colleague.doc, Y.encodeStateVector(document));
  // Read in turn: 0 is SYNC_MESSAGE, and 1 differs from messageYjsSyncStep1, so the update is
  // taken from the message.
  const numbers = [0, 1];
  const message = { readVarString: () => '', readVarUint: () => numbers.shift(), readVarUint8Array: () => missed };
  // The message comes before its update, because the deleted text has to be compared before the
  // document drops the new words in it. The noted edits then make the update show at once, so the
  // test doesn't have to wait.
  server.onMessage({ message });
  Y.applyUpdate(document, missed, provider);

  // The colleague must receive the restored text as well, or the two boards would differ.
  applyRemoteUpdate(colleague, Y.encodeStateAsUpdate(document));
  for (const { snapshot } of [connection.binding, colleague]) {
    expect(snapshot.nodes).toMatchObject([{ id: 'a', data: { textHtml } }]);
  }
  connection.dispose();
});

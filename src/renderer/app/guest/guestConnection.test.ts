import { expect, test, vi } from 'vitest';
import * as Y from 'yjs';
import { createBoardCollaborationDocument } from '../../../shared/board/collaboration/documentWriting.ts';
import { toBoardContent } from '../../../shared/board/content/storedForm.ts';
import { connectGuest } from './guestConnection.ts';

interface ProviderOptions {
  document: Y.Doc;
  onSynced(event: { state: boolean }): void;
  onUnsyncedChanges(event: { number: number }): void;
}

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
    Y.applyUpdate(document, now, provider);
    await vi.waitFor(() => expect(onEnded).toHaveBeenCalledOnce());
    connection.dispose();
  }
});

test('reports edits that were not sent before the connection ended', async () => {
  vi.stubGlobal('location', { origin: 'http://cloud' });
  const [first, second] = ['1', '2'].map((digit) =>
    stateOf(`board_collab_${digit}b9c6d9e-6f1c-4c58-9c1c-0b9c6d9e6f1c`, `version ${digit}`),
  ) as [Uint8Array, Uint8Array];
  for (const isSent of [true, false]) {
    const onEnded = vi.fn();
    const guest = { id: 'AAAAAAAAAAAAAAAAAAAAAA', name: 'Jun' };
    const opened = { boardId, canvasId: 'cv1_board_a', guest, ticket: 'ticket' } as never;
    const connection = connectGuest({ opened, onReady: () => {}, onEnded });
    const [provider] = providers.splice(0);
    if (!provider) throw new Error('The guest has not connected.');
    const { document, onSynced, onUnsyncedChanges } = provider.options;
    Y.applyUpdate(document, first, provider);
    onSynced({ state: true });
    connection.binding.types.collections.nodes.records.get('a')?.set('position', { x: 5, y: 0 });
    if (isSent) onUnsyncedChanges({ number: 0 });
    // A new connection counts as one change until both documents are the same.
    onUnsyncedChanges({ number: 1 });
    Y.applyUpdate(document, second, provider);
    await vi.waitFor(() => expect(onEnded).toHaveBeenCalledExactlyOnceWith({ hasLostEdits: !isSent }));
    connection.dispose();
  }
});

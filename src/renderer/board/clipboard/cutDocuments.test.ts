// @vitest-environment jsdom
import { expect, test, vi } from 'vitest';
import { setCurrentAccount } from '../../bridge/account.ts';
import * as bridge from '../../bridge/index.ts';
import { createMemoryBackEnd } from '../store/memoryBackEnd.ts';
import { createOpenBoard } from '../store/openBoard.ts';
import { followReturningCards, notePastedCopies } from './cutDocuments.ts';

vi.mock('../../bridge/index.ts', async (original) => ({
  ...(await original<typeof import('../../bridge/index.ts')>()),
  invokeMain: vi.fn(async () => ({ success: true, slides: [] })),
}));

test('moves the copied documents of a paste to the trash when it is undone, and back when it is redone', async () => {
  setCurrentAccount({ userId: 'mina', sessionIncarnation: 1 });
  const calls = () => vi.mocked(bridge.invokeMain).mock.calls.map(([channel]) => channel);
  const board = createOpenBoard({ boardId: 'b', backEnd: createMemoryBackEnd({ boardId: 'b', body: {} }) });
  const stop = followReturningCards(board);
  const card = { id: 'card', type: 'sheetNode', position: { x: 0, y: 0 }, data: { sheetId: 'copy' } };
  board.edit([{ type: 'nodes.add', nodes: [card] }], { merge: 'paste' });
  notePastedCopies(board, 'paste', { boardId: 'source', nodes: [card] });

  board.edit([{ type: 'nodes.remove', ids: ['card'] }]);
  board.undo();
  expect(calls()).toEqual([]);
  board.undo();
  board.redo();
  await vi.waitFor(() => expect(calls()).toEqual(['item-copy:trash-cut-documents', 'item-trash:restore']));
  expect(bridge.invokeMain).toHaveBeenCalledWith(
    'item-copy:trash-cut-documents',
    expect.objectContaining({ documentIds: ['copy'], sourceBoardId: 'b', targetBoardId: 'source', onlyUnedited: true }),
  );
  stop();
});

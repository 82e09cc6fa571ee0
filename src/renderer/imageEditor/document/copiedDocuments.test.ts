import { expect, test, vi } from 'vitest';
import { BOARD_ID, node } from '../../../shared/board/testBoards.ts';
import { createMemoryBackEnd } from '../../board/store/memoryBackEnd.ts';
import { createOpenBoard } from '../../board/store/openBoard.ts';
import { followCopiedDocuments } from './copiedDocuments.ts';
import { requestImageDoc } from './saving/saveDocument.ts';

vi.mock('./saving/saveDocument.ts', () => ({ requestImageDoc: vi.fn() }));
vi.mock('../../bridge/index.ts', () => ({ currentExpectedUserId: () => 'mina', currentAccount: () => ({}) }));

test('copies the document of a node that was pasted without a connection once it is back', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const server = vi.mocked(requestImageDoc).mockRejectedValueOnce(new Error('offline'));
  const events = new EventTarget();
  vi.stubGlobal('addEventListener', events.addEventListener.bind(events));
  vi.stubGlobal('removeEventListener', events.removeEventListener.bind(events));
  const own = { docId: 'own', saveId: 's' };
  const copyOf = (id: string, userId: string) =>
    node(id, { type: 'imageDocNode', data: { imageDocRef: own, imageDocSource: { docId: 'original', userId } } });
  const backEnd = createMemoryBackEnd({ boardId: BOARD_ID, body: { nodes: [copyOf('of-somebody-else', 'jun')] } });
  const board = createOpenBoard({ boardId: BOARD_ID, backEnd, account: () => ({ userId: 'mina' }) });
  const stop = followCopiedDocuments(board);
  expect(server).not.toHaveBeenCalled();

  board.edit([{ type: 'nodes.add', nodes: [copyOf('copy', 'mina')] }]);
  await vi.waitFor(() => expect(server).toHaveBeenCalledTimes(1));
  events.dispatchEvent(new Event('online'));
  await vi.waitFor(() => expect(server).toHaveBeenCalledTimes(2));
  expect(server).toHaveBeenLastCalledWith(BOARD_ID, { operation: 'copy', sourceDocId: 'original', ...own });
  stop();
});

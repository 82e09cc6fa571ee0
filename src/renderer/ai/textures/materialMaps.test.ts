import { expect, test, vi } from 'vitest';
import { createMemoryBackEnd } from '../../board/store/memoryBackEnd.ts';
import { createOpenBoard } from '../../board/store/openBoard.ts';
import { addMapsToBoard } from './materialMaps.ts';

vi.mock('../run/storePicture.ts', () => ({ storePicture: async () => 'a'.repeat(64) }));

test('adds all maps in one undo step', async () => {
  vi.stubGlobal('createImageBitmap', async () => ({ width: 64, height: 64, close() {} }));
  const board = createOpenBoard({ boardId: 'b', backEnd: createMemoryBackEnd({ boardId: 'b', body: { nodes: [] } }) });
  const [normal, metallic, roughness, ao] = [new Blob(), new Blob(), new Blob(), new Blob()];
  await addMapsToBoard(board, { normal, metallic, roughness, ao }, { assetId: 'b'.repeat(64), nodeId: null });
  expect(board.store.getState().content.nodes).toHaveLength(4);
  board.undo();
  expect(board.store.getState().content.nodes).toEqual([]);
});

/*
 * Runs `putOnBoard` on an open board with a back end in memory, while the creation of the media
 * node is mocked. The table cases read the data handed to that mock, and the last test counts the
 * nodes that reach the store.
 */
import { expect, it, vi } from 'vitest';
import type { BoardNode } from '../../../shared/board/model.ts';
import type { HistoryEntry } from '../../../shared/history/historyEntry.ts';
import type { BoardCanvasCore } from '../../board/canvas/canvas.ts';
import { cancelAddition } from '../../board/clipboard/pendingAdditions.ts';
import { createMemoryBackEnd } from '../../board/store/memoryBackEnd.ts';
import { createOpenBoard } from '../../board/store/openBoard.ts';

/**
 * With null as the default answer, `putOnBoard` stops before it copies files or edits the board,
 * so the table cases only show what was requested.
 */
const createMediaNode = vi.hoisted(() => vi.fn(async (): Promise<BoardNode | null> => null));
vi.mock('../board/mediaNode.ts', () => ({ createMediaNode }));

import { putOnBoard } from './historyEntries.ts';

function openCanvas(boardId: string) {
  const board = createOpenBoard({ boardId, backEnd: createMemoryBackEnd({ boardId, body: {} }) });
  return { assets: {}, board, edit: board.edit, selectAdded() {} } as unknown as BoardCanvasCore;
}

it.each([
  ['keeps the job of a 3D model, which can be converted', 'THREED', 'board_1', 'job'],
  ['leaves out the job of a 3D model that is put on the board of a team', 'THREED', 'teamboard_1', undefined],
  ['leaves out the job of an image', 'UPSCALE', 'board_1', undefined],
])('%s', async (_, type, boardId, modelJobId) => {
  // The entry has no `boardId`, so it counts as one of the account. That matches `board_1` but not
  // `teamboard_1`, where the job is dropped.
  const entry = { id: 'hist', type, resultAssetId: 'result', previewAssetId: 'preview', apiGenerationId: 'job' };
  await putOnBoard(openCanvas(boardId), entry as HistoryEntry);
  const [, media] = createMediaNode.mock.lastCall as unknown as [unknown, { data: object }];
  expect(media.data).toEqual({ historyId: 'hist', fileName: type, ...(modelJobId && { modelJobId }) });
});

it('lets undo cancel a result that is still being prepared', async () => {
  const canvas = openCanvas('board_1');
  const entry = { id: 'hist', type: 'UPSCALE', resultAssetId: 'result' } as HistoryEntry;
  const prepared = { id: 'result', type: 'mediaNode', position: { x: 0, y: 0 }, data: {} };
  const nodes = () => canvas.board.store.getState().content.nodes.length;
  createMediaNode.mockImplementationOnce(async () => {
    // Cancels between the start of the addition and its edit, as undo would.
    cancelAddition(canvas.board);
    return prepared;
  });
  expect([await putOnBoard(canvas, entry), nodes()]).toEqual([true, 0]);
  // Each call starts its own addition, so the earlier cancellation does not affect this one.
  createMediaNode.mockResolvedValueOnce(prepared);
  expect([await putOnBoard(canvas, entry), nodes()]).toEqual([true, 1]);
});

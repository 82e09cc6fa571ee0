import { expect, it, vi } from 'vitest';
import type { HistoryEntry } from '../../../shared/history/historyEntry.ts';
import type { BoardCanvasCore } from '../../board/canvas/canvas.ts';

const createMediaNode = vi.hoisted(() => vi.fn(async () => null));
vi.mock('../board/mediaNode.ts', () => ({ createMediaNode }));

import { putOnBoard } from './historyEntries.ts';

it.each([
  ['keeps the job of a 3D model, which can be converted', 'THREED', 'board_1', 'job'],
  ['leaves out the job of a 3D model that is put on the board of a team', 'THREED', 'teamboard_1', undefined],
  ['leaves out the job of an image', 'UPSCALE', 'board_1', undefined],
])('%s', async (_, type, boardId, modelJobId) => {
  const entry = { id: 'hist', type, resultAssetId: 'result', previewAssetId: 'preview', apiGenerationId: 'job' };
  const canvas = { assets: {}, board: { boardId, clearRedo() {} } } as unknown as BoardCanvasCore;
  await putOnBoard(canvas, entry as HistoryEntry);
  const [, media] = createMediaNode.mock.lastCall as unknown as [unknown, { data: object }];
  expect(media.data).toEqual({ historyId: 'hist', fileName: type, ...(modelJobId && { modelJobId }) });
});

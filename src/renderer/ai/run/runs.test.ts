// @vitest-environment node
import { expect, test, vi } from 'vitest';
import type { BoardAssets } from '../../board/assets/boardAssets.ts';
import { createMemoryBackEnd } from '../../board/store/memoryBackEnd.ts';
import { createOpenBoard } from '../../board/store/openBoard.ts';
import { setCurrentAccount } from '../../bridge/account.ts';

const submitRun = vi.hoisted(() => vi.fn(async () => ({ success: true })));
vi.mock('./submitRun.ts', () => ({ submitRun }));

import { startRun } from './runs.ts';

test('submits a run whose placeholder only the server could save', async () => {
  setCurrentAccount({ userId: 'u', sessionIncarnation: 1 });
  const persist = () => ({
    // The storage of this computer is full, so the local save is repeated without end.
    savedLocally: new Promise<void>(() => {}),
    savedRemotely: Promise.resolve({ revision: 2, acceptedSequence: null }),
  });
  const board = createOpenBoard({ boardId: 'b', backEnd: createMemoryBackEnd({ boardId: 'b', body: {}, persist }) });
  const rect = { x: 0, y: 0, width: 360, height: 360 };
  const jobId = await startRun({
    tool: 'create',
    settings: { prompt: 'a red chair' },
    assets: {} as BoardAssets,
    destination: { kind: 'node', board, rect },
  });
  expect(submitRun).toHaveBeenCalledWith(expect.objectContaining({ jobId, boardId: 'b' }));
});

// @vitest-environment node
import { beforeEach, expect, test, vi } from 'vitest';
import type { BoardNode } from '../../../shared/board/model.ts';
import { createMemoryBackEnd } from '../../board/store/memoryBackEnd.ts';
import { createOpenBoard } from '../../board/store/openBoard.ts';
import { setCurrentAccount } from '../../bridge/account.ts';
import type { BoardSession } from '../../project/session/boardSession.ts';

const openBoards = vi.hoisted(() => ({ all: vi.fn(), get: vi.fn() }));
vi.mock('../../project/index.ts', () => ({ openBoards }));
const saved = vi.hoisted(() => ({ wait: vi.fn(async () => false) }));
vi.mock('./openSessions.ts', () => ({
  editAutomatically: (_session: unknown, edit: () => unknown) => edit(),
  waitUntilSaved: saved.wait,
}));

import { findItemRun, itemOfRun, removeItemRun, saveRunInItem } from './itemRuns.ts';
import type { SavedRun } from './savedRuns.ts';

const run: SavedRun = {
  jobId: 'job',
  tempTaskId: 'run_1',
  generation: { tool: 'erase', settings: { size: 4 }, source: null },
  destination: { kind: 'feature', name: 'layer', target: { stack: 's' }, boardId: 'b', nodeId: 'photo' },
};
const photo: BoardNode = { id: 'photo', type: 'referenceNode', position: { x: 0, y: 0 }, data: { assetId: 'a' } };

beforeEach(() => {
  setCurrentAccount({ userId: 'u', sessionIncarnation: 1 });
  saved.wait.mockClear();
});

function openBoard(nodes: readonly BoardNode[], canvasId = 'canvas'): BoardSession {
  const board = createOpenBoard({ boardId: 'b', backEnd: createMemoryBackEnd({ boardId: 'b', body: { nodes } }) });
  const session = { boardId: 'b', canvasId, board } as unknown as BoardSession;
  openBoards.all.mockReturnValue([session]);
  openBoards.get.mockReturnValue(session);
  return session;
}

const nodesOf = ({ board }: BoardSession) => board.store.getState().content.nodes;

test('finds the run in its item on another computer, until its result is placed', async () => {
  const first = openBoard([photo]);
  await saveRunInItem(run);
  const second = openBoard(nodesOf(first));
  expect(findItemRun('job')).toMatchObject(run);
  removeItemRun('job');
  expect([nodesOf(second), findItemRun('job')]).toEqual([[photo], null]);
});

test.each<[string, (item: BoardNode) => readonly BoardNode[], string | null, string?]>([
  ['the original, not to its copy', (item) => [{ ...item, id: 'copy' }, item], 'photo'],
  ['the pasted item if the original was cut', (item) => [{ ...item, id: 'pasted' }], 'pasted'],
  ['no copy on another board', (item) => [{ ...item, id: 'copy' }], null, 'other canvas'],
])('gives the result to %s', async (_case, arrange, expected, canvasId) => {
  const session = openBoard([photo]);
  await saveRunInItem(run);
  const [item = photo] = nodesOf(session);
  expect(itemOfRun(openBoard(arrange(item), canvasId), 'job')?.id ?? null).toBe(expected);
});

test('leaves the runs of other users alone', async () => {
  openBoard([photo]);
  await saveRunInItem(run);
  setCurrentAccount({ userId: 'other', sessionIncarnation: 2 });
  expect(findItemRun('job')).toBeNull();
});

test('adds the run again if another computer has saved the board at the same time', async () => {
  const session = openBoard([photo]);
  saved.wait.mockImplementationOnce(async () => {
    const remove = [`data.aiRun_job`];
    session.board.edit([{ type: 'nodes.patch', patches: [{ id: 'photo', remove }] }], 'none');
    return true;
  });
  await saveRunInItem(run);
  await vi.waitFor(() => expect(saved.wait).toHaveBeenCalledTimes(2));
  expect(findItemRun('job')).toMatchObject(run);
});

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

import {
  findItemRun,
  itemOfRun,
  itemRunsOf,
  keepMovedRuns,
  noteItemChanges,
  removeItemRun,
  saveRunInItem,
} from './itemRuns.ts';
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

test.each<[string, { home?: readonly string[]; other?: readonly string[]; wasRemoved?: boolean }, string | null]>([
  ['the original, not to its copy', { home: ['copy', 'photo'], other: ['moved'] }, 'photo'],
  ['the pasted item if the original was cut', { home: ['pasted'], other: ['copy'] }, 'pasted'],
  ['the item that was cut and pasted on another board', { home: [], other: ['moved'] }, 'moved'],
  ['the moved item after its first board was closed', { other: ['moved'], wasRemoved: true }, 'moved'],
  ['no copy on another board while the first one is closed', { other: ['copy'] }, null],
])('gives the result to %s', async (_case, { home, other, wasRemoved }, expected) => {
  const session = openBoard([photo]);
  await saveRunInItem(run);
  const [item = photo] = nodesOf(session);
  const itemsOf = (ids: readonly string[]) => ids.map((id) => ({ ...item, id }));
  noteItemChanges(session, wasRemoved ? [] : [item], [item]);
  const boards = [home && openBoard(itemsOf(home)), other && openBoard(itemsOf(other), 'other canvas')];
  openBoards.all.mockReturnValue(boards.filter(Boolean));
  expect(itemOfRun('job')?.node.id ?? null).toBe(expected);
});

test('keeps the run in an item that was moved to another board, for the next start', async () => {
  const home = openBoard([photo]);
  await saveRunInItem(run);
  const [item = photo] = nodesOf(home);
  const other = openBoard([{ ...item, id: 'moved' }], 'other canvas');
  openBoards.all.mockReturnValue([home, other]);
  keepMovedRuns();
  expect([itemRunsOf(home).length, itemRunsOf(other).length]).toEqual([1, 0]);
  home.board.edit([{ type: 'nodes.remove', ids: ['photo'] }]);
  keepMovedRuns();
  expect([itemRunsOf(home).length, itemRunsOf(other).length]).toEqual([0, 1]);
});

test('lets undo remove a copy that was made during the run', async () => {
  const session = openBoard([photo]);
  await saveRunInItem(run);
  session.board.edit([{ type: 'nodes.add', nodes: nodesOf(session).map((node) => ({ ...node, id: 'copy' })) }]);
  removeItemRun('job');
  session.board.undo();
  expect(nodesOf(session)).toEqual([photo]);
});

test('finds no runs on a read-only board, because their results can not be added there', async () => {
  const session = openBoard([photo]);
  await saveRunInItem(run);
  const found = () => [itemRunsOf(session).length, findItemRun('job')?.jobId ?? null];
  session.board.setAccess('read-only');
  expect(found()).toEqual([0, null]);
  session.board.setAccess('read-write');
  expect(found()).toEqual([1, 'job']);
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

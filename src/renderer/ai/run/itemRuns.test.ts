// @vitest-environment node
import { beforeEach, expect, test, vi } from 'vitest';
import type { BoardNode } from '../../../shared/board/model.ts';
import { createMemoryBackEnd } from '../../board/store/memoryBackEnd.ts';
import { createOpenBoard } from '../../board/store/openBoard.ts';
import { setCurrentAccount } from '../../bridge/account.ts';
import type { BoardSession } from '../../project/session/boardSession.ts';

/**
 * Vitest moves `vi.mock` calls above the imports, so an ordinary constant would not be initialized
 * when the factory below runs. `vi.hoisted` creates the two mocks early enough.
 */
const openBoards = vi.hoisted(() => ({ all: vi.fn(), get: vi.fn() }));
vi.mock('../../project/index.ts', () => ({ openBoards }));
vi.mock('./openSessions.ts', () => ({
  // Runs the edit at once and passes on its result, because `saveRunInItem` reads `ok` and the
  // receipt from it.
  editAutomatically: (_session: unknown, edit: () => unknown) => edit(),
}));

import { findItemRun, itemOfRun, itemRunsOf, removeItemRun, saveRunInItem } from './itemRuns.ts';
import type { SavedRun } from './savedRuns.ts';

/**
 * The kind, `boardId` and `nodeId` must all be there: `saveRunInItem` returns without saving if
 * the destination is not a feature or has no board, or if the board has no such node.
 */
const run: SavedRun = {
  jobId: 'job',
  tempTaskId: 'run_1',
  generation: { tool: 'erase', settings: { size: 4 }, source: null },
  destination: { kind: 'feature', name: 'layer', target: { stack: 's' }, boardId: 'b', nodeId: 'photo' },
};
const photo: BoardNode = { id: 'photo', type: 'referenceNode', position: { x: 0, y: 0 }, data: { assetId: 'a' } };

// The user id is saved with the run as its owner. Without an account, nothing would be saved.
beforeEach(() => setCurrentAccount({ userId: 'u', sessionIncarnation: 1 }));

/**
 * Each call replaces the session that both mocks return, so a board opened earlier counts as
 * closed from then on.
 */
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
  // The nodes of the first board carry the field `aiRun_job`, which is all that the second board
  // gets to know about the run.
  const second = openBoard(nodesOf(first));
  expect(findItemRun('job')).toMatchObject(run);
  removeItemRun('job');
  expect([nodesOf(second), findItemRun('job')]).toEqual([[photo], null]);
});

test.each([
  ['the original, not to its copy', 'canvas', ['copy', 'photo'], 'photo'],
  ['no copy if the original was deleted', 'canvas', ['copy'], null],
  ['no item of a copied board', 'copied canvas', ['photo'], null],
])('gives the result to %s', async (_, canvasId, ids, expected) => {
  const session = openBoard([photo]);
  await saveRunInItem(run);
  const [item = photo] = nodesOf(session);
  openBoard(
    ids.map((id) => ({ ...item, id })),
    canvasId,
  );
  // In the second case, the board has just the node `copy`, while the saved destination names
  // `photo`. The ids differ, so the run is filtered out and the result is null. In the third case
  // the ids match, but `canvas` is not `copied canvas`.
  expect(itemOfRun('job')?.node.id ?? null).toBe(expected);
});

test('lets undo remove a copy that was made during the run', async () => {
  const session = openBoard([photo]);
  await saveRunInItem(run);
  // The copy takes `aiRun_job` along, so `removeItemRun` patches both nodes. That patch must not
  // become an undo step of its own or block the one before it, since the single undo below has to
  // remove the copy without bringing the field back to the photo.
  session.board.edit([{ type: 'nodes.add', nodes: nodesOf(session).map((node) => ({ ...node, id: 'copy' })) }]);
  removeItemRun('job');
  session.board.undo();
  expect(nodesOf(session)).toEqual([photo]);
});

test('finds no runs on a read-only board, because their results can not be added there', async () => {
  const session = openBoard([photo]);
  await saveRunInItem(run);
  // A function, because access changes between the two checks. The field stays in the node
  // meanwhile, so the run is found again once the board is editable.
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

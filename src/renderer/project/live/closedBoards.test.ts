import { expect, it, vi } from 'vitest';
import type { BoardPeople } from '../../board/people/people.ts';
import { setCurrentAccount } from '../../bridge/account.ts';
import type { LocalBodyInfo } from '../saving/localBodies.ts';
import type { BoardSession } from '../session/boardSession.ts';
import { noteCanvases } from '../state/canvasLists.ts';
import { createClosedBoards } from './closedBoards.ts';

it('sends the edits of all closed boards once, and tries boards again that could not be reached', async () => {
  setCurrentAccount({ userId: 'u', sessionIncarnation: 1 });
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const places = ['kitchen', 'kitchen', 'deleted'].map((canvasId) => ({ userId: 'u', boardId: 'b', canvasId }));
  noteCanvases(
    'b',
    ['kitchen', 'bath'].map((id, position) => ({ id, name: id, position, backupOfCanvasId: null })),
  );
  const opened: string[] = [];
  let isReachable = false;
  const closedBoards = createClosedBoards({
    listUnsent: async () => places.map((place, index) => ({ ...place, operationId: String(index) })),
    listUnsynced: async () => [{ boardId: 'b', canvasId: 'bath', keptAt: 1 } as LocalBodyInfo],
    sessionOf: () => null,
    onBlocked() {},
    onSent() {},
    async openLiveBoard({ canvasId }) {
      opened.push(canvasId);
      if (canvasId === 'kitchen' && !isReachable) throw new Error('photo_board_unreachable');
      const session = { saving: { getState: () => ({ status: 'saved' }) } } as BoardSession;
      return { session, close: async () => {} };
    },
  });
  await Promise.all([closedBoards.send(), closedBoards.send()]);
  isReachable = true;
  await closedBoards.send();
  await closedBoards.send();
  expect(opened).toEqual(['kitchen', 'bath', 'kitchen']);
});

const place = { userId: 'u', boardId: 'c', canvasId: 'kitchen' };
const copy = { ...place, keptAt: 1 } as LocalBodyInfo;

it.each([
  ['edits of a shared board', [{ ...place, operationId: 'rug' }], [], 1],
  ['edits of a board that was private when they were made', [], [copy], 1],
  ['nothing if the server has received them', [{ ...place, operationId: 'rug', isAcknowledged: true as const }], [], 0],
])('reports %s while another board of the project is open', async (_, unsent, unsynced, reports) => {
  setCurrentAccount({ userId: 'u', sessionIncarnation: 1 });
  const onBlocked = vi.fn();
  const closedBoards = createClosedBoards({
    listUnsent: async () => unsent,
    listUnsynced: async () => unsynced,
    openLiveBoard: async () => null,
    sessionOf: () => ({ people: {} as BoardPeople }),
    onBlocked,
    onSent() {},
  });
  await closedBoards.send();
  expect(onBlocked).toHaveBeenCalledTimes(reports);
});

it('reports once that edits wait because another board of the project is open, and when they are sent', async () => {
  setCurrentAccount({ userId: 'u', sessionIncarnation: 1 });
  const unsent = [{ ...place, operationId: 'rug' }];
  const [onBlocked, onSent] = [vi.fn(), vi.fn()];
  const openLiveBoard = vi.fn(async (): Promise<null | { session: BoardSession; close(): Promise<void> }> => null);
  const closedBoards = createClosedBoards({
    listUnsent: async () => unsent,
    listUnsynced: async () => [],
    openLiveBoard,
    sessionOf: () => ({ people: {} as BoardPeople }),
    onBlocked,
    onSent,
  });
  await closedBoards.send();
  await closedBoards.send();
  expect(onBlocked).toHaveBeenCalledTimes(1);
  unsent.push({ ...place, operationId: 'lamp' });
  await closedBoards.send();
  expect(onBlocked).toHaveBeenCalledTimes(2);
  expect(onSent).not.toHaveBeenCalled();
  const session = { saving: { getState: () => ({ status: 'saved' }) } } as BoardSession;
  openLiveBoard.mockResolvedValue({ session, close: async () => {} });
  await closedBoards.send();
  expect(onSent).toHaveBeenCalledOnce();
});

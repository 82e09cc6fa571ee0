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

it('reports once that edits wait because another board of the project is open', async () => {
  setCurrentAccount({ userId: 'u', sessionIncarnation: 1 });
  const place = { userId: 'u', boardId: 'c', canvasId: 'kitchen' };
  const unsent = [{ ...place, operationId: 'rug' }];
  const onBlocked = vi.fn();
  const closedBoards = createClosedBoards({
    listUnsent: async () => unsent,
    listUnsynced: async () => [],
    openLiveBoard: async () => null,
    sessionOf: () => ({ people: {} as BoardPeople }),
    onBlocked,
  });
  await closedBoards.send();
  await closedBoards.send();
  expect(onBlocked).toHaveBeenCalledTimes(1);
  unsent.push({ ...place, operationId: 'lamp' });
  await closedBoards.send();
  expect(onBlocked).toHaveBeenCalledTimes(2);
});

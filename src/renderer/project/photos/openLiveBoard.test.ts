import { afterEach, expect, it, vi } from 'vitest';
import type { BoardSession } from '../session/boardSession.ts';
import type { ProjectStore } from '../state/projectStore.ts';
import { createLiveBoardOpening } from './openLiveBoard.ts';

afterEach(() => vi.unstubAllGlobals());

/** A shared project whose board `openCanvas` is open. */
function setUp(openCanvas: string | null, people: object | null = {}) {
  vi.stubGlobal('location', { hash: '#/home' });
  const board = { id: 'b', name: 'House', collaborationSharingMode: 'shared' };
  const projects = { store: { getState: () => ({ projects: [{ id: 'p', name: 'P', boards: [board] }] }) } };
  const saved = { getState: () => ({ status: 'saved', state: 'none' }), subscribe: () => () => {} };
  const sessionOf = (canvasId: string) =>
    ({
      ...{ canvasId, people, viewOnly: false, show: () => () => {} },
      ...{ saving: saved, pictures: saved },
    }) as unknown as BoardSession;
  const window = { openCanvas };
  const openLiveBoard = createLiveBoardOpening({
    projects: projects as unknown as ProjectStore,
    openBoards: {
      get: () => (window.openCanvas ? sessionOf(window.openCanvas) : null),
      async open(_boardId, canvasId) {
        window.openCanvas = canvasId ?? window.openCanvas ?? 'first';
        return { ok: true, session: sessionOf(window.openCanvas) };
      },
      async close() {
        window.openCanvas = null;
      },
    },
  });
  return { window, openLiveBoard };
}

it('closes a board only after all photos were sent to it', async () => {
  const { window, openLiveBoard } = setUp(null);
  const target = { boardId: 'b', canvasId: 'kitchen' };
  const [first, second] = [await openLiveBoard(target), await openLiveBoard(target)];
  await first?.close();
  expect(window.openCanvas).toBe('kitchen');
  await second?.close();
  expect(window.openCanvas).toBeNull();
});

it('does not replace a board that is being edited with another one of its project', async () => {
  const { window, openLiveBoard } = setUp('bath');
  expect(await openLiveBoard({ boardId: 'b', canvasId: 'kitchen' })).toBeNull();
  expect(window.openCanvas).toBe('bath');
});

it('replaces a board that is open in the background of a phone, because it has no tab to close', async () => {
  const { window, openLiveBoard } = setUp('bath');
  vi.stubGlobal('matchMedia', () => ({ matches: true }));
  expect(await openLiveBoard({ boardId: 'b', canvasId: 'kitchen' })).not.toBeNull();
  expect(window.openCanvas).toBe('kitchen');
});

it('reports a shared board that is only open as a local copy, because its edits are not sent yet', async () => {
  const { window, openLiveBoard } = setUp(null, null);
  await expect(openLiveBoard({ boardId: 'b', canvasId: 'kitchen' })).rejects.toThrow('photo_board_unreachable');
  expect(window.openCanvas).toBeNull();
});

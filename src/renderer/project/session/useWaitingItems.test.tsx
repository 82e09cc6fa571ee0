// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { createStore, type StoreApi } from 'zustand/vanilla';
import { CanvasContext } from '../../board/canvas/CanvasContext.ts';
import type { SavingState } from '../saving/privateBody.ts';
import { BoardSessionContext } from './BoardSessionContext.ts';
import { useWaitingItems, type WaitingItems } from './useWaitingItems.ts';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

function Photos({ waiting }: { waiting: WaitingItems<{ id: string }> }) {
  useWaitingItems(waiting);
  return null;
}

const canvasOf = (readNodes: () => readonly { id: string }[]) => ({
  board: { boardId: 'board', store: createStore(() => ({ editable: true })) },
  state: createStore(() => ({ isShown: true })),
  content: () => ({ nodes: readNodes() }),
});

function show(waiting: WaitingItems<{ id: string }>, canvas: object, saving: StoreApi<SavingState>) {
  const root = createRoot(document.createElement('div'));
  act(() =>
    root.render(
      <BoardSessionContext value={{ boardId: 'board', saving, viewOnly: null } as never}>
        <CanvasContext value={{ canvas } as never}>
          <Photos waiting={waiting} />
        </CanvasContext>
      </BoardSessionContext>,
    ),
  );
  return root;
}

test.each([
  ['keeps photos waiting if the user chooses the version of another computer', true, []],
  ['reports photos that the user deletes before the board is saved', false, [['board', ['photo'], true]]],
])('%s', async (_case, isInConflict, reports) => {
  vi.useFakeTimers();
  let nodes: { id: string }[] = [];
  const saving = createStore<SavingState>(() => ({ status: 'saved' }));
  const markPlaced = vi.fn(async () => ({ success: true }));
  const openedAt = Date.now();
  const waiting: WaitingItems<{ id: string }> = {
    // The photo is sent while the user looks at the board.
    list: async () => (Date.now() < openedAt + 10_000 ? [] : [{ id: 'photo' }]),
    markPlaced,
    most: 40,
    checkMs: 30_000,
    idOf: ({ id }) => id,
    place(_canvas, items) {
      nodes = [...items];
      saving.setState({ status: 'saving' });
    },
  };
  const root = show(
    waiting,
    canvasOf(() => nodes),
    saving,
  );
  await vi.advanceTimersByTimeAsync(30_000);
  expect(nodes).toHaveLength(1);

  if (isInConflict) saving.setState({ status: 'newer-elsewhere' });
  nodes = [];
  saving.setState({ status: 'saved' });
  await vi.advanceTimersByTimeAsync(0);
  expect(markPlaced.mock.calls).toEqual(reports);
  expect(nodes).toHaveLength(isInConflict ? 1 : 0);
  act(() => root.unmount());
  vi.useRealTimers();
});

test('does not add a photo again that was deleted after its report was lost', async () => {
  vi.useFakeTimers();
  let nodes: readonly { id: string }[] = [];
  const saving = createStore<SavingState>(() => ({ status: 'saved' }));
  const markPlaced = vi.fn(async () => ({ success: markPlaced.mock.calls.length > 1 }));
  const waiting: WaitingItems<{ id: string }> = {
    list: async () => (markPlaced.mock.calls.length > 1 ? [] : [{ id: 'photo' }]),
    markPlaced,
    most: 40,
    checkMs: 30_000,
    idOf: ({ id }) => id,
    place(_canvas, items) {
      nodes = items;
      saving.setState({ status: 'saving' });
    },
  };
  const root = show(
    waiting,
    canvasOf(() => nodes),
    saving,
  );
  await vi.advanceTimersByTimeAsync(1_000);
  saving.setState({ status: 'saved' });
  expect(nodes).toHaveLength(1);
  nodes = [];
  await vi.advanceTimersByTimeAsync(60_000);
  expect(nodes).toEqual([]);
  expect(markPlaced.mock.calls).toEqual([
    ['board', ['photo'], false],
    ['board', ['photo'], false],
  ]);
  act(() => root.unmount());
  vi.useRealTimers();
});

test('keeps a photo whose deleted card is restored after a lost report', async () => {
  vi.useFakeTimers();
  let nodes: readonly { id: string }[] = [];
  const saving = createStore<SavingState>(() => ({ status: 'saved' }));
  const markPlaced = vi.fn(async () => ({ success: false }));
  const waiting: WaitingItems<{ id: string }> = {
    list: async () => [{ id: 'photo' }],
    markPlaced,
    most: 40,
    checkMs: 30_000,
    idOf: ({ id }) => id,
    place(_canvas, items) {
      nodes = items;
      saving.setState({ status: 'saving' });
    },
  };
  const root = show(
    waiting,
    canvasOf(() => nodes),
    saving,
  );
  await vi.advanceTimersByTimeAsync(1_000);
  const placed = nodes;
  nodes = [];
  saving.setState({ status: 'saved' });
  nodes = placed;
  await vi.advanceTimersByTimeAsync(30_000);
  expect(markPlaced.mock.calls).toEqual([
    ['board', ['photo'], true],
    ['board', ['photo'], false],
  ]);
  act(() => root.unmount());
  vi.useRealTimers();
});

test('adds a photo that arrives while the board is being saved with an earlier one', async () => {
  vi.useFakeTimers();
  let nodes: readonly { id: string }[] = [];
  const sent = ['first'];
  const saving = createStore<SavingState>(() => ({ status: 'saved' }));
  let notify = () => {};
  const waiting: WaitingItems<{ id: string }> = {
    list: async () => sent.map((id) => ({ id })),
    markPlaced: async (_boardId, ids) => ({ success: sent.splice(0, ids.length).length > 0 }),
    most: 40,
    idOf: ({ id }) => id,
    place(_canvas, items) {
      nodes = [...nodes, ...items];
      saving.setState({ status: 'saving' });
    },
    subscribe(_boardId, look) {
      notify = look;
      return () => {};
    },
  };
  const root = show(
    waiting,
    canvasOf(() => nodes),
    saving,
  );
  await vi.advanceTimersByTimeAsync(1_000);
  sent.push('second');
  notify();
  saving.setState({ status: 'saved' });
  await vi.advanceTimersByTimeAsync(0);
  expect(nodes).toEqual([{ id: 'first' }, { id: 'second' }]);
  act(() => root.unmount());
  vi.useRealTimers();
});

// @vitest-environment jsdom
import { act, createElement } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { createStore } from 'zustand/vanilla';

const { leaveBoard, heldWork, hold } = vi.hoisted(() => {
  const heldWork: (() => Promise<unknown>)[] = [];
  const hold = (drain: () => Promise<unknown>) => {
    heldWork.push(drain);
    return () => void heldWork.splice(heldWork.indexOf(drain), 1);
  };
  return { leaveBoard: vi.fn(), heldWork, hold };
});
const bringIn = (work: () => Promise<unknown>) => {
  const task = work();
  return task.finally(hold(() => task));
};
const hide = vi.fn();
const show = vi.fn(() => hide);
vi.mock('../../../project/index.ts', () => ({
  openBoards: {
    get: () => ({ assets: { bringIn } }),
    open: async () => ({ ok: true, session: { show } }),
    moved: createStore(() => ({})),
  },
  projects: { store: createStore(() => ({ openTabs: [] })) },
}));
vi.mock('../../../project/tabs.ts', () => ({ leaveBoard }));
vi.mock('../../../platform/closing/index.ts', () => ({
  windowClose: { holdWork: ({ drain }: { drain: () => Promise<unknown> }) => hold(drain) },
}));

import { boardForResult, finishBeforeClosing, keepBoardOpen, useResultBoard } from './useResultBoard.ts';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

test('refuses results for a board that somebody else has deleted', () => {
  const session = { viewOnly: false, saving: { getState: () => ({ status: 'deleted-elsewhere' }) } };
  expect(() => boardForResult({ session } as never)).toThrow('board_not_found');
});

test('closes the board of a tool page only after the last result is stored', async () => {
  vi.useFakeTimers();
  const { promise, resolve } = Promise.withResolvers<string>();
  const slow = keepBoardOpen('board', () => promise);
  await expect(keepBoardOpen('board', () => Promise.reject(new Error('full')))).rejects.toThrow('full');
  vi.runAllTimers();
  expect(leaveBoard).not.toHaveBeenCalled();

  resolve('stored');
  expect(await slow).toBe('stored');
  vi.runAllTimers();
  expect(leaveBoard.mock.calls).toEqual([['board']]);
});

test.each([
  ['a board', 'board'],
  ['the history', null],
])('keeps the window open until a result for %s is stored', async (_place, boardId) => {
  const { promise, resolve } = Promise.withResolvers<string>();
  const result = finishBeforeClosing(boardId, () => promise);
  const drained = vi.fn();
  void Promise.all(heldWork.map((drain) => drain())).then(drained);
  await Promise.resolve();
  expect(heldWork).toHaveLength(1);
  expect(drained).not.toHaveBeenCalled();
  resolve('stored');
  expect(await result).toBe('stored');
  expect(heldWork).toEqual([]);
});

test('follows the edits of others while the page is open', async () => {
  const root = createRoot(document.createElement('div'));
  await act(async () => root.render(createElement(() => void useResultBoard('board'))));
  expect([show, hide].map(({ mock }) => mock.calls.length)).toEqual([1, 0]);
  act(() => root.unmount());
  expect(hide).toHaveBeenCalledOnce();
});

import { expect, test, vi } from 'vitest';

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
vi.mock('../../../project/index.ts', () => ({ openBoards: { get: () => ({ assets: { bringIn } }) } }));
vi.mock('../../../project/tabs.ts', () => ({ leaveBoard }));
vi.mock('../../../platform/closing/index.ts', () => ({
  windowClose: { holdWork: ({ drain }: { drain: () => Promise<unknown> }) => hold(drain) },
}));

import { boardForResult, finishBeforeClosing, keepBoardOpen } from './useResultBoard.ts';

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

import { expect, test, vi } from 'vitest';

const leaveBoard = vi.hoisted(() => vi.fn());
vi.mock('../../../project/index.ts', () => ({ openBoards: {} }));
vi.mock('../../../project/tabs.ts', () => ({ leaveBoard }));

import { keepBoardOpen } from './useResultBoard.ts';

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

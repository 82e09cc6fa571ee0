import { expect, test, vi } from 'vitest';
import type { InvokeMain } from '../../bridge/index.ts';
import { readUpcomingPlanning } from './homeReads.ts';

const range = { from: '2027-01-01', to: '2027-01-20' };

test('reads all upcoming events of a project that has more than the server returns at once', async () => {
  const events = Array.from({ length: 120 }, (_, index) => ({
    id: `e${index}`,
    start: `2027-01-${String(1 + Math.floor(index / 6)).padStart(2, '0')}`,
  }));
  const invoke = (async (_: string, { from, to }: { from: string; to: string }) => {
    const found = events.filter(({ start }) => from <= start && start <= to);
    const board = { boardId: 'b1', calendarEvents: found.slice(0, 50), ganttTasks: [], truncated: found.length > 50 };
    return { success: true, status: 'ok', boards: [board] };
  }) as unknown as InvokeMain;
  const { data } = await readUpcomingPlanning({ userId: 'mina', generation: 1 }, ['b1'], range, { invoke });
  expect(data?.map(({ calendarEvents }) => calendarEvents.length)).toEqual([120]);
});

test('reads all tasks of many projects that together have more than the server returns at once', async () => {
  const boardIds = Array.from({ length: 150 }, (_, index) => `b${index}`);
  const tasks = ['floor', 'walls', 'lights', 'doors'].map((id) => ({ id }));
  const invoke = (async (_: string, request: { boardIds: string[] }) => {
    let left = 300;
    const boards = request.boardIds.map((boardId) => {
      const ganttTasks = tasks.slice(0, left);
      left -= ganttTasks.length;
      return { boardId, calendarEvents: [], ganttTasks, truncated: ganttTasks.length < tasks.length };
    });
    return { success: true, status: 'ok', boards };
  }) as unknown as InvokeMain;
  const { data } = await readUpcomingPlanning({ userId: 'mina', generation: 1 }, boardIds, range, { invoke });
  expect(data?.map(({ ganttTasks }) => ganttTasks.length)).toEqual(boardIds.map(() => 4));
});

test('limits the requests for a project with more long tasks than the server returns for any day', async () => {
  const board = { boardId: 'b1', calendarEvents: [], ganttTasks: [{ id: 'phase' }], truncated: true };
  const invoke = vi.fn(async () => ({ success: true, status: 'ok', boards: [board] }));
  const options = { invoke: invoke as unknown as InvokeMain };
  const { data } = await readUpcomingPlanning({ userId: 'mina', generation: 1 }, ['b1'], range, options);
  expect(data?.[0]?.ganttTasks).toHaveLength(1);
  expect(invoke).toHaveBeenCalledTimes(7);
});

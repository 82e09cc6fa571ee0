// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, onTestFinished, test, vi } from 'vitest';

const scope = { userId: 'u' };
const invokeMain = vi.fn(async (): Promise<unknown[]> => []);
vi.mock('../../bridge/index.ts', () => ({
  invokeMain,
  onMainEvent: () => () => {},
  currentExpectedUserId: () => 'u',
  currentAccount: () => scope,
  captureAccountScope: () => scope,
  isAccountScopeCurrent: () => true,
}));

const { aiJobs } = await import('./jobs.ts');
const { useWaitingView } = await import('./useWaitingView.ts');

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

let kind = '';
function Placeholder({ ownerUserId = 'u', startedAt = '' }) {
  const generation = { tool: 'video', settings: {}, source: null };
  const ids = { jobId: 'job', tempTaskId: 'task_1', ownerUserId };
  ({ kind } = useWaitingView({ ...ids, generation, failure: null, isUnsent: false, startedAt }));
  return null;
}

test('stops showing progress if the result of somebody else is late', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const root = createRoot(document.createElement('div'));
  act(() => root.render(<Placeholder ownerUserId="removed" startedAt={new Date().toISOString()} />));
  await act(() => vi.advanceTimersByTimeAsync(10 * 60_000));
  expect(kind).toBe('others');
  await act(() => vi.advanceTimersByTimeAsync(10 * 60_000));
  expect(kind).toBe('lateOthers');
  act(() => root.unmount());
});

test('shows the progress of a job that was started on another computer', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  aiJobs.find({ jobId: 'job', boardId: 'b' });
  await aiJobs.readList();
  const root = createRoot(document.createElement('div'));
  act(() => root.render(<Placeholder />));
  expect(kind).toBe('unconfirmed');

  await act(() => vi.advanceTimersByTimeAsync(3_000));
  invokeMain.mockResolvedValue([{ id: 'job', status: 'running', ownerUserId: 'u', meta: { taskId: 'task_1' } }]);
  await act(() => vi.advanceTimersByTimeAsync(5_000));
  expect(kind).toBe('running');

  invokeMain.mockClear();
  await act(() => vi.advanceTimersByTimeAsync(600_000));
  expect(invokeMain).not.toHaveBeenCalled();
  act(() => root.unmount());
});

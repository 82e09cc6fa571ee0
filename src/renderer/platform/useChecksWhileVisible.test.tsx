// @vitest-environment jsdom
import { act } from 'react';
import { expect, test, vi } from 'vitest';
import { openTestScreen } from '../ui/testScreen.ts';
import { LIST_REFRESH_MS, useChecksWhileVisible, useFreshList } from './useChecksWhileVisible.ts';
import { useLoaded } from './useLoaded.ts';

function Screen({ check }: { check: () => void }) {
  useChecksWhileVisible(check, null, 600_000, 30_000);
  return null;
}

test('checks once after the pause if the user returns to the window several times', async () => {
  const check = vi.fn();
  const { close } = await openTestScreen(<Screen check={check} />);
  vi.useFakeTimers();
  for (let visit = 0; visit < 5; visit += 1) dispatchEvent(new Event('focus'));
  expect(check).toHaveBeenCalledOnce();
  vi.advanceTimersByTime(30_000);
  expect(check).toHaveBeenCalledTimes(2);
  vi.advanceTimersByTime(40_000);
  dispatchEvent(new Event('focus'));
  expect(check).toHaveBeenCalledTimes(3);
  close();
  vi.useRealTimers();
});

function List({ load }: { load: () => Promise<string> }) {
  const [loaded, , refresh] = useLoaded(load);
  useFreshList(loaded, refresh, null);
  return loaded.status === 'ready' ? loaded.value : loaded.status;
}

test('shows a list that could not be loaded when the server is back, and the failure until then', async () => {
  vi.useFakeTimers();
  const server = Promise.withResolvers<string>();
  const load = vi.fn(() => server.promise).mockRejectedValueOnce(new Error('server_unavailable'));
  const { screen, close } = await openTestScreen(<List load={load} />);
  await act(() => vi.advanceTimersByTimeAsync(LIST_REFRESH_MS));
  expect(screen.textContent).toContain('failed');
  await act(async () => server.resolve('Oak floor'));
  expect(screen.textContent).toContain('Oak floor');
  close();
  vi.useRealTimers();
});

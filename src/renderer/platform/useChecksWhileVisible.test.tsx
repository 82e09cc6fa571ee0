// @vitest-environment jsdom
import { expect, test, vi } from 'vitest';
import { openTestScreen } from '../ui/testScreen.ts';
import { useChecksWhileVisible } from './useChecksWhileVisible.ts';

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

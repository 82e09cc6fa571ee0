// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, onTestFinished, test, vi } from 'vitest';
import { useCardExcerpt } from './useCardExcerpt.ts';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

function Card({ read }: { read: () => Promise<string> }) {
  return useCardExcerpt('page 1', read);
}

test('loads the text of a card when the server answers again, although the computer was never offline', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const read = vi.fn(async () => 'tiles').mockRejectedValueOnce(new Error('server away'));
  const root = createRoot(document.body);
  await act(async () => root.render(<Card read={read} />));
  expect(document.body.textContent).toBe('');
  await act(() => vi.advanceTimersByTimeAsync(30_000));
  expect(document.body.textContent).toBe('tiles');
  await act(() => vi.advanceTimersByTimeAsync(60_000));
  expect(read).toHaveBeenCalledTimes(2);
  await act(async () => root.unmount());
});

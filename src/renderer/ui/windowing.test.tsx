// @vitest-environment jsdom
import { act, type ReactNode } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { useLoadMore } from './windowing.ts';

// Counts the calls of a `loadMore` that ends without a new page, while fake time passes the retry
// delay.
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

const loadMore = vi.fn(async () => {});

function List({ pages, isNearEnd = true }: { pages: number; isNearEnd?: boolean }) {
  useLoadMore(isNearEnd, pages, loadMore);
  return null;
}

test('requests a page again that could not be loaded, until it arrives', async () => {
  vi.useFakeTimers();
  const root = createRoot(document.createElement('div'));
  const countAfter = async (list: ReactNode) => {
    await act(async () => root.render(list));
    await act(() => vi.advanceTimersByTimeAsync(6_000));
    return loadMore.mock.calls.length;
  };
  // One call comes from rendering and one from the retry after 5 of the 6 seconds. The next retry,
  // due at 10 seconds, is cancelled when the list is no longer near its end.
  expect(await countAfter(<List pages={1} />)).toBe(2);
  expect(await countAfter(<List pages={2} isNearEnd={false} />)).toBe(2);
  vi.useRealTimers();
});

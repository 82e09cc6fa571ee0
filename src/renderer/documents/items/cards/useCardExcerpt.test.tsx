// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { useCardExcerpt } from './useCardExcerpt.ts';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

function Card({ read }: { read: () => Promise<string> }) {
  return useCardExcerpt('page 1', read);
}

test('loads the text of a card again after a failure when the user returns to the window', async () => {
  const read = vi.fn(async () => 'tiles').mockRejectedValueOnce(new Error('server away'));
  const root = createRoot(document.body);
  await act(async () => root.render(<Card read={read} />));
  expect(document.body.textContent).toBe('');
  for (let visit = 0; visit < 2; visit += 1) await act(async () => void dispatchEvent(new Event('focus')));
  expect(document.body.textContent).toBe('tiles');
  expect(read).toHaveBeenCalledTimes(2);
  await act(async () => root.unmount());
});

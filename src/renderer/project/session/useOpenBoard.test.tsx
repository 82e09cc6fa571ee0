// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { createStore } from 'zustand/vanilla';

const open = vi.fn();
vi.mock('../index.ts', () => ({ openBoards: { open, moved: createStore(() => ({})) } }));

const { useOpenBoard } = await import('./useOpenBoard.ts');

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

let status = '';
function Board() {
  ({ status } = useOpenBoard('board'));
  return null;
}

test('opens a board that could not be reached as soon as there is a connection', async () => {
  open.mockResolvedValueOnce({ ok: false, reason: 'unreachable' }).mockResolvedValueOnce({ ok: true, session: {} });
  const root = createRoot(document.createElement('div'));
  await act(async () => root.render(<Board />));
  expect(status).toBe('failed');
  await act(async () => dispatchEvent(new Event('online')));
  expect(status).toBe('open');
  act(() => root.unmount());
});

// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { createStore } from 'zustand/vanilla';
import { codedError } from '../../../shared/errors/codedError.ts';
import type { BoardOpening } from './useOpenBoard.ts';

const open = vi.fn();
const store = createStore<{ projects: object[] }>(() => ({ projects: [] }));
vi.mock('../index.ts', () => ({ openBoards: { open, moved: createStore(() => ({})) }, projects: { store } }));

const { useOpenBoard } = await import('./useOpenBoard.ts');

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

let opening: BoardOpening;
function Board({ id = 'board' }) {
  opening = useOpenBoard(id);
  return null;
}

test.each<[string, reason: string, change: () => void]>([
  ['there is a connection', 'unreachable', () => void dispatchEvent(new Event('online'))],
  ['its team is listed', 'gone', () => store.setState({ projects: [{ boards: [{ id: 'board' }] }] })],
])('opens a board by itself as soon as %s', async (_case, reason, change) => {
  open.mockResolvedValueOnce({ ok: false, reason }).mockResolvedValueOnce({ ok: true, session: {} });
  const root = createRoot(document.createElement('div'));
  await act(async () => root.render(<Board />));
  expect(opening.status).toBe('failed');
  await act(async () => change());
  expect(opening.status).toBe('open');
  act(() => root.unmount());
});

test('names the images that keep the other board open, and opens as soon as they are added', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  open.mockRejectedValueOnce(codedError('close_image_preparation_pending')).mockResolvedValueOnce({ ok: true });
  const root = createRoot(document.createElement('div'));
  await act(async () => root.render(<Board />));
  expect(opening).toMatchObject({ status: 'failed', reason: 'images-pending' });
  await act(async () => void vi.advanceTimersByTime(2_000));
  expect(opening.status).toBe('open');
  act(() => root.unmount());
  vi.useRealTimers();
});

test('shows no closed board while it opens again, also if the next board never opened', async () => {
  open.mockResolvedValueOnce({ ok: true, session: {} }).mockReturnValue(new Promise(() => {}));
  const root = createRoot(document.createElement('div'));
  await act(async () => root.render(<Board />));
  expect(opening.status).toBe('open');
  await act(async () => root.render(<Board id="other" />));
  await act(async () => root.render(<Board />));
  expect(opening.status).toBe('opening');
  act(() => root.unmount());
});

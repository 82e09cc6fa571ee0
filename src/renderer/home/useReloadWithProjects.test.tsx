// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, it, vi } from 'vitest';
import { createStore } from 'zustand/vanilla';
import { useReloadWithProjects } from './useReloadWithProjects.ts';

const { store } = vi.hoisted(() => ({ store: { current: null as unknown } }));
vi.mock('../project/index.ts', () => ({
  projects: {
    get store() {
      return store.current;
    },
  },
}));
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

function Section({ reload }: { reload: () => Promise<void> }) {
  useReloadWithProjects(reload);
  return null;
}

it('reloads when other projects are listed, edit rights or the connection are back, but not on each change', () => {
  const own = { id: 'own', boards: [{ id: 'a' }] as object[] };
  const list = createStore(() => ({ projects: [own], isOffline: true }));
  store.current = list;
  const reload = vi.fn(async () => {});
  const root = createRoot(document.body);
  act(() => root.render(<Section reload={reload} />));
  act(() => list.setState({ projects: [{ ...own }] }));
  expect(reload).not.toHaveBeenCalled();
  act(() => list.setState({ projects: [own, { id: 'team', boards: [{ id: 'b' }] }] }));
  expect(reload).toHaveBeenCalledOnce();
  act(() => list.setState({ projects: [own, { id: 'team', boards: [{ id: 'c' }] }] }));
  expect(reload).toHaveBeenCalledTimes(2);
  act(() => list.setState({ projects: [own, { id: 'team', boards: [{ id: 'c', shareRole: 'viewer' }] }] }));
  expect(reload).toHaveBeenCalledTimes(3);
  act(() => list.setState({ isOffline: false }));
  expect(reload).toHaveBeenCalledTimes(4);
  act(() => root.unmount());
});

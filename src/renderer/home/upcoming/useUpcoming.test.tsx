// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, it, vi } from 'vitest';
import { createStore } from 'zustand/vanilla';
import type { ProjectId } from '../../../shared/ids.ts';
import { useUpcoming } from './useUpcoming.ts';

const { parts } = vi.hoisted(() => ({
  parts: { store: null as unknown, saving: null as unknown, read: null as unknown },
}));
vi.mock('../../project/index.ts', () => ({
  projects: {
    get store() {
      return parts.store;
    },
  },
  openBoards: { all: () => [{ saving: parts.saving, people: null }] },
}));
vi.mock('../figures/homeReads.ts', () => ({ readUpcomingPlanning: () => (parts.read as () => unknown)() }));
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

function Section() {
  useUpcoming('a' as ProjectId);
  return null;
}

it('reads the schedule again when it has been saved', async () => {
  const saving = createStore(() => ({ status: 'saving' }));
  const read = vi.fn(async () => ({ data: [] }));
  Object.assign(parts, { store: createStore(() => ({ projects: [], isOffline: false })), saving, read });
  const root = createRoot(document.body);
  await act(async () => root.render(<Section />));
  const before = read.mock.calls.length;
  await act(async () => saving.setState({ status: 'saved' }));
  expect(read).toHaveBeenCalledTimes(before + 1);
  act(() => root.unmount());
});

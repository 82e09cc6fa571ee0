// @vitest-environment jsdom
import { expect, test, vi } from 'vitest';
import { createStore } from 'zustand/vanilla';
import { followTabs } from './tabs.ts';

/**
 * Vitest moves `vi.mock` above the imports, so its factory can only use variables that were
 * hoisted too.
 */
const { parts } = vi.hoisted(() => ({ parts: { store: null as unknown, session: null as unknown } }));
vi.mock('./index.ts', () => ({
  openBoards: { get: () => parts.session, close: async () => {} },
  projectActions: {},
  projects: {
    // Read at each access, because the test fills in the store after the mock has been created.
    get store() {
      return parts.store;
    },
    commitProjectState: () => {},
  },
}));
vi.mock('./live/lostEdits.ts', () => ({ lostEditsOf: () => null }));

test.each([
  // The user can still save the schedule as a new project, which then opens.
  ['deleted-elsewhere', '#/planning?id=a'],
  ['saved', '#/home'],
])('shows the right page when the project of a schedule with the state "%s" is lost', async (status, hash) => {
  const folder = { id: 'f', boards: [{ id: 'a', name: 'A', readOnly: true }] };
  const openTabs = [{ boardId: 'a' }];
  const store = createStore(() => ({ projects: [folder], openTabs, currentProjectId: 'f', currentBoardId: 'a' }));
  Object.assign(parts, { store, session: { saving: createStore(() => ({ status })) } });
  location.hash = '#/planning?id=a';
  const release = followTabs();
  // Dropping the project makes the subscriber of `followTabs` treat its board as lost.
  store.setState({ projects: [] });
  // Closing a lost board awaits promises. A timer fires after those microtasks, when the page has
  // settled.
  await new Promise((resolve) => setTimeout(resolve));
  expect(location.hash).toBe(hash);
  release();
});

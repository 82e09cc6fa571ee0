// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, onTestFinished, test, vi } from 'vitest';
import { createStore } from 'zustand';

/**
 * Each entry is named after its board, and only the first of these boards exists in the mocked
 * project below.
 */
const items = ['open', 'deleted'].map((boardId) => ({ historyId: boardId, boardId, recipe: null, result: null }));
vi.mock('../../bridge/index.ts', () => ({
  invokeMain: async () => ({ items, nextCursor: null }),
  invokeMainSync: () => null,
  captureAccountScope: () => null,
  isAccountScopeCurrent: () => true,
}));
// The project contains `open` and `current`. The board `deleted` is missing, which is how the hook
// can tell that it no longer exists.
vi.mock('../../project/index.ts', () => ({
  projects: { store: createStore(() => ({ projects: [{ boards: [{ id: 'open' }, { id: 'current' }] }] })) },
  teams: {},
}));
// Empty modules keep the imports of the component from loading their real dependencies. They
// suffice as long as the hook reads none of their exports.
vi.mock('../kit/source/sourceAssets.ts', () => ({}));
vi.mock('../tools/registry.ts', () => ({}));
vi.mock('./HistoryGrid.tsx', () => ({}));
vi.mock('./historyList.ts', () => ({}));

const { useTeamHistory } = await import('./TeamHistoryList.tsx');

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

let boardIds: unknown[] = [];
function List() {
  boardIds = useTeamHistory({ organizationId: 'team', boardId: 'current' }).entries.map(({ boardId }) => boardId);
  return null;
}

test('reads the results of deleted boards through the current board', async () => {
  const root = createRoot(document.createElement('div'));
  onTestFinished(() => act(() => root.unmount()));
  await act(async () => root.render(<List />));
  // An entry of an existing board keeps its `boardId`, and the other one gets the board passed to
  // the hook.
  expect(boardIds).toEqual(['open', 'current']);
});

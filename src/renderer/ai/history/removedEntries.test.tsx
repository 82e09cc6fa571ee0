// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import type { HistoryEntry } from '../../../shared/history/historyEntry.ts';

/**
 * Stays pending until the test resolves it, so that the list can be checked while the deletion is
 * still running.
 */
const deletion = Promise.withResolvers<{ success: boolean }>();
const listed = ['a', 'b', 'c'].map((id) => ({ id }) as HistoryEntry);
/**
 * Every query answers with all three entries, including the one being deleted. A refresh during
 * the deletion would therefore bring `b` back if the list did not keep hiding it.
 */
const invokeMain = async (channel: string) =>
  channel === 'history:query' ? { entries: listed, hasMore: true, source: 'remote' } : deletion.promise;
vi.mock('../../bridge/index.ts', () => ({
  invokeMain,
  captureAccountScope: () => null,
  isAccountScopeCurrent: () => true,
  useMainEvent: () => {},
}));
vi.mock('../tools/registry.ts', () => ({ allAiTools: () => [], aiToolOf: () => null, toolOfEntry: () => null }));

/**
 * Imported only here because the mock factory reads `invokeMain`, which must be initialized before
 * `historyList.ts` loads the bridge.
 */
const { refreshHistoryLists, useHistoryList } = await import('./historyList.ts');

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

let list: ReturnType<typeof useHistoryList> | undefined;
const shown = () => list?.entries.map(({ id }) => id);

function List() {
  list = useHistoryList({ pageSize: 2 });
  return null;
}

test('hides entries while they are deleted, and shows them again if that fails', async () => {
  await act(async () => createRoot(document.body).render(<List />));
  expect(shown()).toEqual(['a', 'b', 'c']);

  let removed: Promise<boolean> | undefined;
  act(() => {
    removed = list?.remove([{ id: 'b' } as HistoryEntry]);
  });
  await act(async () => refreshHistoryLists());
  expect(shown()).toEqual(['a', 'c']);

  await act(async () => {
    // The deletion ends without an exception but with `success: false`, which must also bring `b`
    // back to its old position.
    deletion.resolve({ success: false });
    await removed;
  });
  expect(shown()).toEqual(['a', 'b', 'c']);
});

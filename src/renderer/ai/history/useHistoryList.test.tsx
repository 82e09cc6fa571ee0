// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { HistoryEntry } from '../../../shared/history/historyEntry.ts';

const PAGE_SIZE = 2;
/**
 * The state of the pretended server. Tests change it between calls to imitate other computers or a
 * lost connection.
 */
const server = {
  ids: [] as string[],
  source: 'remote',
  deletion: Promise.withResolvers<{ success: boolean }>(),
};
/**
 * Pages are counted from the newest entry, so entries added in front move all later pages. For
 * `abcdef`, page 1 is `cd`, and `hasMore` is true because four entries remain from there and a
 * page holds two. Every channel other than the query waits for the deletion.
 */
async function invokeMain(channel: string, { page = 0 }: { page?: number }): Promise<unknown> {
  if (channel !== 'history:query') return server.deletion.promise;
  const rest = server.ids.slice(page * PAGE_SIZE);
  // The later an id is in the alphabet, the older is the entry.
  const entries = rest.slice(0, PAGE_SIZE).map(entryOf);
  return { entries, hasMore: rest.length > PAGE_SIZE, source: server.source };
}
/**
 * The negative character code serves as the time in milliseconds: `a` is at -97 and `b` at -98, so
 * `b` is older.
 */
const entryOf = (id: string) => ({ id, createdAt: new Date(-id.charCodeAt(0)).toISOString() }) as HistoryEntry;
vi.mock('../../bridge/index.ts', () => ({
  invokeMain,
  captureAccountScope: () => null,
  isAccountScopeCurrent: () => true,
  useMainEvent: () => {},
}));
vi.mock('../tools/registry.ts', () => ({ allAiTools: () => [], aiToolOf: () => null, toolOfEntry: () => null }));

/**
 * Must come after the constants above, because the mocked bridge reads `invokeMain` when this
 * import loads it.
 */
const { refreshHistoryLists, useHistoryList } = await import('./historyList.ts');

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

let list: ReturnType<typeof useHistoryList> | undefined;
const shown = () => list?.entries.map(({ id }) => id).join('');

function List() {
  list = useHistoryList({ pageSize: PAGE_SIZE });
  return null;
}

/**
 * Every test gets a new deletion promise, because a settled one can't become pending again.
 * Unmounting afterwards keeps the component of an earlier test from overwriting the shared `list`.
 */
async function openList(ids: string): Promise<void> {
  server.ids = [...ids];
  server.deletion = Promise.withResolvers();
  const root = createRoot(document.createElement('div'));
  onTestFinished(() => act(() => root.unmount()));
  await act(async () => root.render(<List />));
}
const loadMore = () => act(async () => list?.more());

test('hides entries while they are deleted, and shows them again if that fails', async () => {
  await openList('abcdef');
  await loadMore();
  await loadMore();
  expect(shown()).toBe('abcdef');

  let removed: Promise<boolean> | undefined;
  act(() => {
    // The two entries come from different pages, so hiding must work beyond the first page, which
    // holds only `ab`.
    removed = list?.remove([entryOf('b'), entryOf('e')]);
  });
  await act(async () => refreshHistoryLists());
  expect(shown()).toBe('acdf');

  await act(async () => {
    server.deletion.resolve({ success: false });
    await removed;
  });
  expect(shown()).toBe('abcdef');
});

test('leaves out no entries after another computer has added more than one page', async () => {
  await openList('ghij');
  await loadMore();
  // Four new entries fill two pages. The first page is now `cd` and shares no entry with the
  // loaded `ghij`, so the list must notice the gap and also load `ef`.
  server.ids = [...'cdefghij'];
  await act(async () => refreshHistoryLists());
  while (list?.hasMore) await loadMore();
  expect(shown()).toBe('cdefghij');
});

// The cases cover a deleted newest entry, a deleted entry between two others, and a history that
// has become empty.
test.each([
  ['bcdefg', 'cdefg'],
  ['abc', 'ac'],
  ['ab', ''],
])('removes entries that another computer has deleted: %s → %s', async (before, after) => {
  await openList(before);
  while (list?.hasMore) await loadMore();
  server.ids = [...after];
  await act(async () => refreshHistoryLists());
  while (list?.hasMore) await loadMore();
  expect(shown()).toBe(after);
});

test('goes on to older entries although another computer has added some', async () => {
  await openList('bcdefg');
  server.ids = [...'abcdefg'];
  // The new `a` moves the pages, so page 1 is now `cd` and repeats `c`, which is already shown.
  // The limit of five rounds ends the test if the list never reaches the end. Without a refresh,
  // `a` itself stays out.
  for (let page = 0; page < 5 && list?.hasMore; page += 1) await loadMore();
  expect(shown()).toBe('bcdefg');
});

test('lists all entries again after a part was loaded without the server', async () => {
  await openList('abcdef');
  // The fallback lacks `c`, `d` and `e`, so its answer leaves a gap between `b` and `f` that must
  // be filled once the server is back.
  Object.assign(server, { ids: [...'abf'], source: 'sqlite-fallback' });
  await loadMore();
  expect(shown()).toBe('abf');
  expect(list).toMatchObject({ isOffline: true, hasMore: false });

  Object.assign(server, { ids: [...'abcdef'], source: 'remote' });
  await act(async () => refreshHistoryLists());
  expect(list?.isOffline).toBe(false);
  while (list?.hasMore) await loadMore();
  expect(shown()).toBe('abcdef');
});

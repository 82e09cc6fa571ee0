import { expect, test } from 'vitest';
import type { InvokeMain } from '../../../bridge/index.ts';
import { createPages } from './index.ts';

test.each([
  ['c', -1, ['a', 'c', 'b']],
  ['a', 1, ['b', 'a', 'c']],
  // It became the first page after this window had loaded the list.
  ['a', -1, ['a', 'b', 'c']],
] as const)('moves page "%s" by %i although a colleague has added a page', async (pageId, step, expected) => {
  let ids = ['a', 'b'];
  const invoke = async (_channel: string, { orderedIds }: { orderedIds?: string[] }) => {
    if (orderedIds && orderedIds.toSorted().join() !== ids.toSorted().join())
      return { success: false, error: 'page_order_invalid' };
    ids = orderedIds ?? ids;
    return { success: true, pages: ids.map((id) => ({ id, boardId: 'board' })) };
  };
  const { lists } = createPages({ invoke: invoke as unknown as InvokeMain });
  await lists.loadPages('board');
  ids = ['a', 'b', 'c'];
  await lists.movePage('board', pageId, step);
  expect(ids).toEqual(expected);
});

test('reads a list once for a board that was just opened, and keeps it if nothing has changed', async () => {
  let reads = 0;
  const invoke = async () => {
    reads += 1;
    return { success: true, pages: [{ id: 'p', boardId: 'board', title: 'Oak' }] };
  };
  const { lists, store } = createPages({ invoke: invoke as unknown as InvokeMain });
  await lists.loadPages('board');
  const { pagesByBoard } = store.getState();
  lists.freshen('board');
  expect(reads).toBe(1);
  await lists.loadPages('board');
  expect(store.getState().pagesByBoard).toBe(pagesByBoard);
});

test('keeps the new title of a page if an earlier list arrives late', async () => {
  const page = { id: 'p', boardId: 'board', title: 'Old' };
  const late = Promise.withResolvers<void>();
  const invoke = async (channel: string, { title }: { title?: string }) => {
    const pages = [{ ...page }];
    if (channel === 'pages:list' && page.title === 'Old') await late.promise;
    if (title) page.title = title;
    return { success: true, granted: true, page: { ...page }, pages };
  };
  const { lists, store } = createPages({ invoke: invoke as unknown as InvokeMain });
  const reading = lists.loadPages('board');
  await lists.renamePage('p', 'New');
  late.resolve();
  await reading;
  expect(store.getState().pagesByBoard.board).toMatchObject([{ title: 'New' }]);
});

test.each([
  ['opens the same page', {}],
  ['opens the page in which the other one is already writing', { revision: 1 }],
])('%s when two people open a new card at the same moment', async (_, change) => {
  const stored = new Map<string, object>();
  const invoke = async (channel: string, { pageId = '', boardId = '' }) => {
    if (channel === 'pages:list') return { success: true, pages: [...stored.values()] };
    if (channel === 'pages:create' && stored.has(pageId)) return { success: false, error: 'page_already_exists' };
    const page = { id: pageId, boardId, title: 'Notes', revision: 0 };
    stored.set(pageId, { ...page, ...change });
    return { success: true, page };
  };
  const [mina, jun] = [1, 2].map(() => createPages({ invoke: invoke as unknown as InvokeMain }).lists);
  const open = (lists = mina) => lists?.createPageOfCard('board', 'Notes', 'page_of_card');
  const [first, second] = [await open(), await open(jun)];
  expect(second?.id).toBe(first?.id);
  expect(stored.size).toBe(1);
});

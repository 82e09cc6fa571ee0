import { expect, test, vi } from 'vitest';
import { addPageAfter } from './addPageAfter.ts';
import type { SlideSession } from './slideSession.ts';

test.each([
  ['first', 1, ['first', 'new4', 'second', 'third']],
  ['third', 1, ['first', 'second', 'third', 'new4']],
  ['first', 2, ['first', 'new4', 'new5', 'second', 'third']],
])('adds pages after the %s one and leaves them open, with %i clicks', async (pageId, clicks, expected) => {
  let pages = ['first', 'second', 'third'].map((id) => ({ id }));
  const changePages = vi.fn(async (change: { pageIds?: string[] }) => {
    pages = change.pageIds?.map((id) => ({ id })) ?? [...pages, { id: `new${pages.length + 1}` }];
    return { document: { pages, activePageId: `new${pages.length}` } };
  });
  const openPage = vi.fn();
  const withoutInput = vi.fn((task: () => Promise<void>) => task());
  const session = { store: { getState: () => ({ document: { pages } }) }, withoutInput, changePages, openPage };
  const add = () => addPageAfter(session as unknown as SlideSession, pageId, { operation: 'duplicate-page', pageId });
  const additions = Array.from({ length: clicks }, add);
  expect(withoutInput).toHaveBeenCalledTimes(clicks);
  await Promise.all(additions);
  expect(pages.map(({ id }) => id)).toEqual(expected);
  expect(openPage).not.toHaveBeenCalled();
});

test('leaves the master page, or the texts of the new page would appear on every page', async () => {
  const openPage = vi.fn();
  const session = {
    store: { getState: () => ({ document: { pages: [{ id: 'first' }] }, isMasterOpen: true }) },
    withoutInput: (task: () => Promise<void>) => task(),
    changePages: async () => ({ document: { pages: [{ id: 'first' }, { id: 'new' }], activePageId: 'new' } }),
    openPage,
  };
  await addPageAfter(session as unknown as SlideSession, 'first', { operation: 'create-page' });
  expect(openPage).toHaveBeenCalledWith('new');
});

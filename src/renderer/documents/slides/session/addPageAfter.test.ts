import { expect, test, vi } from 'vitest';
import { addPageAfter } from './addPageAfter.ts';
import type { SlideSession } from './slideSession.ts';

test.each([
  ['first', ['first', 'new', 'second', 'third']],
  ['third', ['first', 'second', 'third', 'new']],
])('adds a page after the %s one and leaves it open', async (pageId, expected) => {
  let pages = ['first', 'second', 'third'].map((id) => ({ id }));
  const changePages = vi.fn(async (change: { pageIds?: string[] }) => {
    pages = change.pageIds?.map((id) => ({ id })) ?? [...pages, { id: 'new' }];
    return { document: { pages, activePageId: 'new' } };
  });
  const openPage = vi.fn();
  const session = { store: { getState: () => ({ document: { pages } }) }, changePages, openPage };
  await addPageAfter(session as unknown as SlideSession, pageId, { operation: 'duplicate-page', pageId });
  expect(pages.map(({ id }) => id)).toEqual(expected);
  expect(openPage).not.toHaveBeenCalled();
});

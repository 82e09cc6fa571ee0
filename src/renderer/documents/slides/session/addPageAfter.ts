import type { SlideSession } from './slideSession.ts';

/** Adds a page after another one and opens it. The store adds pages at the end, where users would have to look for them. */
export async function addPageAfter(
  session: Pick<SlideSession, 'store' | 'changePages' | 'openPage'>,
  pageId: string,
  change: Parameters<SlideSession['changePages']>[0],
): Promise<void> {
  const known = new Set(session.store.getState().document?.pages.map(({ id }) => id));
  const { document } = await session.changePages(change);
  const ids = document.pages.map(({ id }) => id);
  const added = ids.find((id) => !known.has(id));
  if (!added) return;
  const pageIds = ids.filter((id) => id !== added);
  pageIds.splice(pageIds.indexOf(pageId) + 1, 0, added);
  if (pageIds.join() !== ids.join()) await session.changePages({ operation: 'reorder-pages', pageIds });
  if (added !== document.activePageId) await session.openPage(added);
}

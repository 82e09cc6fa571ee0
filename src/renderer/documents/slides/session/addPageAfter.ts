import { createKeyedQueue } from '../../../../shared/async/keyedQueue.ts';
import type { SlideSession } from './slideSession.ts';

type Session = Pick<SlideSession, 'store' | 'withoutInput' | 'changePages' | 'openPage'>;
type Change = Parameters<SlideSession['changePages']>[0];

/** The new order has to contain all pages, so another page must not be added before it is stored. */
const additions = createKeyedQueue();
let waiting = 0;
/** For each page, the one that was added after it since the first of several quick clicks. */
const followers = new Map<string, string>();

/** Adds a page after another one and opens it. The store adds pages at the end, where users would have to look for them. */
export async function addPageAfter(session: Session, pageId: string, change: Change): Promise<void> {
  waiting += 1;
  try {
    // The queue starts a moment later. A text that the user begins right after Ctrl+D would be lost with the old page.
    await session.withoutInput(() =>
      additions.run(session.store.getState().document?.id ?? '', () => add(session, pageId, change)),
    );
  } finally {
    waiting -= 1;
    if (waiting === 0) followers.clear();
  }
}

async function add(session: Session, clickedId: string, change: Change): Promise<void> {
  // Quick clicks name the same page, and would otherwise add their pages in reverse order.
  let pageId = clickedId;
  for (let next = followers.get(pageId); next; next = followers.get(pageId)) pageId = next;
  const known = new Set(session.store.getState().document?.pages.map(({ id }) => id));
  const { document } = await session.changePages(change);
  const ids = document.pages.map(({ id }) => id);
  const added = ids.find((id) => !known.has(id));
  if (!added) return;
  followers.set(pageId, added);
  const pageIds = ids.filter((id) => id !== added);
  pageIds.splice(pageIds.indexOf(pageId) + 1, 0, added);
  if (pageIds.join() !== ids.join()) await session.changePages({ operation: 'reorder-pages', pageIds });
  // Also leave the master page. Otherwise, what the user adds next would appear on every page.
  const { isMasterOpen } = session.store.getState();
  if (isMasterOpen || added !== document.activePageId) await session.openPage(added);
}

import { type InvokeMain, invokeMain } from '../../../bridge/index.ts';
import { createPageEditLeases } from '../../items/pageEditLeases.ts';
import { createPageDetail } from './pageDetail.ts';
import { createPageDrafts, type PageDrafts } from './pageDrafts.ts';
import { createPageLists } from './pageLists.ts';
import { createPagesState } from './pagesState.ts';

export function createPages({
  invoke = invokeMain,
  drafts = createPageDrafts(),
}: {
  invoke?: InvokeMain;
  drafts?: PageDrafts;
} = {}) {
  const store = createPagesState();
  const leases = createPageEditLeases({
    acquire: (pageId) => invoke('pages:acquire-edit', { pageId }),
    release: (pageId) => invoke('pages:release-edit', { pageId }),
    status: (pageId) => invoke('pages:edit-status', { pageId }),
  });
  const lists = createPageLists({ store, leases, invoke });
  return { store, leases, lists, detail: createPageDetail({ store, leases, invoke, drafts, lists }) };
}

/** The pages of this window. */
export const pages = createPages();

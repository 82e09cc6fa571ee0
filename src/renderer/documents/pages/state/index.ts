/*
 * Builds the state of the pages: a store, edit leases, the lists and the open page, all connected
 * to one another. It also creates the instance that this window uses and has its draft persisted
 * on account cleanup, unless the account was deleted.
 */
import { type InvokeMain, invokeMain } from '../../../bridge/index.ts';
import { createDrafts, type Drafts } from '../../../platform/drafts/drafts.ts';
import { onAccountCleanup } from '../../../platform/session/accountCleanup.ts';
import { createPageEditLeases } from '../../items/pageEditLeases.ts';
import { createPageDetail } from './pageDetail.ts';
import { createPageLists } from './pageLists.ts';
import { createPagesState } from './pagesState.ts';

export function createPages({
  invoke = invokeMain,
  drafts = createDrafts('page'),
}: {
  invoke?: InvokeMain;
  drafts?: Drafts;
} = {}) {
  const store = createPagesState();
  const leases = createPageEditLeases({
    acquire: (pageId) => invoke('pages:acquire-edit', { pageId }),
    release: (pageId) => invoke('pages:release-edit', { pageId }),
    status: (pageId) => invoke('pages:edit-status', { pageId }),
  });
  // The lists come first because the open page takes them as a dependency. Both work on the same
  // store and leases.
  const lists = createPageLists({ store, leases, invoke });
  return { store, leases, lists, detail: createPageDetail({ store, leases, invoke, drafts, lists }) };
}

/** The pages in this window. */
export const pages = createPages();

// Save the draft now: the page reloads after signing out, which would cancel a pending write.
onAccountCleanup(({ reason }) => (reason === 'account-deleted' ? undefined : pages.detail.persistDraft()));

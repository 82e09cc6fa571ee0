/** The pages of each board, and all actions except for editing their content. */

import { createSingleFlight } from '../../../../shared/async/singleFlight.ts';
import type { CopiedItem } from '../../../../shared/channels/itemCopy.ts';
import type { TrashedItem } from '../../../../shared/channels/itemTrash.ts';
import type { PageFailure, PageRecord } from '../../../../shared/channels/pages.ts';
import { codedError, messageOf } from '../../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import type { PageBlock } from '../../../../shared/pages/pageBlocks.ts';
import { memberOf } from '../../../../shared/records/memberOf.ts';
import type { InvokeMain } from '../../../bridge/index.ts';
import { createListReads } from '../../items/listReads.ts';
import type { createPageEditLeases } from '../../items/pageEditLeases.ts';
import { createRepeatableCreation } from '../../items/repeatableCreation.ts';
import type { PagesStore } from './pagesState.ts';

export interface PagePorts {
  store: PagesStore;
  leases: ReturnType<typeof createPageEditLeases>;
  invoke: InvokeMain;
}

const FRESH_MS = 10_000;

export type PageLists = ReturnType<typeof createPageLists>;

export function createPageLists({ store, leases, invoke }: PagePorts) {
  const pagesOf = (boardId: ProjectId) => memberOf(store.getState().pagesByBoard, boardId);
  const readAt = new Map<string, number>();
  const { noteChange, read } = createListReads();

  function keep(boardId: ProjectId, pages: readonly PageRecord[]): void {
    store.setState(({ pagesByBoard }) => ({ pagesByBoard: { ...pagesByBoard, [boardId]: pages } }));
  }

  /** An unchanged list is not replaced, because every card of its pages would be rendered again. */
  function keepRead(boardId: ProjectId, pages: readonly PageRecord[]): void {
    if (JSON.stringify(pages) !== JSON.stringify(pagesOf(boardId))) keep(boardId, pages);
  }

  /** Updates the list entry of a page, without its content. */
  function adopt({ content: _, ...summary }: PageRecord): void {
    const page = { ...summary, content: [], contentLoaded: false };
    const pages = pagesOf(page.boardId) ?? [];
    const isKnown = pages.some(({ id }) => id === page.id);
    keep(page.boardId, isKnown ? pages.map((held) => (held.id === page.id ? page : held)) : [...pages, page]);
  }

  /** The same after this window has created the page, or changed what lists show of it. */
  function adoptChange(page: PageRecord): void {
    noteChange(page.boardId);
    adopt(page);
  }

  /** Returns false if the list could not be read. */
  async function loadPages(boardId: ProjectId): Promise<boolean> {
    readAt.set(boardId, Date.now());
    store.setState({ loading: true, error: null });
    try {
      keepRead(boardId, accepted(await read(boardId, () => invoke('pages:list', { boardId }))).pages);
      store.setState({ loading: false });
      return true;
    } catch (error) {
      store.setState({ loading: false, error: messageOf(error) });
      return false;
    }
  }

  function findPage(pageId: string): PageRecord | undefined {
    return Object.values(store.getState().pagesByBoard)
      .flat()
      .find(({ id }) => id === pageId);
  }

  const create = createRepeatableCreation('page', (id) => findPage(id) !== undefined);
  const reloads = createSingleFlight<boolean>();
  const deletedIds = new Set<string>();

  return {
    adopt,
    adoptChange,
    loadPages,

    /** Reloads an outdated list. The cards of a board all call this at once, which causes only one request. */
    freshen(boardId: ProjectId): void {
      if (Math.abs(Date.now() - (readAt.get(boardId) ?? 0)) >= FRESH_MS) void loadPages(boardId);
    },

    /**
     * Returns true if a page that is missing from our lists was deleted. Reloads the lists first, because somebody else
     * may have created the page in the meantime.
     */
    async isDeleted(pageId: string, boardIds: readonly string[]): Promise<boolean> {
      if (!deletedIds.has(pageId)) {
        const reads = await Promise.all(boardIds.map((id) => reloads.run(id, () => loadPages(id))));
        if (findPage(pageId) || reads.includes(false)) return false;
        deletedIds.add(pageId);
      }
      return true;
    },

    /** Reloads the whole list, which also updates the pages and titles that other people have changed. */
    async hasNewerRevision(pageId: string, revision: number): Promise<boolean> {
      const boardId = findPage(pageId)?.boardId;
      const readList = (id: ProjectId) => read(id, () => invoke('pages:list', { boardId: id }));
      const answer = boardId ? await readList(boardId).catch(() => null) : null;
      if (!boardId || !answer?.success) return false;
      keepRead(boardId, answer.pages);
      return findPage(pageId)?.revision !== revision;
    },

    /** Creates a page. The server gives this window the edit lease, which is released at once. */
    async createPage(boardId: ProjectId, title = '', initialContent: readonly PageBlock[] = []): Promise<PageRecord> {
      const request = { boardId, title, initialContent };
      const { page } = await create(request, async (pageId) =>
        accepted(await invoke('pages:create', { ...request, pageId })),
      );
      adoptChange(page);
      // Opening the page acquires the lease again.
      await invoke('pages:release-edit', { pageId: page.id }).catch(() => {});
      return page;
    },

    /**
     * Creates the page of a card. If several people open a new card at the same moment, all of them request the same id and
     * get the same page. With an id of their own, each would write in a page that the others don't see on the board.
     */
    async createPageOfCard(boardId: ProjectId, title: string, pageId: string): Promise<PageRecord> {
      const request = { boardId, title, initialContent: [], pageId };
      const answer = await invoke('pages:create', request);
      // A colleague may already be writing in the page.
      if (!answer.success && ['page_already_exists', 'pages_create_failed'].includes(answer.error)) {
        const isRead = await loadPages(boardId);
        const created = findPage(pageId);
        if (created) return created;
        // The page was deleted, or belongs to the project from which this one was duplicated.
        if (isRead && answer.error === 'page_already_exists') return this.createPage(boardId, title);
      }
      const { page } = accepted(answer);
      adoptChange(page);
      await invoke('pages:release-edit', { pageId }).catch(() => {});
      return page;
    },

    async renamePage(pageId: string, title: string): Promise<void> {
      const renamed = await leases.withPageEditLease(pageId, () => invoke('pages:rename', { pageId, title }));
      adoptChange(accepted(renamed).page);
    },

    async changeIcon(pageId: string, icon: string | null): Promise<void> {
      const changed = await leases.withPageEditLease(pageId, () => invoke('pages:update-icon', { pageId, icon }));
      adoptChange(accepted(changed).page);
    },

    async movePage(boardId: ProjectId, pageId: string, step: -1 | 1): Promise<void> {
      // The server refuses an order that lacks the pages that others have created in the meantime.
      await loadPages(boardId);
      const orderedIds = (pagesOf(boardId) ?? []).map(({ id }) => id);
      const from = orderedIds.indexOf(pageId);
      if (from < 0) return;
      orderedIds.splice(from, 1);
      orderedIds.splice(Math.max(0, from + step), 0, pageId);
      const { pages } = accepted(await invoke('pages:reorder', { boardId, orderedIds }));
      noteChange(boardId);
      keep(boardId, pages);
    },

    /** Copying to the same project creates a duplicate. */
    async copyPage(itemId: string, targetBoardId: ProjectId, title: string | null): Promise<CopiedItem> {
      const { item } = accepted(await invoke('item-copy:copy', { kind: 'page', itemId, targetBoardId, title }));
      noteChange(targetBoardId);
      await loadPages(targetBoardId);
      return item;
    },

    async trashPage({ id, boardId }: PageRecord): Promise<void> {
      await leases.deleteWithLease(id, () => invoke('pages:soft-delete', { pageId: id }));
      noteChange(boardId);
      keep(
        boardId,
        (pagesOf(boardId) ?? []).filter((page) => page.id !== id),
      );
    },

    async listTrash(boardId: ProjectId): Promise<readonly TrashedItem[]> {
      return accepted(await invoke('item-trash:list', { boardIds: [boardId] })).items.filter(
        ({ kind }) => kind === 'page',
      );
    },

    async restorePage({ id, boardId }: TrashedItem): Promise<void> {
      accepted(await invoke('item-trash:restore', { kind: 'page', itemId: id }));
      noteChange(boardId);
      await loadPages(boardId);
    },
  };
}

/** Returns the answer if it is successful. Otherwise throws an error with its code. */
export function accepted<Answer extends { success: true } | PageFailure>(
  answer: Answer,
): Extract<Answer, { success: true }> {
  if (answer.success) return answer as Extract<Answer, { success: true }>;
  throw codedError((answer as PageFailure).error);
}

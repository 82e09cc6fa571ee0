/** The pages of each board, and what can be done with them beside writing. */
import { createSingleFlight } from '../../../../shared/async/singleFlight.ts';
import type { TrashedItem } from '../../../../shared/channels/itemTrash.ts';
import type { PageFailure, PageRecord } from '../../../../shared/channels/pages.ts';
import { codedError, messageOf } from '../../../../shared/errors/codedError.ts';
import type { PageBlock } from '../../../../shared/pages/pageBlocks.ts';
import type { InvokeMain } from '../../../bridge/index.ts';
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
  const pagesOf = (boardId: string) => store.getState().pagesByBoard[boardId];

  function keep(boardId: string, pages: readonly PageRecord[]): void {
    store.setState(({ pagesByBoard }) => ({ pagesByBoard: { ...pagesByBoard, [boardId]: pages } }));
  }

  /** Takes over what an answer says of one page, without its content. */
  function adopt({ content: _, ...summary }: PageRecord): void {
    const page = { ...summary, content: [], contentLoaded: false };
    const pages = pagesOf(page.boardId) ?? [];
    const isKnown = pages.some(({ id }) => id === page.id);
    keep(page.boardId, isKnown ? pages.map((held) => (held.id === page.id ? page : held)) : [...pages, page]);
  }

  /** Returns whether the list could be read. */
  async function loadPages(boardId: string): Promise<boolean> {
    store.setState({ loading: true, error: null });
    try {
      keep(boardId, accepted(await invoke('pages:list', { boardId })).pages);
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
  const readAt = new Map<string, number>();
  const reloads = createSingleFlight<boolean>();
  const deletedIds = new Set<string>();

  return {
    adopt,
    loadPages,

    /** For the cards of a board, which all ask at once. */
    freshen(boardId: string): void {
      if (Date.now() - (readAt.get(boardId) ?? 0) < FRESH_MS) return;
      readAt.set(boardId, Date.now());
      void loadPages(boardId);
    },

    /**
     * Returns whether a page that is missing from our lists was deleted. The lists are read again for that, because
     * somebody else may have created the page since.
     */
    async isDeleted(pageId: string, boardIds: readonly string[]): Promise<boolean> {
      if (!deletedIds.has(pageId)) {
        const reads = await Promise.all(boardIds.map((id) => reloads.run(id, () => loadPages(id))));
        if (findPage(pageId) || reads.includes(false)) return false;
        deletedIds.add(pageId);
      }
      return true;
    },

    /** Asks for the whole list, because that also brings the new pages and titles of other people. */
    async hasNewerRevision(pageId: string, revision: number): Promise<boolean> {
      const boardId = findPage(pageId)?.boardId;
      const answer = boardId ? await invoke('pages:list', { boardId }).catch(() => null) : null;
      if (!boardId || !answer?.success) return false;
      if (JSON.stringify(answer.pages) !== JSON.stringify(pagesOf(boardId))) keep(boardId, answer.pages);
      return findPage(pageId)?.revision !== revision;
    },

    /** This window may write the new page; its right ends with `leases.letGo`. */
    async createPage(boardId: string, title = '', initialContent: readonly PageBlock[] = []): Promise<PageRecord> {
      const request = { boardId, title, initialContent };
      const { page } = await create(request, async (pageId) =>
        accepted(await invoke('pages:create', { ...request, pageId })),
      );
      adopt(page);
      // Whoever opens it asks for the right anew, which the server gives to the same window at once.
      await invoke('pages:release-edit', { pageId: page.id }).catch(() => {});
      return page;
    },

    async renamePage(pageId: string, title: string): Promise<void> {
      const renamed = await leases.withPageEditLease(pageId, () => invoke('pages:rename', { pageId, title }));
      adopt(accepted(renamed).page);
    },

    async changeIcon(pageId: string, icon: string | null): Promise<void> {
      const changed = await leases.withPageEditLease(pageId, () => invoke('pages:update-icon', { pageId, icon }));
      adopt(accepted(changed).page);
    },

    async movePage(boardId: string, pageId: string, step: -1 | 1): Promise<void> {
      const orderedIds = (pagesOf(boardId) ?? []).map(({ id }) => id);
      const from = orderedIds.indexOf(pageId);
      orderedIds.splice(from, 1);
      orderedIds.splice(from + step, 0, pageId);
      keep(boardId, accepted(await invoke('pages:reorder', { boardId, orderedIds })).pages);
    },

    /** To its own project it is a duplicate. */
    async copyPage(itemId: string, targetBoardId: string, title: string | null): Promise<void> {
      accepted(await invoke('item-copy:copy', { kind: 'page', itemId, targetBoardId, title }));
      await loadPages(targetBoardId);
    },

    async trashPage({ id, boardId }: PageRecord): Promise<void> {
      accepted(await leases.withPageEditLease(id, () => invoke('pages:soft-delete', { pageId: id })));
      keep(
        boardId,
        (pagesOf(boardId) ?? []).filter((page) => page.id !== id),
      );
    },

    async listTrash(boardId: string): Promise<readonly TrashedItem[]> {
      return accepted(await invoke('item-trash:list', { boardIds: [boardId] })).items.filter(
        ({ kind }) => kind === 'page',
      );
    },

    async restorePage({ id, boardId }: TrashedItem): Promise<void> {
      accepted(await invoke('item-trash:restore', { kind: 'page', itemId: id }));
      await loadPages(boardId);
    },
  };
}

/** The answer of a success; a refusal is thrown with its code. */
export function accepted<Answer extends { success: true } | PageFailure>(
  answer: Answer,
): Extract<Answer, { success: true }> {
  if (answer.success) return answer as Extract<Answer, { success: true }>;
  throw codedError((answer as PageFailure).error);
}

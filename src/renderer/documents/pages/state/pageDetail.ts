/**
 * The page that is open in this window. Its editing session saves it; this module adds the functions specific to pages.
 */
import type { Calls } from '../../../../shared/channels/index.ts';
import { messageOf } from '../../../../shared/errors/codedError.ts';
import type { Drafts } from '../../../platform/drafts/drafts.ts';
import { untilImported } from '../../../project/files/runningImports.ts';
import type { SessionState } from '../../items/session/documentKind.ts';
import { createDocumentSession } from '../../items/session/documentSession.ts';
import { createPageKind, type PageContent } from './pageKind.ts';
import type { PageLists, PagePorts } from './pageLists.ts';
import type { PagesState } from './pagesState.ts';

type ReleaseAnswer = Calls['pages:release-edit']['answer'];

/**
 * Connects one editing session to the page store: the session reports its state through the
 * callbacks here, and the methods below update the store around the session's calls.
 */
export function createPageDetail({
  store,
  leases,
  invoke,
  drafts,
  lists,
}: PagePorts & { drafts: Drafts; lists: PageLists }) {
  const session = createDocumentSession<PageContent>({
    kind: createPageKind({ invoke, lists }),
    leases,
    drafts,
    onState(state: Partial<SessionState>) {
      const now = store.getState();
      // A report can leave the status out, in which case the stored one still counts.
      const isEditing = (state.editLeaseStatus ?? now.editLeaseStatus) === 'editing';
      const next: Partial<PagesState> = { ...state, editingPageId: isEditing ? now.selectedPageId : null };
      // Values are compared by identity. If the store already has "editing" and the same page, a
      // report of "editing" changes nothing.
      const hasChanged = Object.entries(next).some(([name, value]) => now[name as keyof PagesState] !== value);
      // Every typed letter reports the same state, and the screens around the editor must not render each time.
      if (hasChanged) store.setState(next);
    },
    onContent: reload,
  });

  function reload(): void {
    // Only the change of the number matters: going from 3 to 4 signals a reload even if the
    // content is equal.
    store.setState(({ contentReloadToken }) => ({ contentReloadToken: contentReloadToken + 1 }));
  }

  // Gives up the edit lease of a page. A null id counts as success and is marked as skipped. A
  // failed release is returned as an answer with an error, not thrown.
  async function endExplicitEdit(pageId: string | null): Promise<ReleaseAnswer & { skipped?: true }> {
    if (!pageId) return { success: true, released: false, error: null, skipped: true };
    const { selectedPageId, detailOpen, editLeaseStatus } = store.getState();
    const isOpen = pageId === selectedPageId && detailOpen;
    // The store turns view-only before the release is awaited, so the page does not look editable
    // while the request runs or after it fails.
    if (isOpen && editLeaseStatus !== 'view-only') {
      store.setState({
        editLeaseStatus: 'view-only',
        editLeaseError: null,
        editLeaseHolder: null,
        editingPageId: null,
      });
      reload();
    }
    try {
      // The open page ends its editing through the session. If that gives no answer, or if another
      // page is meant, the lease is released directly.
      const released = isOpen ? await session.endEditing() : undefined;
      return (released as ReleaseAnswer | undefined) ?? (await invoke('pages:release-edit', { pageId }));
    } catch (error) {
      return { success: false, error: messageOf(error) || 'page_edit_lease_release_failed' };
    }
  }

  return {
    change: session.changeLater,
    changeTitle: session.changeTitle,
    edit: session.edit,
    flush: session.flush,
    watch: session.watch,
    persistDraft: session.persistDraft,
    prepareForClose: session.prepareForClose,
    sendDraft: session.sendDraft,
    hasDraftConflict: session.hasDraftConflict,
    readUnsent: session.readUnsent,
    endExplicitEdit,
    resolveConflict: session.resolveConflict,
    blocks: (): PageContent => session.content() ?? [],

    async openPage(pageId: string): Promise<void> {
      // The session starts opening before the store changes, but is awaited only afterwards. The
      // page is therefore already selected while it loads, and the mark of the page left before is
      // cleared.
      const opened = session.openDocument(pageId);
      store.setState({ selectedPageId: pageId, leftPageId: null, detailOpen: true, detailFlushHandler: session.flush });
      await opened;
    },

    closePage() {
      // Closing starts while the page is still selected. The returned promise tells the caller
      // whether the last changes were sent.
      const closed = session.closeDocument();
      store.setState({ selectedPageId: null, detailOpen: false, detailFlushHandler: null });
      return closed;
    },

    /** Releases the edit lease, so that others can edit the page. */
    async finishEditing(): Promise<void> {
      const { selectedPageId } = store.getState();
      // Compares with the id from before the wait, since the user can open another page during an
      // upload. Editing is then not ended from here.
      const isOpen = () => store.getState().selectedPageId === selectedPageId;
      // Images that arrive later could not be saved if a colleague is editing the page by then.
      if (selectedPageId) await untilImported(selectedPageId);
      if (isOpen()) await session.finishEditing(() => endExplicitEdit(selectedPageId));
    },
  };
}

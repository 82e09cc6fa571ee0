/** Deletes pages, and restores them from the notice, with undo, or from the list of deleted pages. */
import { createStore } from 'zustand/vanilla';
import { codeOf } from '../../../../shared/errors/codedError.ts';
import { callDrawings } from '../session/drawingCalls.ts';
import type { SlideSession } from '../session/slideSession.ts';

/** The page was already restored, or is no longer in the trash. */
const GONE = [
  'drawing_document_page_restore_conflict',
  'drawing_document_page_not_found',
  'drawing_document_page_trash_invalid',
];

type TrashSession = Pick<SlideSession, 'changePages' | 'openPage' | 'documentSpace' | 'id'>;

export function createPageTrash(session: TrashSession) {
  const { documentSpace, id } = session;
  /**
   * The pages that undo restores, the latest last. It does not contain pages that were deleted before other changes that
   * can no longer be undone.
   */
  const deleted = createStore<readonly string[]>(() => []);
  let runningChanges = 0;

  async function track(change: () => Promise<unknown>): Promise<void> {
    runningChanges += 1;
    try {
      await change();
    } finally {
      runningChanges -= 1;
    }
  }

  async function restore(pageId: string): Promise<void> {
    const before = deleted.getState();
    // Do this first: a second undo must restore the page before this one.
    deleted.setState(
      before.filter((other) => other !== pageId),
      true,
    );
    try {
      await track(() => session.changePages({ operation: 'restore-page', pageId }));
    } catch (error) {
      // Otherwise, for example, the open page could not be saved first. The user can undo the deletion afterwards.
      const isRestorable = !GONE.includes(codeOf(error) ?? '');
      if (before.includes(pageId) && isRestorable) deleted.setState((ids) => [...ids, pageId], true);
      throw error;
    }
    await track(() => session.openPage(pageId));
  }

  return {
    deleted,
    restore,
    async remove(pageId: string, nextPageId: string): Promise<void> {
      await track(() => session.changePages({ operation: 'delete-page', pageId }, nextPageId));
      deleted.setState((ids) => [...ids, pageId], true);
    },
    /** Returns whether this module is deleting or restoring a page. */
    isChanging: () => runningChanges > 0,
    /** Call it when later changes can no longer be undone. Undo would otherwise restore a page from long before them. */
    forgetUndo(): void {
      if (deleted.getState().length > 0) deleted.setState([], true);
    },
    async undo(): Promise<void> {
      const last = deleted.getState().at(-1);
      if (last) await restore(last);
    },
    list: async () => (await callDrawings('drawing-document:list-deleted-pages', { documentSpace, id })).pages,
  };
}

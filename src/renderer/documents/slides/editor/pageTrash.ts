/** Deletes pages, and restores them from the notice, with undo, or from the list of deleted pages. */
import { createStore } from 'zustand/vanilla';
import { callDrawings } from '../session/drawingCalls.ts';
import type { SlideSession } from '../session/slideSession.ts';

type TrashSession = Pick<SlideSession, 'changePages' | 'openPage' | 'documentSpace' | 'id'>;

export function createPageTrash(session: TrashSession) {
  const { documentSpace, id } = session;
  /** The pages that were deleted in this window, the latest last. Undo restores them in the opposite order. */
  const deleted = createStore<readonly string[]>(() => []);

  async function restore(pageId: string): Promise<void> {
    deleted.setState((ids) => ids.filter((other) => other !== pageId), true);
    await session.changePages({ operation: 'restore-page', pageId });
    await session.openPage(pageId);
  }

  return {
    deleted,
    restore,
    async remove(pageId: string, nextPageId: string): Promise<void> {
      await session.changePages({ operation: 'delete-page', pageId }, nextPageId);
      deleted.setState((ids) => [...ids, pageId], true);
    },
    async undo(): Promise<void> {
      const last = deleted.getState().at(-1);
      if (last) await restore(last);
    },
    list: async () => (await callDrawings('drawing-document:list-deleted-pages', { documentSpace, id })).pages,
  };
}

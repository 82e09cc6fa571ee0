import { useEffect } from 'react';
import { codedError, messageOf } from '../../shared/errors/codedError.ts';
import { invokeMain } from '../bridge/index.ts';
import { registerDraftSenders, sendDrafts } from '../platform/drafts/draftSenders.ts';

const SEND_EVERY_MS = 30_000;

/** The keys are the kinds of the drafts. */
registerDraftSenders({
  page: async () => ({
    sendDraft: (await import('./pages/state/index.ts')).pages.detail.sendDraft,
    async readProjectId(pageId) {
      const answer = await invokeMain('pages:get', { pageId });
      if (!answer.success) throw codedError(answer.error);
      return answer.page?.boardId ?? null;
    },
    async readDraft(pageId) {
      const { pages } = await import('./pages/state/index.ts');
      const unsent = await pages.detail.readUnsent(pageId);
      if (!unsent) return null;
      return {
        ...unsent,
        async copyTo(id) {
          const { copyImagesOfOthers } = await import('./pages/copyImagesOfOthers.ts');
          return pages.lists.createPage(id, unsent.title, await copyImagesOfOthers(unsent.content, null));
        },
      };
    },
  }),
  sheet: async () => ({
    sendDraft: (await import('./sheets/state/index.ts')).sheets.session.sendDraft,
    async readProjectId(sheetId) {
      const answer = await invokeMain('sheets:get', { sheetId });
      if (answer.success) return answer.sheet.boardId;
      if (answer.error === 'sheet_not_found') return null;
      throw codedError(answer.error);
    },
    async readDraft(sheetId) {
      const { sheets } = await import('./sheets/state/index.ts');
      const unsent = await sheets.session.readUnsent(sheetId);
      return unsent && { ...unsent, copyTo: (id) => sheets.lists.create(id, unsent.title, unsent.content) };
    },
  }),
});

/** Sends pages and sheets that were closed without a connection, so that colleagues don't wait for the next opening. */
export function useUnsentDrafts(userId: string): void {
  useEffect(() => {
    let isSending = false;
    const sendAll = async () => {
      if (isSending) return;
      isSending = true;
      try {
        await sendDrafts(userId);
      } catch (error) {
        console.warn('[documents] drafts could not be sent:', messageOf(error));
      } finally {
        isSending = false;
      }
    };
    const timer = setInterval(sendAll, SEND_EVERY_MS);
    addEventListener('online', sendAll);
    return () => {
      clearInterval(timer);
      removeEventListener('online', sendAll);
    };
  }, [userId]);
}

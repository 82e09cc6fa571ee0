import { useEffect } from 'react';
import { codedError, messageOf } from '../../shared/errors/codedError.ts';
import { captureAccountScope, invokeMain, isAccountScopeCurrent } from '../bridge/index.ts';
import { i18n } from '../locales/index.ts';
import {
  type DraftSenders,
  registerDraftSenders,
  sendDrafts,
  type UnsentDraft,
} from '../platform/drafts/draftSenders.ts';
import { placeOf } from '../platform/pages/navigation.ts';
import { untilImported } from '../project/files/runningImports.ts';
import {
  dismissConflictNotice,
  isConflictReported,
  keepConflictNotices,
  showConflictNotice,
} from './conflictNotice.ts';

const SEND_EVERY_MS = 30_000;

/** The keys are the kinds of the drafts. */
const SENDERS: DraftSenders = {
  page: async () => ({
    sendDraft: (await import('./pages/state/index.ts')).pages.detail.sendDraft,
    hasDraftConflict: (await import('./pages/state/index.ts')).pages.detail.hasDraftConflict,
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
    hasDraftConflict: (await import('./sheets/state/index.ts')).sheets.session.hasDraftConflict,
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
};

registerDraftSenders(SENDERS, untilImported);

/**
 * Sends pages and sheets that were closed without a connection, so that colleagues don't wait for the next opening. The
 * main process sends slides.
 */
export function useUnsentDrafts(userId: string): void {
  useEffect(() => {
    let isSending = false;
    const sendAll = async () => {
      if (isSending) return;
      isSending = true;
      try {
        await showConflicts(await sendDrafts(userId));
      } catch (error) {
        console.warn('[documents] drafts could not be sent:', messageOf(error));
      } finally {
        isSending = false;
      }
    };
    // Send at once: the user may close the program soon, and continue on another computer.
    void sendAll();
    const timer = setInterval(sendAll, SEND_EVERY_MS);
    addEventListener('online', sendAll);
    addEventListener('hashchange', dismissNoticeOfOpenDocument);
    return () => {
      clearInterval(timer);
      removeEventListener('online', sendAll);
      removeEventListener('hashchange', dismissNoticeOfOpenDocument);
    };
  }, [userId]);
}

/** Without a notice, the changes would stay on this computer until the user happens to open the document here again. */
export async function showConflicts(unsent: readonly UnsentDraft[]): Promise<void> {
  const scope = captureAccountScope();
  const conflicts = unsent.filter(({ hasConflict }) => hasConflict);
  // While a colleague is still editing the document, the server only reports the lock. The user has to choose anyway.
  keepConflictNotices(unsent.map(({ documentId }) => documentId));
  for (const { kind, documentId, readProjectId, readTitle } of conflicts) {
    if (isConflictReported(documentId)) continue;
    const [projectId, title] = await Promise.all([readProjectId(), readTitle()]);
    await i18n.loadNamespaces(['pages', 'sheets']);
    // The home screen offers to save the changes of deleted documents.
    if (!projectId || !isAccountScopeCurrent(scope)) continue;
    // The user has opened the document in the meantime, and it shows the conflict itself.
    if (isOpen(documentId)) continue;
    showConflictNotice({ kind: kind === 'page' ? 'page' : 'sheet', documentId, projectId, title });
  }
}

function dismissNoticeOfOpenDocument(): void {
  const { page, sheet } = placeOf(location.hash).params;
  const documentId = page ?? sheet;
  if (documentId) dismissConflictNotice(documentId);
}

function isOpen(documentId: string): boolean {
  const { page, sheet } = placeOf(location.hash).params;
  return [page, sheet].includes(documentId);
}

import { useEffect } from 'react';
import { messageOf } from '../../shared/errors/codedError.ts';
import { listDrafts } from '../platform/drafts/draftDatabase.ts';

const SEND_EVERY_MS = 30_000;

/** The editors are loaded only if there is something to send. The keys are the kinds of the drafts. */
const SENDERS: Readonly<Record<string, () => Promise<(id: string) => Promise<void>>>> = {
  page: async () => (await import('./pages/state/index.ts')).pages.detail.sendDraft,
  sheet: async () => (await import('./sheets/state/index.ts')).sheets.session.sendDraft,
};

/** Sends pages and sheets that were closed without a connection, so that colleagues don't wait for the next opening. */
export function useUnsentDrafts(userId: string): void {
  useEffect(() => {
    let isSending = false;
    const sendAll = async () => {
      if (isSending) return;
      isSending = true;
      try {
        for (const [, kind, documentId] of await listDrafts(userId)) await (await SENDERS[kind]?.())?.(documentId);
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

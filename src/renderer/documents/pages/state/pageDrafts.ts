/**
 * Unsaved words of a page, kept on this computer until the server has them. A draft counts for the account that wrote
 * it, and names the revision that it was made from.
 */

import { textFingerprint } from '../../../../shared/board/content/fingerprint.ts';
import type { PageRecord } from '../../../../shared/channels/pages.ts';
import type { PageBlock } from '../../../../shared/pages/pageBlocks.ts';
import { sanitizePageContent, stringifyPageContent } from '../../../../shared/pages/pageContentSanitizer.ts';
import { type LooseRecord, listOf, recordOf } from '../../../../shared/records/looseValues.ts';
import { currentExpectedUserId } from '../../../bridge/index.ts';

export interface PageDraft {
  pageId: string;
  baseRevision: number;
  blocks: readonly PageBlock[];
  /** Fingerprints of what was sent without an answer: the server may hold any of it as the next revision. */
  unanswered: readonly string[];
}

export function contentFingerprint(blocks: readonly PageBlock[]): string {
  return textFingerprint(stringifyPageContent(sanitizePageContent(blocks).blocks));
}

export type PageDrafts = ReturnType<typeof createPageDrafts>;

export function createPageDrafts({
  storage = () => localStorage,
  userId = currentExpectedUserId,
}: {
  storage?: () => Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>;
  userId?: () => string | null;
} = {}) {
  const keyOf = (pageId: string) => (pageId && userId() ? `tarvexbrd-page-draft:${userId()}:${pageId}` : null);
  /** What the storage had no room for lasts as long as the window. */
  const refused = new Map<string, string>();

  function stored(pageId: string): LooseRecord | null {
    const key = keyOf(pageId);
    try {
      return key ? recordOf(JSON.parse(refused.get(key) ?? storage().getItem(key) ?? 'null')) : null;
    } catch {
      return null; // Unreadable is as good as none.
    }
  }

  return {
    /** Also one that a later revision has overtaken: its words stand nowhere else. */
    readLocalPageDraft(page: Pick<PageRecord, 'id'>): PageDraft | null {
      const draft = stored(page.id);
      if (!draft || draft.accountUserId !== userId() || draft.pageId !== page.id) return null;
      if (!Array.isArray(draft.blocks)) return null;
      return {
        pageId: page.id,
        baseRevision: Number(draft.baseRevision) || 0,
        blocks: sanitizePageContent(draft.blocks).blocks,
        unanswered: listOf(draft.unanswered).map(String),
      };
    },
    /** False when this computer has no room for it. */
    write(draft: PageDraft): boolean {
      const key = keyOf(draft.pageId);
      if (!key) return false;
      const text = JSON.stringify({ accountUserId: userId(), ...draft });
      try {
        storage().setItem(key, text);
        refused.delete(key);
        return true;
      } catch {
        refused.set(key, text);
        return false;
      }
    },
    remove(pageId: string): void {
      const key = keyOf(pageId);
      if (!key) return;
      refused.delete(key);
      try {
        storage().removeItem(key);
      } catch {
        // What stays behind is saved, or asked about, when the page is opened again.
      }
    },
  };
}

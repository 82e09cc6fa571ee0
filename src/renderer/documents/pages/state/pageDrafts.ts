/**
 * Unsaved words of a page, kept on this computer until the server has them. A draft counts for the account and the
 * revision that it was made from.
 */

import type { PageRecord } from '../../../../shared/channels/pages.ts';
import type { PageBlock } from '../../../../shared/pages/pageBlocks.ts';
import { sanitizePageContent, stringifyPageContent } from '../../../../shared/pages/pageContentSanitizer.ts';
import { type LooseRecord, recordOf } from '../../../../shared/records/looseValues.ts';
import { currentExpectedUserId } from '../../../bridge/index.ts';

export interface PageDraft {
  pageId: string;
  baseRevision: number;
  blocks: readonly PageBlock[];
  /** Contents that were sent without an answer: the server may hold any of them as the next revision. */
  unanswered: readonly string[];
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

  function stored(pageId: string): LooseRecord | null {
    const key = keyOf(pageId);
    try {
      return key ? recordOf(JSON.parse(storage().getItem(key) ?? 'null')) : null;
    } catch {
      return null; // Unreadable is as good as none.
    }
  }

  return {
    readLocalPageDraft(page: Pick<PageRecord, 'id' | 'revision' | 'content'>): readonly PageBlock[] | null {
      const draft = stored(page.id);
      if (!draft || draft.accountUserId !== userId() || draft.pageId !== page.id) return null;
      const isOfRevision = Number(draft.baseRevision) === page.revision;
      const isOfLostAnswer =
        Number(draft.baseRevision) + 1 === page.revision &&
        Array.isArray(draft.unanswered) &&
        draft.unanswered.includes(stringifyPageContent(page.content));
      if (!Array.isArray(draft.blocks) || !(isOfRevision || isOfLostAnswer)) return null;
      return sanitizePageContent(draft.blocks).blocks;
    },
    /** False when this computer has no room for it. */
    write(draft: PageDraft): boolean {
      const key = keyOf(draft.pageId);
      try {
        if (key) storage().setItem(key, JSON.stringify({ accountUserId: userId(), ...draft }));
        return key !== null;
      } catch {
        return false;
      }
    },
    remove(pageId: string): void {
      const key = keyOf(pageId);
      try {
        if (key) storage().removeItem(key);
      } catch {
        // What stays behind counts for no later revision.
      }
    },
  };
}

/** Tells the editing session how to read, save and lock pages. */
import { textFingerprint } from '../../../../shared/board/content/fingerprint.ts';
import type { PageFailure, PageRecord } from '../../../../shared/channels/pages.ts';
import { codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import type { PageBlock } from '../../../../shared/pages/pageBlocks.ts';
import { sanitizePageContent, stringifyPageContent } from '../../../../shared/pages/pageContentSanitizer.ts';
import { PAGE_REVISION_CONFLICT_CODE } from '../../../../shared/pages/pageSaveConflict.ts';
import type { InvokeMain } from '../../../bridge/index.ts';
import type { DocumentKind } from '../../items/session/documentKind.ts';
import type { PageLists } from './pageLists.ts';

export type PageContent = readonly PageBlock[];

/** Somebody else may have written it with another program. The editor shows its unsupported blocks as placeholders. */
const safeContent = (content: PageContent) => sanitizePageContent(content, { stored: content }).blocks;

export function createPageKind({ invoke, lists }: { invoke: InvokeMain; lists: PageLists }): DocumentKind<PageContent> {
  /** Updates the title, icon and revision in the page lists from every response. */
  function storedOf(page: PageRecord) {
    lists.adopt(page);
    return { revision: page.revision, title: page.title, content: safeContent(page.content) };
  }

  return {
    async read(pageId) {
      const answer = await invoke('pages:get', { pageId }).catch(failureOf);
      if (!answer.success) return answer;
      return answer.page
        ? { success: true, document: storedOf(answer.page) }
        : { success: false, error: 'page_not_found' };
    },
    async save(pageId, content, revision) {
      const answer = await invoke('pages:update-content', { pageId, content, revision }).catch(failureOf);
      if (answer.success) return { success: true, revision: storedOf(answer.page).revision };
      // If the server has reverted the save, the page has a new revision.
      return { success: false, error: answer.error, ...(answer.page && { revision: answer.page.revision }) };
    },
    async rename(pageId, title) {
      const answer = await invoke('pages:rename', { pageId, title }).catch(failureOf);
      if (answer.success) lists.adoptChange(answer.page);
      return answer;
    },
    renewLease: (pageId) => invoke('pages:renew-edit', { pageId }).catch(failureOf),
    async readLease(pageId) {
      const answer = await invoke('pages:edit-status', { pageId }).catch(failureOf);
      return 'locked' in answer && answer.success
        ? { ...answer, success: true }
        : { success: false, error: answer.error ?? 'page_edit_lease_failed' };
    },
    hasNewerRevision: (pageId, revision) => lists.hasNewerRevision(pageId, revision),
    fingerprint: (content) => textFingerprint(stringifyPageContent(safeContent(content))),
    parseContent: (value) => (Array.isArray(value) ? safeContent(value) : null),
    errors: {
      leaseLost: 'page_edit_lease_lost',
      locked: 'page_edit_locked',
      conflict: PAGE_REVISION_CONFLICT_CODE,
      notFound: 'page_not_found',
      final: ['page_not_found', 'page_edit_forbidden'],
    },
  };
}

function failureOf(error: unknown): PageFailure {
  return { success: false, error: codeOf(error) ?? messageOf(error) };
}

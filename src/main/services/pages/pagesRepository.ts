/**
 * The pages of boards, which are stored only on the server. Every save names the revision on which it is based, and the
 * server refuses it if that is outdated.
 */

import { randomUUID } from 'node:crypto';
import type { PostgrestError } from '@supabase/supabase-js';
import type { PageFailure, PageRecord } from '../../../shared/channels/pages.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import type { PageBlock } from '../../../shared/pages/pageBlocks.ts';
import { sanitizePageContent, unsupportedBlocksOf } from '../../../shared/pages/pageContentSanitizer.ts';
import { extractPageImageAssetIds } from '../../../shared/pages/pageImages.ts';
import { PAGE_REVISION_CONFLICT_CODE } from '../../../shared/pages/pageSaveConflict.ts';
import { type LooseRecord, parsedJson } from '../../../shared/records/looseValues.ts';
import { getUserScopedDataContext } from '../../supabase/userDataClient.ts';
import {
  reconcilePageImageAssetReferences,
  softDeletePageImageAssetReferences,
} from '../assetLifecycle/assetReferenceService.ts';
import { type RunRemoteProjectWrite, runRemoteProjectWrite } from '../project/projectWriteLeaseConnector.ts';
import type { PageAccount, PageChange, PageEditLease } from './pageEditLease.ts';
import {
  LIST_COLUMNS,
  PAGE_ID,
  pageIcon,
  pageRecordOf,
  pageSummaryOf,
  pageTitle,
  RECENT_COLUMNS,
  storableText,
  withoutMissingColumn,
} from './pageRows.ts';

/**
 * A longer list is refused, not shortened.
 */
const MAX_RECENT_BOARDS = 30;
/** A safety limit against an endless list. */
const MAX_RECENT_PAGES = 1000;
/**
 * How many unsupported blocks are remembered across all pages. `readPage` exceeds it for a page
 * that has more.
 */
const MAX_UNSUPPORTED_BLOCKS = 1000;

/**
 * Only `lease` is required. The other parts have defaults that reach the real account, write lease
 * and asset references, and tests replace them.
 */
export interface PagesRepositoryParts {
  lease: PageEditLease;
  openAccount?: typeof getUserScopedDataContext;
  runWrite?: RunRemoteProjectWrite;
  references?: {
    reconcile: typeof reconcilePageImageAssetReferences;
    release: typeof softDeletePageImageAssetReferences;
  };
}

type Booking = Awaited<ReturnType<typeof reconcilePageImageAssetReferences>>;

export function createPagesRepository({
  lease,
  openAccount = getUserScopedDataContext,
  runWrite = runRemoteProjectWrite,
  references = { reconcile: reconcilePageImageAssetReferences, release: softDeletePageImageAssetReferences },
}: PagesRepositoryParts) {
  /**
   * The unsupported blocks of the pages that were read last. A page may no longer have them when they are stored again,
   * because users can undo their deletion and keep their own version as a copy.
   */
  const unsupported = new Map<string, PageBlock>();

  // Prepares content from a window or from an earlier read for storing. Text is parsed as JSON
  // first. Unsupported blocks are kept only if they match a remembered one, so an existing page
  // must be read before its new content is passed in here. The JSON round trip makes a copy and
  // cleans each string value at any depth, because one refused character would make the save fail.
  function storableBlocks(content: unknown): PageBlock[] {
    const given = typeof content === 'string' ? parsedJson(content) : content;
    const { blocks } = sanitizePageContent(given, { stored: [...unsupported.values()] });
    return JSON.parse(JSON.stringify(blocks), (_, value) => (typeof value === 'string' ? storableText(value) : value));
  }

  async function readList(
    allColumns: typeof RECENT_COLUMNS,
    read: (columns: string) => PromiseLike<{ data: unknown; error: PostgrestError | null }>,
  ): Promise<PageRecord[]> {
    // Asks again with fewer columns until the server accepts them. This ends because
    // `withoutMissingColumn` returns null once there is no known column left to remove, and the
    // error is then thrown. For example, LIST_COLUMNS is tried with 11 columns and then with 10,
    // without `icon`.
    for (let columns = allColumns; ; ) {
      const { data, error } = await read(columns.join());
      if (!error) return (data as LooseRecord[]).map(pageSummaryOf);
      const fewer = withoutMissingColumn(columns, error);
      if (!fewer) throw error;
      columns = fewer;
    }
  }

  // Pages with the same `sort_order` are ordered by their creation time, so the list stays stable
  // before anyone has sorted it.
  function readBoardPages({ client }: PageAccount, boardId: ProjectId): Promise<PageRecord[]> {
    return readList(LIST_COLUMNS, (columns) =>
      client
        .from('pages')
        .select(columns)
        .eq('board_id', boardId)
        .is('deleted_at', null)
        .order('sort_order', { ascending: true })
        .order('created_at', { ascending: true }),
    );
  }

  // Returns null if the page doesn't exist or is deleted. It also updates the remembered
  // unsupported blocks, on which `storableBlocks` depends.
  async function readPage({ client }: PageAccount, pageId: string): Promise<PageRecord | null> {
    const { data, error } = await client
      .from('pages')
      .select('*')
      .eq('id', pageId)
      .is('deleted_at', null)
      .limit(1)
      .maybeSingle();
    if (error) throw error;
    const page = data && pageRecordOf(data);
    const found = unsupportedBlocksOf(page?.content);
    // The id and the children are not part of the key. A video with a new id but the same type and
    // props is therefore the same entry.
    for (const { id: _id, children: _children, ...block } of found) {
      const key = JSON.stringify(block);
      // Move the block to the end, because the first ones are forgotten.
      unsupported.delete(key);
      unsupported.set(key, block);
    }
    // Keep all blocks of this page, however many it has. Otherwise, the next save would remove some of them.
    const limit = Math.max(MAX_UNSUPPORTED_BLOCKS, found.length);
    // With 1,005 keys and a limit of 1,000, the first five are removed. With fewer keys than the
    // limit, the slice is empty and nothing is forgotten.
    for (const key of [...unsupported.keys()].slice(0, -limit)) unsupported.delete(key);
    return page;
  }

  function write<Result>(account: PageAccount, operation: () => Promise<Result>): Promise<Result> {
    // `write` comes after the spread, so no field of the account can replace the operation.
    return runWrite({ ...account, write: operation });
  }

  // The common path for title, icon and deletion. The same account is used for the write and for
  // the lease, so both act for the same sign-in. The answer is a summary, so windows can't mistake
  // it for the page's full content.
  async function changeSummary(change: PageChange, windowId: string) {
    if (!change.pageId) return refusal('page_id_required');
    const account = await openAccount();
    if (account.error !== undefined) return refusal(account.error);
    const changed = await write(account, () => lease.mutateWithLease(change, windowId, account));
    return changed.success ? { success: true as const, page: pageSummaryOf(changed.page) } : changed;
  }

  return {
    async listPages(boardId: ProjectId) {
      if (!boardId) return refusal('board_id_required');
      const account = await openAccount();
      if (account.error !== undefined) return refusal(account.error);
      return { success: true as const, pages: await readBoardPages(account, boardId) };
    },

    async listRecentPages(boardIds: unknown) {
      // Duplicates and invalid entries are removed before counting. A list of 31 ids in which one
      // occurs twice has 30 and is accepted.
      const ids = [...new Set(Array.isArray(boardIds) ? boardIds : [])].filter((id) => typeof id === 'string' && id);
      if (ids.length === 0 || ids.length > MAX_RECENT_BOARDS) return refusal('board_ids_invalid');
      const account = await openAccount();
      if (account.error !== undefined) return refusal(account.error);
      const pages = await readList(RECENT_COLUMNS, (columns) =>
        account.client
          .from('pages')
          .select(columns)
          .in('board_id', ids)
          .is('deleted_at', null)
          .order('updated_at', { ascending: false })
          .limit(MAX_RECENT_PAGES),
      );
      return { success: true as const, pages };
    },

    async getPage(pageId: string) {
      if (!pageId) return refusal('page_id_required');
      const account = await openAccount();
      if (account.error !== undefined) return refusal(account.error);
      // A page that doesn't exist is a success with `page: null`, while a failed read throws.
      return { success: true as const, page: await readPage(account, pageId) };
    },

    // A caller can pass the id of an earlier attempt, so that a repeated request names the same
    // page. Only `undefined` gets a new id. Null is refused as invalid.
    async createPage(
      boardId: ProjectId,
      title: unknown,
      initialContent: unknown,
      windowId: string,
      pageId: unknown = `page_${randomUUID()}`,
    ) {
      if (!boardId) return refusal('board_id_required');
      if (typeof pageId !== 'string' || !PAGE_ID.test(pageId)) return refusal('page_id_invalid');
      const account = await openAccount();
      if (account.error !== undefined) return refusal(account.error);
      const content = storableBlocks(initialContent);
      const newPage = { pageId, boardId, title: pageTitle(title), content };
      return write(account, async () => {
        const created = await lease.createWithLease(newPage, windowId, account);
        if (!created.success) return created;
        const page = pageRecordOf(created.page);
        const assetIds = extractPageImageAssetIds(content);
        // Image references are booked per user, so a team page, which has no user, skips this
        // step. So does a page without images.
        if (page.userId === null || assetIds.length === 0)
          return { success: true as const, page, editLease: created.lease };
        const { userId } = account;
        const assetReferences = await references.reconcile({ userId, boardId, pageId: page.id, assetIds });
        // The page exists on the server by now, so the failure carries it along.
        if (!assetReferences.ok)
          return { ...bookingFailure('create', page, assetIds, assetReferences), assetReferences };
        return { success: true as const, page, assetReferences, editLease: created.lease };
      });
    },

    renamePage: (pageId: string, title: unknown, windowId: string) =>
      changeSummary({ pageId, operation: 'title', value: pageTitle(title) }, windowId),

    updatePageIcon: (pageId: string, icon: unknown, windowId: string) =>
      changeSummary({ pageId, operation: 'icon', value: pageIcon(icon) }, windowId),

    async reorderPages(boardId: ProjectId, orderedIds: unknown) {
      if (!boardId) return refusal('board_id_required');
      const account = await openAccount();
      if (account.error !== undefined) return refusal(account.error);
      const standing = new Set((await readBoardPages(account, boardId)).map(({ id }) => id));
      // A set keeps the first place of a repeated id, so the order a, b, a becomes a, b.
      const order = new Set((Array.isArray(orderedIds) ? orderedIds : []).map(String).filter(Boolean));
      // The same size and a complete overlap mean that both sets are equal. A page that was added
      // or deleted in the meantime therefore causes a refusal, and the window must load the list
      // again.
      if (order.size !== standing.size || !standing.isSubsetOf(order)) return refusal('pages_reorder_mismatch');
      await write(account, async () => {
        // The places count from 0. Supabase queries are sent only when they are awaited, so
        // `Promise.all` below starts them together.
        const moves = [...order].map((id, place) =>
          account.client
            .from('pages')
            .update({ sort_order: place })
            .eq('id', id)
            .eq('board_id', boardId)
            .is('deleted_at', null),
        );
        // A refused query resolves with an `error` and doesn't reject, so the results have to be
        // searched for one.
        const failed = (await Promise.all(moves)).find(({ error }) => error);
        if (failed) throw failed.error;
      });
      // Reads the list again, so the window gets the order and revisions that the server now has.
      return { success: true as const, pages: await readBoardPages(account, boardId) };
    },

    async softDeletePage(pageId: string, windowId: string) {
      const deleted = await changeSummary({ pageId, operation: 'soft_delete' }, windowId);
      // Images are released only after the deletion has succeeded. Otherwise a refused deletion
      // would leave a page whose images are no longer booked.
      if (!deleted.success || deleted.page.userId === null) return deleted;
      const assetReferences = await references.release({ userId: deleted.page.userId, pageId });
      const { page } = deleted;
      // The page is already deleted if the release fails. The answer is a failure, but it still
      // contains the page.
      return assetReferences.ok
        ? { success: true as const, page, assetReferences }
        : { ...refusal('page_asset_release_failed'), page, assetReferences };
    },

    async updatePageContent(pageId: string, content: unknown, revision: unknown, windowId: string) {
      if (!pageId) return refusal('page_id_required');
      const account = await openAccount();
      if (account.error !== undefined) return refusal(account.error);
      // Gives the current revision, the content to restore if booking fails, and the unsupported
      // blocks that `storableBlocks` needs. It must therefore come before the content is cleaned.
      const standing = await readPage(account, pageId);
      if (!standing) return refusal('page_not_found');
      const expectedRevision = revisionOf(revision);
      if (expectedRevision === null) return refusal('page_revision_required');
      // Refuses an outdated save without using the lease. The revision is also sent with the save,
      // because the page can change after this read.
      if (expectedRevision !== standing.revision) return refusal(PAGE_REVISION_CONFLICT_CODE);

      const save = (value: readonly PageBlock[], from: number) =>
        lease.mutateWithLease({ pageId, operation: 'content', value, expectedRevision: from }, windowId, account);
      const blocks = storableBlocks(content);
      return write(account, async () => {
        const saved = await save(blocks, expectedRevision);
        if (!saved.success) return saved;
        const page = pageRecordOf(saved.page);
        if (page.userId === null) return { success: true as const, page };

        const book = (assetIds: string[]) =>
          references.reconcile({ userId: account.userId, boardId: page.boardId, pageId, assetIds });
        const assetIds = extractPageImageAssetIds(blocks);
        const reconcile = await book(assetIds);
        if (reconcile.ok) return { success: true as const, page, assetReferences: reconcile };

        // The old content is cleaned as well. Its unsupported blocks were remembered when the page
        // was read above, so they are kept.
        const previous = storableBlocks(standing.content);
        // The first save advanced the revision by one, so the undo must be based on the next
        // number. A page at 5 was saved as 6, and the undo produces 7.
        const undone = await save(previous, expectedRevision + 1);
        const rollback = await book(extractPageImageAssetIds(previous));
        // If the undo was refused, the page still has the new content, so the window gets that
        // version and its revision.
        const now = undone.success ? pageRecordOf(undone.page) : page;
        return {
          ...bookingFailure('update', now, assetIds, reconcile, undone.success && rollback.ok),
          recoveryRevisionAdvanced: undone.success,
          assetReferences: { reconcile, rollback },
        };
      });
    },
  };
}

/**
 * `Number` turns blank text into 0, so blank text is excluded first. "5" gives 5, while "x" and
 * Infinity give null.
 */
function revisionOf(value: unknown): number | null {
  const isGiven = typeof value === 'number' || (typeof value === 'string' && value.trim() !== '');
  return isGiven && Number.isFinite(Number(value)) ? Number(value) : null;
}

function bookingFailure(
  source: 'create' | 'update',
  page: PageRecord,
  assetIds: readonly string[],
  booking: Booking,
  rolledBack?: boolean,
): PageFailure {
  // A booking without a reason, or with an empty one, is reported as "unknown". The stage becomes
  // part of the error code, as in `page_asset_reconcile_failed:upsert`.
  const stage = ('reason' in booking && booking.reason) || 'unknown';
  const facts = { source, boardId: page.boardId, pageId: page.id, assetCount: assetIds.length, rolledBack, stage };
  console.warn('[pages] asset reference reconcile failed', facts);
  return { ...refusal(`page_asset_reconcile_failed:${stage}`), page };
}

function refusal(error: string): PageFailure {
  return { success: false, error };
}

/** Reads the server copy of a document: its manifest, and the pages that have changed. */

import { setImmediate as nextTurn } from 'node:timers/promises';
import { checkOverlayInSlices } from '../../../../shared/drawing/drawingDocumentRepository.ts';
import { type DrawingManifest, normalizeManifest } from '../../../../shared/drawing/drawingManifest.ts';
import {
  DRAWING_MASTER_PAGE_ID,
  type DrawingMasterPage,
  type DrawingPage,
  normalizeMasterPage,
  normalizePage,
} from '../../../../shared/drawing/drawingPages.ts';
import type { DrawingPageSetup } from '../../../../shared/drawing/pageSetup.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { finiteNumberOf, type LooseRecord, listOf, recordOf, textOf } from '../../../../shared/records/looseValues.ts';
import { slicesOf } from '../../../../shared/records/slices.ts';
import { namesTeamBoard } from '../../../../shared/teams/teamValues.ts';
import { contentHash, manifestHash, pageHash } from './contentHashes.ts';
import type { CallContext, ServerCalls } from './serverCalls.ts';
import { errorCode, SCOPE_UNSUPPORTED, SERVER_TIMEOUT } from './syncCodes.ts';
import { isTeam } from './syncParts.ts';
import { type DrawingServerSyncState, isPending, type SyncedPage, syncedHash } from './syncState.ts';

const PAGE_READ_BATCH = 20;
/** After a faster read, the next one may contain twice as many pages without exceeding the time limit of a call. */
const FAST_READ_MS = 2_000;

export interface ServerPage {
  body: DrawingPage | DrawingMasterPage;
  hash: string;
  /** The revision of the page on the server. */
  revision: number;
}

export interface ServerContent {
  manifest: DrawingManifest;
  manifestHash: string;
  boardId: ProjectId | null;
  revision: number;
  /** Every page that the server knows, including deleted ones. */
  rows: ReadonlyMap<string, { revision: number; deleted: boolean }>;
  /** The pages that were read. */
  pages: ReadonlyMap<string, ServerPage>;
  mediaIds: readonly string[];
}

export function createServerContentReader(calls: ServerCalls) {
  /**
   * Smaller on a slow connection. Otherwise, 20 large pages would exceed the time limit of a call on every attempt, and
   * edits are only sent once all pages are here.
   */
  let batchSize = PAGE_READ_BATCH;

  /** `wanted` selects which pages to read, from those in the manifest and the master page. */
  async function readServerContent(
    context: CallContext,
    documentId: string,
    wanted: (content: Pick<ServerContent, 'manifest' | 'rows'>, pageId: string) => boolean,
  ): Promise<ServerContent> {
    const answer = await calls.rpcOrThrow(context, 'rpc_markup_document_read', { p_document_id: documentId });
    const document = recordOf(answer.document);
    const manifest = readManifest(document.manifest, documentId);
    const boardId = textOf(document.boardId) || manifest.boardId;
    // The people of the team would not get the images that are added to a copy in the personal space.
    if (namesTeamBoard(boardId) && !isTeam(context.scoped)) throw codedError(SCOPE_UNSUPPORTED);
    const rows = new Map(
      listOf(answer.pages)
        .map(recordOf)
        .flatMap((row) =>
          typeof row.pageId === 'string'
            ? [[row.pageId, { revision: finiteNumberOf(row.revision) ?? 0, deleted: row.deleted === true }]]
            : [],
        ),
    );
    const pageIds = [DRAWING_MASTER_PAGE_ID, ...manifest.pages.map(({ id }) => id)];
    const mediaIds = listOf(answer.mediaAssetIds).filter((id) => typeof id === 'string');
    return {
      manifest,
      manifestHash: manifestHash(manifest),
      boardId,
      revision: finiteNumberOf(document.revision) ?? 0,
      rows,
      pages: await readPages(
        context,
        manifest,
        pageIds.filter((id) => wanted({ manifest, rows }, id)),
      ),
      mediaIds: [...new Set(mediaIds)].sort(),
    };
  }

  async function readPages(
    context: CallContext,
    { id: documentId, pageSetup }: Pick<DrawingManifest, 'id' | 'pageSetup'>,
    pageIds: readonly string[],
  ): Promise<Map<string, ServerPage>> {
    const pages = new Map<string, ServerPage>();
    for (const batch of slicesOf(pageIds, batchSize)) {
      const answer = await readBatch(context, documentId, batch);
      const rows = new Map(
        listOf(answer.pages)
          .map(recordOf)
          .map((row) => [row.pageId, row]),
      );
      for (const id of batch) {
        const row = rows.get(id);
        // Pause between pages, because processing all of them at once would block the event loop.
        await nextTurn();
        await checkOverlayInSlices(recordOf(row?.body).overlayJson, nextTurn);
        pages.set(id, await readPage(documentId, id, row, pageSetup));
      }
    }
    return pages;
  }

  async function readBatch(context: CallContext, documentId: string, batch: readonly string[]): Promise<LooseRecord> {
    const startedAt = Date.now();
    const request = { p_document_id: documentId, p_page_ids: batch };
    try {
      const answer = await calls.rpcOrThrow(context, 'rpc_markup_pages_read', request);
      const isFast = Date.now() - startedAt < FAST_READ_MS;
      if (isFast && batch.length === batchSize) batchSize = Math.min(batchSize * 2, PAGE_READ_BATCH);
      return answer;
    } catch (failure) {
      if (errorCode(failure) === SERVER_TIMEOUT) batchSize = Math.max(1, Math.floor(batch.length / 4));
      throw failure;
    }
  }

  return {
    readServerContent,
    readPages,
    /** Returns as many of the pages as one call should read. */
    nextBatch: (pageIds: readonly string[]) => pageIds.slice(0, batchSize),
  };
}

/** Returns whether the server may have different content for the page than the last synchronized version. */
export function hasServerPageChanged(
  state: DrawingServerSyncState,
  { rows }: Pick<ServerContent, 'rows'>,
  pageId: string,
): boolean {
  const [known, row] = [state.pages[pageId], rows.get(pageId)];
  return syncedHash(known) === null || known?.revision !== row?.revision;
}

/** Returns the content hash of the whole server copy, or null if some pages are unknown. */
export function hashOfServerContent(server: ServerContent, state: DrawingServerSyncState): string | null {
  const hashes = new Map<string, string>();
  for (const id of [DRAWING_MASTER_PAGE_ID, ...server.manifest.pages.map((page) => page.id)]) {
    const hash = server.pages.get(id)?.hash ?? syncedHash(state.pages[id]);
    if (!hash) return null;
    hashes.set(id, hash);
  }
  return contentHash(server.manifestHash, hashes);
}

/**
 * Returns the sync state to store for every page on the server. `hashOf` returns null for a page whose content is not
 * on this computer.
 */
export function syncedPagesOf(
  server: ServerContent,
  hashOf: (pageId: string) => string | null | undefined,
): Record<string, SyncedPage> {
  const live = new Set([DRAWING_MASTER_PAGE_ID, ...server.manifest.pages.map(({ id }) => id)]);
  const pages: Record<string, SyncedPage> = {};
  for (const [id, row] of server.rows) {
    const revision = server.pages.get(id)?.revision ?? row.revision;
    const hash = hashOf(id);
    if (row.deleted) pages[id] = { revision, deleted: true };
    else if (live.has(id)) pages[id] = hash ? { revision, hash } : { revision, hash: null, pending: true };
  }
  return pages;
}

export function pendingPagesOf({ pages }: DrawingServerSyncState): string[] {
  return Object.keys(pages).filter((id) => isPending(pages[id]));
}

function readManifest(value: unknown, documentId: string): DrawingManifest {
  try {
    const opened = { ...recordOf(value), lastOpenedAt: new Date().toISOString() };
    const manifest = normalizeManifest(opened, { requireSchemaVersion: true });
    if (manifest.id === documentId) return manifest;
  } catch (cause) {
    throw codedError('markup_server_manifest_invalid', { cause });
  }
  throw codedError('markup_server_manifest_invalid');
}

async function readPage(
  documentId: string,
  pageId: string,
  row: LooseRecord | undefined,
  pageSetup: DrawingPageSetup,
): Promise<ServerPage> {
  if (!row?.body || row.deleted === true) throw codedError('markup_server_page_missing');
  const body = normalizeServerPage(pageId, row.body, pageSetup);
  if (body.documentId !== documentId || body.id !== pageId) throw codedError('markup_server_page_invalid');
  return { body, hash: await pageHash(body), revision: finiteNumberOf(row.revision) ?? 0 };
}

function normalizeServerPage(pageId: string, body: unknown, pageSetup: DrawingPageSetup) {
  const normalize = pageId === DRAWING_MASTER_PAGE_ID ? normalizeMasterPage : normalizePage;
  try {
    return normalize(body, { pageSetup, requireSchemaVersion: true });
  } catch (cause) {
    throw codedError('markup_server_page_invalid', { cause });
  }
}

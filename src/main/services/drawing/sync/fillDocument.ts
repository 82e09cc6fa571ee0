/**
 * Completes a document of which only the first pages were downloaded. The other pages and the images follow in the
 * background, or right before a user opens them.
 */
import { collectNestedOverlayMediaIds } from '../../../../shared/drawing/drawingDocumentRepository.ts';
import { mediaIdOfAsset } from '../../../../shared/drawing/drawingIds.ts';
import type { DrawingManifest } from '../../../../shared/drawing/drawingManifest.ts';
import { drawingDocumentAssetPath } from '../drawingPaths.ts';
import type { ScopedDrawingRepository } from '../syncContract.ts';
import type { EditLease } from './editLease.ts';
import type { DrawingMedia } from './media/drawingMedia.ts';
import type { Pull } from './pull.ts';
import type { CallContext } from './serverCalls.ts';
import { pendingPagesOf, type ServerPage } from './serverContent.ts';
import { ACCOUNT_CHANGED, errorCode, isTransient } from './syncCodes.ts';
import type { SyncParts } from './syncParts.ts';
import { type DrawingServerSyncState, isPending, isSynced, syncedHash } from './syncState.ts';

export interface DocumentFillParts {
  parts: SyncParts;
  lease: EditLease;
  media: DrawingMedia;
  pull: Pull;
}

export type DocumentFill = ReturnType<typeof createDocumentFill>;

export function createDocumentFill({ parts, lease, media, pull }: DocumentFillParts) {
  const { calls, states, statuses, files } = parts;
  const filling = new Set<string>();
  /** Documents whose images are all on this computer, so that changing pages need not check the files. */
  const complete = new Set<string>();

  /**
   * Downloads up to 20 missing pages, or fewer on a slow connection. Runs in the document's server queue. Returns false
   * if the server has a newer version, so that the window must open the document again.
   */
  async function fillPages(
    scoped: ScopedDrawingRepository,
    documentId: string,
    { only, isEditor = false }: { only?: string; isEditor?: boolean } = {},
  ): Promise<boolean> {
    const state = await states.read(scoped.repository.rootDir, documentId);
    if (!isSynced(state)) return true;
    const pageIds = pendingPagesOf(state).filter((id) => !only || id === only);
    if (pageIds.length === 0) return true;
    const context = await calls.contextFor(scoped);
    const pages = await readUnmovedPages(context, documentId, pull.nextBatch(pageIds), state);
    if (pages) {
      await keepPages(context, documentId, pages, state);
    } else if (lease.isWanted(documentId) && !isEditor) {
      lease.markStale(documentId, `pending:${state.serverRevision}`, { state: 'syncing' });
      return false;
    } else {
      await pull.syncFromServer(context, documentId, { reload: !isEditor });
    }
    return true;
  }

  /**
   * Marks pages whose files are all damaged as not downloaded, so that they are downloaded again. Returns whether there
   * are any. Edits that were never sent are lost.
   */
  async function markDamagedPages(scoped: ScopedDrawingRepository, documentId: string): Promise<boolean> {
    const { missing } = await parts.locked(scoped, documentId, ({ storage }) =>
      parts.readLocalContent(storage, documentId),
    );
    let hasDamaged = false;
    await states.updateLinked(scoped.repository.rootDir, documentId, ({ pages }) => {
      const damaged = Object.entries(pages).filter(([id, page]) => missing.has(id) && syncedHash(page) !== null);
      hasDamaged = damaged.length > 0;
      const marked = damaged.map(([id, { revision }]) => [id, { revision, hash: null, pending: true }]);
      return { pages: { ...pages, ...Object.fromEntries(marked) } };
    });
    return hasDamaged;
  }

  /** Returns null if a page has changed since the document's manifest was downloaded. */
  async function readUnmovedPages(
    context: CallContext,
    documentId: string,
    pageIds: readonly string[],
    state: DrawingServerSyncState,
  ): Promise<Map<string, ServerPage> | null> {
    const manifest = await readManifest(context.scoped, documentId);
    if (!manifest) return new Map();
    try {
      const pages = await pull.readPages(context, manifest, pageIds);
      return [...pages].every(([id, { revision }]) => revision === state.pages[id]?.revision) ? pages : null;
    } catch (failure) {
      if (errorCode(failure) === 'markup_server_page_missing') return null;
      throw failure;
    }
  }

  /**
   * If the user has deleted a page meanwhile, only its revision is stored, so that the next push deletes it on the
   * server.
   */
  async function keepPages(
    context: CallContext,
    documentId: string,
    pages: ReadonlyMap<string, ServerPage>,
    { serverRevision }: DrawingServerSyncState,
  ): Promise<void> {
    const { rootDir } = context.scoped.repository;
    await parts.locked(context.scoped, documentId, async ({ storage }) => {
      calls.assertContextCurrent(context);
      const state = await states.read(rootDir, documentId);
      const { manifest } = await storage.readManifest(documentId);
      if (!manifest || !state?.linked || state.serverRevision !== serverRevision) return;
      const listed = new Set(manifest.pages.map(({ id }) => id));
      for (const [id, { body }] of pages) {
        if (!isPending(state.pages[id]) || !listed.has(id) || !('title' in body)) continue;
        const { page } = await storage.readPage(documentId, id, manifest.pageSetup);
        if (!page) await storage.writePage(body, manifest.pageSetup);
      }
      const kept = [...pages].map(([id, { revision, hash }]) => [id, { revision, hash }]);
      await states.updateLinked(rootDir, documentId, (current) => ({
        pages: { ...current.pages, ...Object.fromEntries(kept) },
      }));
    });
  }

  /** Downloads the images of one page (null means the first), or of the whole document. */
  async function fillMedia(
    scoped: ScopedDrawingRepository,
    documentId: string,
    { page }: { page?: string | null } = {},
  ): Promise<void> {
    const key = keyOf(scoped, documentId);
    if (complete.has(key)) return;
    const { rootDir } = scoped.repository;
    const state = await states.read(rootDir, documentId);
    const manifest = state ? await readManifest(scoped, documentId) : null;
    const lacking = manifest ? await lackingMedia(scoped, manifest) : new Set<string>();
    if (!manifest || lacking.size === 0) return void complete.add(key);
    const context = await calls.contextFor(scoped);
    const assetIds = (state?.syncedMedia ?? []).filter((id) => lacking.has(mediaIdOfAsset(id)));
    if (page === undefined) {
      // If a full storage has refused an image, it can arrive later without a new version of the document.
      const listed = new Set(assetIds.map(mediaIdOfAsset));
      const found = await media.findStored(context, documentId, [...lacking.difference(listed)]);
      assetIds.push(...found);
      if (found.length > 0) {
        await states.updateLinked(rootDir, documentId, ({ syncedMedia }) => ({
          syncedMedia: [...new Set([...(syncedMedia ?? []), ...found])].sort(),
        }));
      }
    }
    const only = page === undefined ? undefined : await mediaOfPage(scoped, manifest, page);
    await media.fetchMedia(context, manifest, assetIds, only);
  }

  async function lackingMedia(
    { repository }: ScopedDrawingRepository,
    { id: documentId, overlayMedia }: DrawingManifest,
  ): Promise<Set<string>> {
    const lacking = new Set<string>();
    for (const { id, fileName } of overlayMedia) {
      if (!(await files.exists(drawingDocumentAssetPath(documentId, fileName, repository.rootDir)))) lacking.add(id);
    }
    return lacking;
  }

  function mediaOfPage(
    scoped: ScopedDrawingRepository,
    manifest: DrawingManifest,
    pageId: string | null,
  ): Promise<Set<string>> {
    return parts.locked(scoped, manifest.id, async ({ storage }) => {
      const { masterPage } = await storage.readMaster(manifest.id, manifest.pageSetup);
      const { page } = await storage.readPage(manifest.id, pageId ?? manifest.pages[0]?.id ?? '', manifest.pageSetup);
      return new Set([masterPage, page].flatMap((shown) => [...collectNestedOverlayMediaIds(shown?.overlayJson)]));
    });
  }

  function readManifest(scoped: ScopedDrawingRepository, documentId: string): Promise<DrawingManifest | null> {
    return parts.locked(scoped, documentId, async ({ storage }) => (await storage.readManifest(documentId)).manifest);
  }

  /**
   * Pauses between two batches of pages, so that a page that a user opens is downloaded first. Returns the same as
   * `fillPages`.
   */
  async function fillAllPages(scoped: ScopedDrawingRepository, documentId: string): Promise<boolean> {
    const hasPending = async () => {
      const state = await states.read(scoped.repository.rootDir, documentId);
      return isSynced(state) && pendingPagesOf(state).length > 0;
    };
    while (await hasPending()) {
      if (!(await parts.queued(scoped, documentId, () => fillPages(scoped, documentId)))) return false;
    }
    return true;
  }

  async function fillDocument(scoped: ScopedDrawingRepository, documentId: string): Promise<void> {
    if (await fillAllPages(scoped, documentId)) await fillMedia(scoped, documentId);
  }

  return {
    fillPages,
    fillAllPages,
    fillMedia,
    markDamagedPages,
    async restoreDamagedPages(scoped: ScopedDrawingRepository, documentId: string): Promise<void> {
      if (await markDamagedPages(scoped, documentId)) await fillAllPages(scoped, documentId);
    },

    /**
     * Set `hasNews` after new server content has arrived, because it may refer to images that are not on this computer.
     */
    fillLater(scoped: ScopedDrawingRepository, documentId: string, { hasNews = false } = {}): void {
      const key = keyOf(scoped, documentId);
      if (hasNews) complete.delete(key);
      if (filling.has(key) || complete.has(key)) return;
      filling.add(key);
      fillDocument(scoped, documentId)
        .catch((failure) => {
          const code = errorCode(failure);
          if (isTransient(code) && code !== ACCOUNT_CHANGED) statuses.setOffline(documentId, code);
        })
        .finally(() => filling.delete(key));
    },
  };
}

/** Includes the account, because two accounts on this computer may share a document. */
function keyOf({ operationPrefix }: ScopedDrawingRepository, documentId: string): string {
  return `${operationPrefix}:${documentId}`;
}

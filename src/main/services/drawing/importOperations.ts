/** Imports rendered pages of a file one by one, and deletes all of them when the user cancels. */
import { assertOverlayMediaReferences } from '../../../shared/drawing/drawingDocumentRepository.ts';
import { createPageId, normalizeImportBatchId } from '../../../shared/drawing/drawingIds.ts';
import { createSourceImageDescriptor } from '../../../shared/drawing/drawingImageObject.ts';
import { type DrawingManifest, type DrawingPageSummary, pageSummary } from '../../../shared/drawing/drawingManifest.ts';
import { type DrawingPage, normalizePage } from '../../../shared/drawing/drawingPages.ts';
import type { DrawingOverlayMediaEntry } from '../../../shared/drawing/overlayMedia.ts';
import { createPageCoordinateFrame } from '../../../shared/drawing/pageSetup.ts';
import { normalizeDrawingTextLayer } from '../../../shared/drawing/textLayer.ts';
import { codedError, messageOf } from '../../../shared/errors/codedError.ts';
import { MAX_SLIDES } from '../../../shared/limits.ts';
import { type LooseRecord, listOf } from '../../../shared/records/looseValues.ts';
import { bytesOf } from '../../utils/byteSlices.ts';
import { normalizeDrawingImageBuffer } from './drawingImages.ts';
import { drawingDocumentAssetPath } from './drawingPaths.ts';
import type { DrawingImportJournal } from './importJournal.ts';
import { ensureMediaFile, type MediaOperations } from './mediaOperations.ts';
import type { DrawingPageTrash } from './pageTrash.ts';
import type { DrawingRepository } from './repositoryContract.ts';
import { assertRevisions, commitManifest, nextManifest, type RepositoryKit } from './repositoryKit.ts';

/**
 * Ids beyond this count are ignored when a batch is rolled back. Their images stay listed unless a
 * stored version of a leaving page refers to them as well.
 */
const MAX_UPLOADED_MEDIA_IDS = 1000;
/**
 * Stands in when the caught error has no message, so that `cleanupError` is null only if the
 * cleanup succeeded.
 */
const CLEANUP_FAILED = 'drawing_document_pdf_rollback_cleanup_failed';

/**
 * Both operations return a changed document only after its new manifest is in effect. An import
 * writes its journal entry first, then image, page and manifest. A rollback moves the page files
 * to the trash, writes the manifest and then lets the trash clean up. In both, the manifest
 * decides whether the pages belong to the document, so a failed write is followed by reading it
 * again.
 */
export function createDrawingMultiPageImportOperations(
  kit: RepositoryKit,
  { journal, media, trash }: { journal: DrawingImportJournal; media: MediaOperations; trash: DrawingPageTrash },
): Pick<DrawingRepository, 'importRenderedPage' | 'rollbackImportBatch'> {
  const { open, publicDocument, storage, withDocumentLock } = kit;

  return {
    importRenderedPage: (input) =>
      withDocumentLock(input.id, async (documentId) => {
        const opened = await open(documentId, input.activePageId);
        const { manifest } = opened;
        // Checked before the image is processed, so a caller with an outdated revision fails
        // without a journal entry or a new file.
        assertRevisions(['document', input.expectedRevision, manifest.revision]);
        const picture = await normalizeDrawingImageBuffer(bytesOf(input.sourceBuffer));
        const importBatchId = requiredBatchId(input.importBatchId);
        // The journal keeps this flag. If it is false, the document listed the image before this
        // import, and cleaning up the page must leave the image file alone.
        const newMedia = !manifest.overlayMedia.some(({ id }) => id === picture.media.id);
        if (manifest.pages.length >= MAX_SLIDES) throw codedError('drawing_document_page_limit_exceeded');
        // With a full list, `listWithRoom` can leave out unused images, so the new list is not
        // necessarily one entry longer than the old one. An image that is already listed needs no
        // room.
        const overlayMedia = newMedia
          ? [...(await media.listWithRoom(manifest)), picture.media]
          : manifest.overlayMedia;
        const page = importedPage(manifest, picture.media, { ...input, importBatchId });
        assertOverlayMediaReferences(page.overlayJson, overlayMedia);
        // The old length is the index of the new page: with three pages, which have the indexes 0
        // to 2, it gets 3.
        const pages = [...manifest.pages, pageSummary(page, manifest.pages.length)];
        const next = nextManifest(manifest, { pages, overlayMedia });

        const { id, fileName } = picture.media;
        const entry = { documentId, importBatchId, pageId: page.id, media: { id, fileName, newMedia } };
        // Must come before the first file is written. After an interruption, the entry is what
        // names the page and image files that no manifest lists yet. Writing it also makes the
        // journal check this document again.
        await journal.write(entry);
        let recovered = false;
        try {
          await ensureMediaFile(kit, documentId, picture);
          await storage.writePage(page, manifest.pageSetup);
          // Written last, because the page joins the document through this manifest. By then its
          // image and page files exist; until then the old manifest remains in effect.
          await storage.writeManifest(next);
        } catch (error) {
          // An error doesn't prove that the manifest was not stored. If reading it back shows the
          // page, the import counts as successful and is reported as recovered.
          if (!(await hasTakenEffect(next, page))) throw error;
          recovered = true;
        }
        // If this fails, the next load removes the entry.
        await journal.remove(entry).catch(() => {});
        return publicDocument({ ...opened, manifest: next, page, recovered });
      }),

    async rollbackImportBatch(input) {
      // Checked before waiting for the lock, since it doesn't depend on the document.
      const importBatchId = requiredBatchId(input.importBatchId);
      return withDocumentLock(input.id, async (documentId) => {
        const opened = await open(documentId, input.activePageId);
        const { manifest } = opened;
        assertRevisions(['document', input.expectedRevision, manifest.revision]);
        const leaving = manifest.pages.filter((page) => page.importBatchId === importBatchId);
        const remaining = manifest.pages.filter((page) => page.importBatchId !== importBatchId);
        // A batch that covers the whole document can't be rolled back. This is thrown before any
        // page is moved.
        if (remaining.length === 0) throw codedError('drawing_document_last_page_required');
        // Must be computed before the pages move to the trash, because their image ids are read
        // from the page files in their usual place.
        const removed = await unusedMedia(manifest, { leaving, uploadedMediaIds: input.uploadedMediaIds });
        // The batch may have uploaded images without adding a page. Then there is nothing to move
        // to the trash, and the manifest changes only if images are removed.
        if (leaving.length === 0) {
          const { head, cleanupError } = await removePictures(manifest, removed);
          return { document: publicDocument({ ...opened, manifest: head }), rolledBackPageIds: [], cleanupError };
        }
        // The open page stays active if it remains; otherwise the first remaining page is opened.
        // There is at least one, as checked above.
        const active = remaining.find(({ id }) => id === opened.page.id) ?? remaining[0];
        const { page } = await open(documentId, active?.id);
        // The order is numbered again without gaps: if pages 1 and 2 of 0 to 3 leave, the orders 0
        // and 3 become 0 and 1.
        const next = nextManifest(manifest, {
          pages: remaining.map((summary, order) => ({ ...summary, order })),
          overlayMedia: manifest.overlayMedia.filter((entry) => !removed.includes(entry)),
        });
        // Moving comes before the manifest is written, so that a failure can still put the files
        // back and keep the old manifest.
        await moveToTrash(documentId, leaving, { importBatchId, media: removed });
        await commitRollback(manifest, next, leaving);
        // For the user, the pages are deleted. If the cleanup fails, the next load completes it.
        const cleanupError = await trash.reconcileManifest(next).then(
          () => null,
          (error) => messageOf(error) || CLEANUP_FAILED,
        );
        const document = publicDocument({ ...opened, manifest: next, page, recovered: false });
        return { document, rolledBackPageIds: leaving.map(({ id }) => id), cleanupError };
      });
    },
  };

  /** Cleans up after an import that was canceled before its first page. */
  async function removePictures(manifest: DrawingManifest, removed: readonly DrawingOverlayMediaEntry[]) {
    if (removed.length === 0) return { head: manifest, cleanupError: null };
    const head = nextManifest(manifest, {
      overlayMedia: manifest.overlayMedia.filter((entry) => !removed.includes(entry)),
    });
    // The image files are deleted only after this succeeds. From then on the new list is in
    // effect, so later errors are returned as `cleanupError` instead of thrown.
    await commitManifest(storage, head);
    try {
      // An older manifest would still list the images whose files are deleted.
      await storage.alignManifestBackup(head);
      for (const { fileName } of removed) {
        await kit.localFiles.removeFile(drawingDocumentAssetPath(head.id, fileName, kit.rootDir));
      }
      return { head, cleanupError: null };
    } catch (error) {
      return { head, cleanupError: messageOf(error) || CLEANUP_FAILED };
    }
  }

  /** Returns whether a failed import took effect anyway. If not, its files are deleted. */
  async function hasTakenEffect({ id, revision }: DrawingManifest, page: DrawingPage): Promise<boolean> {
    const { manifest } = await storage.readManifest(id).catch(() => ({ manifest: null }));
    // Keep the journal entry, so that the next load decides.
    if (!manifest) return false;
    // The revision alone is not enough: the page id, created for this import, shows that the
    // stored manifest is the one with this page.
    const isListed = manifest.revision === revision && manifest.pages.some((listed) => listed.id === page.id);
    if (isListed && (await storage.readPage(id, page.id, manifest.pageSetup)).page) return true;
    // Goes through all entries of the document, not just this one. Writing the entry has cleared
    // the mark that would skip the check.
    await journal.reconcile(manifest);
    return false;
  }

  /** Returns the images that only the deleted pages use. Images in backups of the other pages are still in use. */
  async function unusedMedia(
    manifest: DrawingManifest,
    { leaving, uploadedMediaIds }: { leaving: readonly DrawingPageSummary[]; uploadedMediaIds: unknown },
  ): Promise<DrawingOverlayMediaEntry[]> {
    const leavingIds = leaving.map(({ id }) => id);
    // The uploaded ids come from the caller unchecked. Unknown ones have no effect, because the
    // result is filtered from the listed images.
    const candidates = new Set<unknown>([
      ...(await media.pageGenerationMediaIds(manifest.id, leavingIds)),
      ...listOf(uploadedMediaIds).slice(0, MAX_UPLOADED_MEDIA_IDS),
    ]);
    // If a leaving page uses images a and b, and a remaining page still uses b, only a is
    // returned.
    const retained = await media.retainedMediaIds(manifest, leavingIds);
    return manifest.overlayMedia.filter(({ id }) => candidates.has(id) && !retained.has(id));
  }

  async function moveToTrash(
    documentId: string,
    pages: readonly DrawingPageSummary[],
    { importBatchId, media: removed }: { importBatchId: string; media: readonly DrawingOverlayMediaEntry[] },
  ): Promise<void> {
    // Holds the pages whose move is complete. If the third move fails, the first two are restored
    // and the error is passed on.
    const moved: DrawingPageSummary[] = [];
    try {
      for (const summary of pages) {
        // Each record carries the images removed with the whole batch, not just those of its own
        // page.
        await trash.movePageToTrash(documentId, summary.id, {
          documentId,
          pageId: summary.id,
          summary,
          hardDelete: true,
          importBatchId,
          media: removed.map(({ id, fileName }) => ({ id, fileName })),
          deletedAt: new Date().toISOString(),
        });
        moved.push(summary);
      }
    } catch (error) {
      await restoreFromTrash(documentId, moved);
      throw error;
    }
  }

  async function restoreFromTrash(documentId: string, pages: readonly DrawingPageSummary[]): Promise<void> {
    // The last page moved is restored first. `toReversed` copies the list, so the caller's order
    // is kept.
    for (const { id } of pages.toReversed()) {
      await trash.restorePageFromTrash(documentId, id);
      await trash.finalizeRestore(documentId, id);
    }
  }

  // Settles a failed write by what is stored. Say the revision goes from 7 to 8: a stored 8 with
  // the same time means success, a 7 from the current file means that the rollback is undone, and
  // anything else is reported as uncertain.
  async function commitRollback(
    previous: DrawingManifest,
    next: DrawingManifest,
    leaving: readonly DrawingPageSummary[],
  ): Promise<void> {
    try {
      await storage.writeManifest(next);
    } catch (error) {
      const { manifest, source } = await storage.readManifest(next.id);
      // The time is compared too, so that another manifest with the same revision is not mistaken
      // for this one.
      if (manifest?.revision === next.revision && manifest.updatedAt === next.updatedAt) return;
      if (manifest?.revision !== previous.revision || source !== 'current') {
        // Leave the pages in the trash: the next load restores or deletes them, depending on the manifest.
        throw codedError('drawing_document_commit_state_uncertain');
      }
      // The staged manifest goes first. Being newer, it could otherwise be read later and leave
      // out the pages that are restored next.
      await storage.discardManifestNext(next.id, next.revision);
      await restoreFromTrash(next.id, leaving);
      throw error;
    }
  }
}

/**
 * Rollback selects pages by comparing them with this id, so an empty one must not get through.
 */
function requiredBatchId(value: unknown): string {
  const id = normalizeImportBatchId(value);
  if (!id) throw codedError('drawing_document_import_batch_id_required');
  return id;
}

/** Builds a page with the image as large as possible and its selectable text. */
function importedPage(
  { id: documentId, pageSetup, pages }: DrawingManifest,
  media: DrawingOverlayMediaEntry,
  { title, textLayer, importBatchId }: LooseRecord,
): DrawingPage {
  // If this yields nothing, the spread below adds no `sornTextLayer` property to the image object.
  const sornTextLayer = normalizeDrawingTextLayer(textLayer);
  const { width, height } = media;
  const image = createSourceImageDescriptor(media.id, pageSetup.width, pageSetup.height, media);
  return normalizePage(
    {
      id: createPageId(),
      documentId,
      title: title || `Page ${pages.length + 1}`,
      overlayJson: {
        schemaVersion: 1,
        objects: [{ ...image, ...(sornTextLayer && { sornTextLayer }) }],
        background: createPageCoordinateFrame(pageSetup),
        // On another page size, the image is again as large as possible. Otherwise, its margins would be kept, too.
        contentSize: { width, height },
      },
      importBatchId,
    },
    { pageSetup },
  );
}

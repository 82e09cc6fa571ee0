/**
 * Changes the manifest and the set of pages of a document. The manifest is written last: after a crash, it decides
 * which pages exist.
 */
import {
  assertOverlayMediaReferences,
  normalizeBackground,
} from '../../../shared/drawing/drawingDocumentRepository.ts';
import { assertDrawingPageId, createPageId } from '../../../shared/drawing/drawingIds.ts';
import { type DrawingManifest, type DrawingPageSummary, pageSummary } from '../../../shared/drawing/drawingManifest.ts';
import { type DrawingPage, normalizePage } from '../../../shared/drawing/drawingPages.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import { finiteNumberOf, type LooseRecord, listOf, recordOf, textOf } from '../../../shared/records/looseValues.ts';
import { clampNumber } from '../../../shared/records/numbers.ts';
import * as paths from './drawingPaths.ts';
import type { GenerationSource } from './drawingStorageContract.ts';
import { pageOnNewPaper } from './pageSetupOperations.ts';
import type { DrawingPageTrash } from './pageTrash.ts';
import type { DrawingRepository } from './repositoryContract.ts';
import {
  assertRevisions,
  checkDrawnContent,
  commitManifest,
  commitOrDiscardManifest,
  nextManifest,
  type OpenDrawingDocument,
  type RepositoryKit,
} from './repositoryKit.ts';

type PageOperations = Pick<
  DrawingRepository,
  | 'updateDocument'
  | 'changeDocumentBackground'
  | 'createPage'
  | 'reorderPages'
  | 'deletePage'
  | 'listDeletedPages'
  | 'restorePage'
>;

const PAGE_FILES = {
  current: paths.drawingDocumentPagePath,
  next: paths.drawingDocumentPageNextPath,
  backup: paths.drawingDocumentPageBackupPath,
};

export function createDrawingMultiPagePageOperations(
  { localFiles, open, openHead, publicDocument, rootDir, storage, withDocumentLock }: RepositoryKit,
  trash: DrawingPageTrash,
): PageOperations {
  /** Opens the document for a change, and throws if the caller does not know its latest version. */
  async function openChecked(documentId: string, pageId: unknown, { expectedRevision }: LooseRecord) {
    const opened = await open(documentId, pageId);
    assertRevisions(['document', expectedRevision, opened.manifest.revision]);
    return opened;
  }

  async function changeHead(opened: OpenDrawingDocument, changes: LooseRecord, now?: string) {
    const manifest = nextManifest(opened.manifest, changes, now);
    return publicDocument({ ...opened, manifest, recovered: await commitManifest(storage, manifest) });
  }

  /**
   * Returns the page for the current page size, or null if it has that size already. A change of the page size leaves
   * deleted pages as they are, so their objects and their drawing scale would be distorted.
   */
  async function onCurrentPaper(page: DrawingPage, source: GenerationSource, manifest: DrawingManifest) {
    // Read the size from the file itself: after a crash during a restore, the page may have the new size already.
    const written = recordOf(await localFiles.readJson(PAGE_FILES[source](page.documentId, page.id, rootDir)));
    const [width, height] = [finiteNumberOf(written.canvasWidth), finiteNumberOf(written.canvasHeight)];
    const { pageSetup, overlayMedia } = manifest;
    if (!width || !height || (width === pageSetup.width && height === pageSetup.height)) return null;
    const from = { pageSetup: { width, height }, overlayMedia };
    return pageOnNewPaper(page, from, { pageSetup, now: new Date().toISOString() });
  }

  return {
    updateDocument: (input) =>
      withDocumentLock(input.id, async (documentId) => {
        const opened = await openChecked(documentId, input.pageId, input);
        const { title, pageChrome, editorState } = input;
        const now = new Date().toISOString();
        // A request can mark a document as saved, but can't make a saved document unsaved again.
        const unsaved = input.unsaved === false ? false : undefined;
        return changeHead(opened, { title, pageChrome, editorState, unsaved, lastOpenedAt: now }, now);
      }),

    changeDocumentBackground: (input) =>
      withDocumentLock(input.id, async (documentId) => {
        const opened = await openChecked(documentId, input.activePageId, input);
        const documentBackground = normalizeBackground(input.documentBackground);
        const isSame = JSON.stringify(documentBackground) === JSON.stringify(opened.manifest.documentBackground);
        return isSame ? publicDocument(opened) : changeHead(opened, { documentBackground });
      }),

    createPage: (input) =>
      withDocumentLock(input.id, async (documentId) => {
        const opened = await openChecked(documentId, input.activePageId, input);
        const { manifest } = opened;
        const source = isGiven(input.sourcePageId) ? (await open(documentId, input.sourcePageId)).page : null;
        await checkDrawnContent(input);
        const page = newPage(manifest, source, input);
        assertOverlayMediaReferences(page.overlayJson, manifest.overlayMedia);
        // Build the manifest first: a full document must refuse the page before anything is written.
        const next = nextManifest(manifest, { pages: [...manifest.pages, pageSummary(page, manifest.pages.length)] });
        await storage.writePage(page, manifest.pageSetup);
        try {
          const recovered = await commitOrDiscardManifest(storage, next);
          return publicDocument({ ...opened, manifest: next, page, recovered });
        } catch (error) {
          // No manifest lists the page, so a leftover file does no harm.
          await localFiles.removeFile(paths.drawingDocumentPagePath(documentId, page.id, rootDir)).catch(() => {});
          throw error;
        }
      }),

    reorderPages: (input) =>
      withDocumentLock(input.id, async (documentId) => {
        const opened = await openChecked(documentId, input.activePageId, input);
        const { pages } = opened.manifest;
        const pageIds = listOf(input.pageIds).map(assertDrawingPageId);
        const ordered = pageIds.flatMap((wanted) => pages.find(({ id }) => id === wanted) ?? []);
        if (
          ordered.length !== pages.length ||
          new Set(pageIds).size !== pages.length ||
          pageIds.length !== pages.length
        )
          throw codedError('drawing_document_page_order_invalid');
        return changeHead(opened, { pages: inOrder(ordered) });
      }),

    async deletePage(input) {
      const pageId = assertDrawingPageId(input.pageId);
      return withDocumentLock(input.id, async (documentId) => {
        const opened = await openChecked(documentId, isGiven(input.activePageId) ? input.activePageId : pageId, input);
        const { manifest } = opened;
        if (manifest.pages.length <= 1) throw codedError('drawing_document_last_page_required');
        const order = manifest.pages.findIndex(({ id }) => id === pageId);
        const summary = manifest.pages[order];
        if (!summary) throw codedError('drawing_document_page_not_found');
        const pages = inOrder(manifest.pages.toSpliced(order, 1));
        const fallback = opened.page.id === pageId ? pages[Math.min(order, pages.length - 1)]?.id : opened.page.id;
        const { page } = await open(documentId, fallback);
        const next = nextManifest(manifest, { pages });
        await trash.movePageToTrash(documentId, pageId, {
          documentId,
          pageId,
          summary,
          order,
          // The import of a file deletes the empty page of its new slides, which the user has never seen.
          hardDelete: manifest.fileImportPending === true,
          deletedAt: new Date().toISOString(),
        });
        let recovered = false;
        try {
          recovered = await commitOrDiscardManifest(storage, next);
        } catch (error) {
          await trash.restorePageFromTrash(documentId, pageId);
          await trash.finalizeRestore(documentId, pageId);
          throw error;
        }
        const document = publicDocument({ ...opened, manifest: next, page, recovered });
        return { document, deletedPageId: pageId };
      });
    },

    listDeletedPages: (input) =>
      withDocumentLock(input.id, async (documentId) => {
        await openHead(documentId);
        return trash.listPages(documentId);
      }),

    async restorePage(input) {
      const pageId = assertDrawingPageId(input.pageId);
      return withDocumentLock(input.id, async (documentId) => {
        const opened = await openChecked(documentId, input.activePageId, input);
        const { manifest } = opened;
        if (manifest.pages.some(({ id }) => id === pageId)) throw codedError('drawing_document_page_restore_conflict');
        const { order = 0, reviewMaxNumber = 0 } = await trash.restorePageFromTrash(documentId, pageId);
        try {
          const { page: deleted, source } = await storage.readPage(documentId, pageId, manifest.pageSetup);
          if (!deleted || !source) throw codedError('drawing_document_page_not_found');
          const resized = await onCurrentPaper(deleted, source, manifest);
          if (resized) await storage.writePage(resized, manifest.pageSetup);
          const page = resized ?? deleted;
          const position = clampNumber(order, 0, manifest.pages.length);
          const pages = inOrder(
            manifest.pages.toSpliced(position, 0, pageSummary(page, position, { reviewMaxNumber })),
          );
          const next = nextManifest(manifest, { pages });
          const recovered = await commitOrDiscardManifest(storage, next);
          // If this fails, the next load removes the folder.
          await trash.finalizeRestore(documentId, pageId).catch(() => {});
          // An old preview must not prevent restoring the page.
          const preview = paths.drawingDocumentPagePreviewPath(documentId, pageId, rootDir);
          if (resized) await localFiles.removeFile(preview).catch(() => {});
          return publicDocument({ ...opened, manifest: next, page, recovered });
        } catch (error) {
          await trash.rollbackRestore(documentId, pageId);
          throw error;
        }
      });
    },
  };
}

function newPage(
  { id: documentId, pages, pageSetup }: DrawingManifest,
  source: DrawingPage | null,
  input: LooseRecord,
) {
  const title = textOf(input.title);
  const content = source
    ? {
        title: title || `${source.title} Copy`,
        canvasBackground: source.canvasBackground,
        overlayJson: source.overlayJson,
        chromeOverrides: source.chromeOverrides,
        measure: source.measure,
        hidden: source.hidden,
      }
    : {
        title: title || `Page ${pages.length + 1}`,
        canvasBackground: input.canvasBackground,
        overlayJson: input.overlayJson,
        measure: input.measure,
        hidden: input.hidden,
        importBatchId: input.importBatchId,
      };
  const id = input.newPageId === undefined ? createPageId() : assertDrawingPageId(input.newPageId);
  // Otherwise, the new page would overwrite the existing one.
  if (pages.some((page) => page.id === id)) throw codedError('drawing_document_page_exists');
  return normalizePage({ ...content, id, documentId, revision: 1 }, { pageSetup });
}

function inOrder(pages: readonly DrawingPageSummary[]): DrawingPageSummary[] {
  return pages.map((page, order) => ({ ...page, order }));
}

function isGiven(value: unknown): boolean {
  return value !== undefined && value !== null && value !== '';
}

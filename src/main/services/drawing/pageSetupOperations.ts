/** Changes the paper of a whole document. Everything on its pages moves along. */
import { assertOverlayMediaReferences } from '../../../shared/drawing/drawingDocumentRepository.ts';
import { masterSummary, pageSummary } from '../../../shared/drawing/drawingManifest.ts';
import { type DrawingPage, normalizeMasterPage, normalizePage } from '../../../shared/drawing/drawingPages.ts';
import { type DrawingPageSetup, resolvePageSetupPreset } from '../../../shared/drawing/pageSetup.ts';
import {
  samePageSetup,
  transformDrawingOverlayForPageSetup,
  transformDrawingPageChromeForPageSetup,
  transformDrawingPageMeasureForPageSetup,
} from '../../../shared/drawing/pageSetupTransform.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import type { PageSetupTransaction, WholeDocument } from './pageSetupTransaction.ts';
import type { DrawingRepository } from './repositoryContract.ts';
import { assertRevisions, checkDrawnContent, nextManifest, type RepositoryKit } from './repositoryKit.ts';

export function createDrawingMultiPagePageSetupOperations(
  { open, publicDocument, storage, withDocumentLock }: RepositoryKit,
  transaction: PageSetupTransaction,
): Pick<DrawingRepository, 'changePageSetup'> {
  return {
    changePageSetup: (input) =>
      withDocumentLock(input.id, async (documentId) => {
        const opened = await open(documentId, input.activePageId);
        const { manifest, masterPage } = opened;
        assertRevisions(['document', input.expectedRevision, manifest.revision]);
        const pageSetup = resolvePageSetupPreset(input.pageSetup);
        if (samePageSetup(pageSetup, manifest.pageSetup)) return publicDocument(opened);
        const pages: DrawingPage[] = [];
        for (const { id } of manifest.pages) {
          const { page } = await storage.readPage(documentId, id, manifest.pageSetup);
          if (!page) throw codedError('drawing_document_page_not_found');
          pages.push(page);
        }
        const before = { manifest, masterPage, pages };
        const after = await onNewPaper(before, pageSetup);
        await transaction.prepare(before, after);
        await commit(documentId, pages);
        return publicDocument(await open(documentId, opened.page.id));
      }),
  };

  async function commit(documentId: string, pages: readonly DrawingPage[]): Promise<void> {
    let failure: unknown = codedError('drawing_document_page_setup_commit_failed');
    const noteFailure = (error: unknown) => {
      failure = error;
    };
    const pageIds = pages.map(({ id }) => id);
    await transaction.apply(documentId, pageIds).catch(noteFailure);
    // What failed may have taken effect all the same, and a second attempt may find the disk in a better state.
    const outcome =
      (await transaction.reconcile(documentId).catch(noteFailure)) ??
      (await transaction.reconcile(documentId).catch(() => 'none'));
    if (outcome === 'rolled-back') throw failure;
    if (outcome === 'none') throw codedError('drawing_document_page_setup_recovery_failed', { cause: failure });
  }
}

async function onNewPaper(
  { manifest, masterPage, pages }: WholeDocument,
  pageSetup: DrawingPageSetup,
): Promise<WholeDocument> {
  const now = new Date().toISOString();
  const from = manifest.pageSetup;
  const options = { incrementRevision: true, pageSetup, now };
  const moved: DrawingPage[] = [];
  for (const page of pages) {
    const overlayJson = transformDrawingOverlayForPageSetup(page.overlayJson, from, pageSetup);
    await checkDrawnContent({ overlayJson });
    const measure = transformDrawingPageMeasureForPageSetup(page.measure, page.overlayJson, from, pageSetup);
    const viewport = { zoom: 1, panX: 0, panY: 0 };
    moved.push(normalizePage({ overlayJson, measure, viewport }, { ...options, previous: page }));
  }
  const master = normalizeMasterPage(
    { overlayJson: transformDrawingOverlayForPageSetup(masterPage.overlayJson, from, pageSetup) },
    { ...options, previous: masterPage },
  );
  for (const { overlayJson } of [...moved, master]) assertOverlayMediaReferences(overlayJson, manifest.overlayMedia);
  const head = nextManifest(
    manifest,
    {
      pageSetup,
      pageChrome: transformDrawingPageChromeForPageSetup(manifest.pageChrome, from, pageSetup),
      pages: moved.map(pageSummary),
      masterPage: masterSummary(master),
      lastOpenedAt: now,
    },
    now,
  );
  return { manifest: head, masterPage: master, pages: moved };
}

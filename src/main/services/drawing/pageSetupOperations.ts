/** Changes the page size of a whole document and adjusts the content of all pages. */
import { assertOverlayMediaReferences } from '../../../shared/drawing/drawingDocumentRepository.ts';
import {
  type DrawingManifest,
  type DrawingPageSummary,
  masterSummary,
  pageSummary,
} from '../../../shared/drawing/drawingManifest.ts';
import { type DrawingPage, normalizeMasterPage, normalizePage } from '../../../shared/drawing/drawingPages.ts';
import { type DrawingPageSetup, resolvePageSetupPreset } from '../../../shared/drawing/pageSetup.ts';
import {
  customSizeOf,
  samePageSetup,
  transformDrawingOverlayForPageSetup,
  transformDrawingPageChromeForPageSetup,
  transformDrawingPageMeasureForPageSetup,
  withContentSize,
} from '../../../shared/drawing/pageSetupTransform.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import { type LooseRecord, recordOf } from '../../../shared/records/looseValues.ts';
import type { DocumentHead, PageSetupTransaction } from './pageSetupTransaction.ts';
import type { DrawingRepository } from './repositoryContract.ts';
import { assertRevisions, checkDrawnContent, mapPages, nextManifest, type RepositoryKit } from './repositoryKit.ts';

export function createDrawingMultiPagePageSetupOperations(
  { open, publicDocument, storage, withDocumentLock }: RepositoryKit,
  transaction: PageSetupTransaction,
): Pick<DrawingRepository, 'changePageSetup'> {
  return {
    changePageSetup: (input) =>
      withDocumentLock(input.id, async (documentId) => {
        const opened = await open(documentId, input.activePageId);
        const { manifest } = opened;
        assertRevisions(['document', input.expectedRevision, manifest.revision]);
        const pageSetup = originalPageSetup(opened, input.pageSetup) ?? resolvePageSetupPreset(input.pageSetup);
        if (samePageSetup(pageSetup, manifest.pageSetup)) return publicDocument(opened);
        const now = new Date().toISOString();
        await transaction.start(documentId);
        const pages = await mapPages(manifest.pages, async (summary, position) => {
          const { page } = await storage.readPage(documentId, summary.id, manifest.pageSetup);
          if (!page) throw codedError('drawing_document_page_not_found');
          const moved = await pageOnNewPaper(page, manifest, { pageSetup, now });
          await transaction.copyPage(page, moved);
          return pageSummary(moved, position, summary);
        });
        await transaction.prepare(opened, headOnNewPaper(opened, pages, { pageSetup, now }));
        await commit(documentId);
        return publicDocument(await open(documentId, opened.page.id));
      }),
  };

  async function commit(documentId: string): Promise<void> {
    let failure: unknown = codedError('drawing_document_page_setup_commit_failed');
    const noteFailure = (error: unknown) => {
      failure = error;
    };
    await transaction.apply(documentId).catch(noteFailure);
    // The failed write may have taken effect, and a second attempt may succeed.
    const outcome =
      (await transaction.reconcile(documentId).catch(noteFailure)) ??
      (await transaction.reconcile(documentId).catch(() => 'none'));
    if (outcome === 'rolled-back') throw failure;
    if (outcome === 'none') throw codedError('drawing_document_page_setup_recovery_failed', { cause: failure });
  }
}

/** Returns the size that the document had before it was changed, if the user wants it back and it is no preset. */
function originalPageSetup({ masterPage }: DocumentHead, wanted: unknown): DrawingPageSetup | null {
  if (recordOf(wanted).preset !== 'legacy') return null;
  const original = customSizeOf(masterPage.overlayJson);
  return original && { preset: 'legacy', ...original };
}

type PageSize = Pick<DrawingPageSetup, 'width' | 'height'>;

interface NewPaper {
  pageSetup: DrawingPageSetup;
  now: string;
}

/** Returns the page with its content adjusted to the new page size. */
export async function pageOnNewPaper(
  page: DrawingPage,
  { pageSetup: from, overlayMedia }: Pick<DrawingManifest, 'overlayMedia'> & { pageSetup: PageSize },
  { pageSetup, now }: NewPaper,
): Promise<DrawingPage> {
  const overlayJson = overlayOnNewPaper(page.overlayJson, from, pageSetup);
  await checkDrawnContent({ overlayJson });
  assertOverlayMediaReferences(overlayJson, overlayMedia);
  const measure = transformDrawingPageMeasureForPageSetup(page.measure, page.overlayJson, from, pageSetup);
  const viewport = { zoom: 1, panX: 0, panY: 0 };
  const moved = { overlayJson, measure, viewport };
  return normalizePage(moved, { previous: page, incrementRevision: true, pageSetup, now });
}

function headOnNewPaper(
  { manifest, masterPage: previous }: DocumentHead,
  pages: readonly DrawingPageSummary[],
  { pageSetup, now }: NewPaper,
): DocumentHead {
  const from = manifest.pageSetup;
  const overlayJson = overlayOnNewPaper(previous.overlayJson, from, pageSetup);
  assertOverlayMediaReferences(overlayJson, manifest.overlayMedia);
  const masterPage = normalizeMasterPage({ overlayJson }, { previous, incrementRevision: true, pageSetup, now });
  const head = {
    pageSetup,
    pageChrome: transformDrawingPageChromeForPageSetup(manifest.pageChrome, from, pageSetup, previous.overlayJson),
    pages,
    masterPage: masterSummary(masterPage),
    lastOpenedAt: now,
  };
  return { manifest: nextManifest(manifest, head, now), masterPage };
}

function overlayOnNewPaper(overlay: LooseRecord, from: PageSize, to: DrawingPageSetup): LooseRecord {
  return withContentSize(transformDrawingOverlayForPageSetup(overlay, from, to), overlay, from, to);
}

/** Saves of the markup workspace: a page with its document, a page alone, or the master page. */

import { assertOverlayMediaReferences } from '../../../shared/drawing/drawingDocumentRepository.ts';
import { assertDrawingPageId } from '../../../shared/drawing/drawingIds.ts';
import {
  type DrawingManifest,
  masterSummary,
  normalizeManifest,
  pageSummary,
} from '../../../shared/drawing/drawingManifest.ts';
import { type DrawingPage, normalizeMasterPage, normalizePage } from '../../../shared/drawing/drawingPages.ts';
import { codedError, messageOf } from '../../../shared/errors/codedError.ts';
import type { LooseRecord } from '../../../shared/records/looseValues.ts';
import type { DrawingRepository } from './repositoryContract.ts';
import {
  assertRevisions,
  checkDrawnContent,
  commitManifest,
  commitPage,
  nextManifest,
  type OpenDrawingDocument,
  type RepositoryKit,
} from './repositoryKit.ts';

/**
 * The three saves share one order: take the document's lock, open it, compare revisions, build the
 * new page or master page and the new manifest, and start writing after that. An input that is
 * refused while building therefore leaves the stored files as they were.
 */
export function createDrawingMultiPageSaveOperations({
  open,
  publicDocument,
  storage,
  withDocumentLock,
}: RepositoryKit): Pick<DrawingRepository, 'save' | 'savePage' | 'saveMaster'> {
  return {
    save: (input) =>
      withDocumentLock(input.id, async (documentId) => {
        const opened = await open(documentId, input.pageId);
        const { manifest } = opened;
        // Checked under the lock, so another operation that waits for the same lock cannot change
        // the revisions before the writes. Both are compared because this save replaces manifest
        // fields as well as the page.
        assertRevisions(
          ['document', input.expectedRevision, manifest.revision],
          ['page', input.expectedPageRevision, opened.page.revision],
        );
        const now = new Date().toISOString();
        const page = await nextPage(opened, input, now);
        // Build the manifest before writing the page: if its title is refused, the page must not change.
        const head = { ...headFields(input), pages: pagesWith(manifest, page), lastOpenedAt: now };
        const next = nextManifest(manifest, head, now);
        // The page write is started but not awaited here. `commitManifest` receives its promise,
        // and the answer reports `recovered` if either of the two writes does.
        const pageWrite = commitPage(storage, page, manifest);
        const isHeadRecovered = await commitManifest(storage, next, pageWrite);
        return publicDocument({ ...opened, manifest: next, page, recovered: (await pageWrite) || isHeadRecovered });
      }),

    /** The document keeps its revision, so that windows can save several pages in parallel. */
    savePage: (input) =>
      withDocumentLock(input.id, async (documentId) => {
        const pageId = assertDrawingPageId(input.pageId);
        const opened = await open(documentId, pageId);
        const { manifest } = opened;
        // The document's revision is not compared, so a save of another page in the meantime does
        // not cause a refusal.
        assertRevisions(['page', input.expectedPageRevision, opened.page.revision]);
        const page = await nextPage(opened, input, new Date().toISOString());
        const summarized = normalizeManifest({ ...manifest, pages: pagesWith(manifest, page) }, { previous: manifest });
        const pageWrite = commitPage(storage, page, manifest);
        try {
          await storage.writeManifest(summarized, pageWrite);
          return publicDocument({ ...opened, manifest: summarized, page, recovered: await pageWrite });
        } catch (error) {
          // Separates the two possible failures. If the page write failed, this line throws its
          // error and the save fails; if it succeeded, only the list of pages is out of date, and
          // the save still counts.
          await pageWrite;
          // The page itself is saved, and its next save updates the list of pages.
          const pageSummaryError = messageOf(error) || 'drawing_document_page_summary_save_failed';
          // Returns the new page with the manifest that was opened, because the summarized one was
          // not stored. `saveRequested` passes the message on as `metadataError`.
          return { ...publicDocument({ ...opened, page, recovered: true }), pageSummaryError };
        }
      }),

    saveMaster: (input) =>
      withDocumentLock(input.id, async (documentId) => {
        const opened = await open(documentId, input.activePageId);
        const { manifest, masterPage: previous } = opened;
        assertRevisions(
          ['document', input.expectedRevision, manifest.revision],
          ['master', input.expectedMasterRevision, previous.revision],
        );
        const now = new Date().toISOString();
        await checkDrawnContent(input);
        const { canvasBackground, overlayJson } = input;
        const masterPage = normalizeMasterPage(
          { canvasBackground, overlayJson },
          { previous, incrementRevision: true, pageSetup: manifest.pageSetup, now },
        );
        assertOverlayMediaReferences(masterPage.overlayJson, manifest.overlayMedia);
        const next = nextManifest(manifest, { ...headFields(input), masterPage: masterSummary(masterPage) }, now);
        // Write the manifest last: until then, the old manifest uses the old master page, which is kept as a backup.
        await storage.writeMaster(masterPage, manifest.pageSetup);
        const recovered = await commitMasterHead(opened, next);
        return publicDocument({ ...opened, manifest: next, masterPage, recovered });
      }),
  };

  // Commits the manifest, and puts the previous master page back if the commit failed and the
  // stored manifest is demonstrably still the old one.
  async function commitMasterHead({ manifest, masterPage }: OpenDrawingDocument, next: DrawingManifest) {
    try {
      return await commitManifest(storage, next);
    } catch (error) {
      const state = await storage.readDocumentState(next.id).catch(() => null);
      // A state that cannot be read counts like a changed revision. The new manifest may then be
      // in place already, and restoring the old master page could contradict it.
      if (state?.manifest?.revision !== manifest.revision) throw codedError('drawing_document_commit_state_uncertain');
      // The old manifest is still valid. If this fails, the next write of the master page repeats it.
      await storage.writeMaster(masterPage, manifest.pageSetup).catch(() => {});
      throw error;
    }
  }
}

/**
 * Builds the next revision of the opened page without writing it. It throws if the drawn content
 * or its media references are refused, so callers must await it before their first write.
 */
async function nextPage({ manifest, page }: OpenDrawingDocument, input: LooseRecord, now: string) {
  await checkDrawnContent(input);
  // Other fields of the input are ignored. The page's title arrives as `pageTitle`, because
  // `title` is the title of the document, which `headFields` takes.
  const { pageTitle, canvasBackground, overlayJson, chromeOverrides, viewport, measure, hidden } = input;
  const next = normalizePage(
    { title: pageTitle, canvasBackground, overlayJson, chromeOverrides, viewport, measure, hidden },
    { previous: page, incrementRevision: true, pageSetup: manifest.pageSetup, now },
  );
  assertOverlayMediaReferences(next.overlayJson, manifest.overlayMedia);
  return next;
}

/**
 * Replaces the summary with the page's id and keeps the others and their order. If no summary has
 * that id, the list keeps its content, and the page is not appended.
 */
function pagesWith({ pages }: DrawingManifest, page: DrawingPage) {
  return pages.map((summary, position) => (summary.id === page.id ? pageSummary(page, position, summary) : summary));
}

function headFields({ title, pageChrome, editorState }: LooseRecord): LooseRecord {
  return { title, pageChrome, editorState };
}

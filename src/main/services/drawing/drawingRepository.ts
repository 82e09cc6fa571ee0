/** The drawing documents of one account in one space. It combines the groups of operations. */
import { createKeyedQueue } from '../../../shared/async/keyedQueue.ts';
import type { PublicDrawingDocument } from '../../../shared/drawing/drawingDocument.ts';
import { assertDrawingDocumentId, assertDrawingPageId } from '../../../shared/drawing/drawingIds.ts';
import { pageSummary } from '../../../shared/drawing/drawingManifest.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import { type LocalFileStorage, localFileStorageService } from '../storage/localFileStorageService.ts';
import { createDrawingDocumentCreation } from './documentCreation.ts';
import { createDrawingDocumentLists } from './documentLists.ts';
import { createDrawingMultiPageMigration } from './documentMigration.ts';
import { createDrawingFiles } from './drawingFiles.ts';
import { drawingDocumentDir, drawingDocumentPagePreviewPath } from './drawingPaths.ts';
import { createDrawingPreview } from './drawingPreviews.ts';
import { createDrawingMultiPageStorage } from './drawingStorage.ts';
import { createDrawingImportJournal } from './importJournal.ts';
import { createDrawingMultiPageImportOperations } from './importOperations.ts';
import { createDrawingMultiPageMediaOperations } from './mediaOperations.ts';
import { createDrawingMultiPagePageOperations } from './pageOperations.ts';
import { createDrawingMultiPagePageSetupOperations } from './pageSetupOperations.ts';
import { createDrawingPageSetupTransaction } from './pageSetupTransaction.ts';
import { createDrawingMultiPageTrash } from './pageTrash.ts';
import { createPreviewAddresses } from './previewAddresses.ts';
import type { DrawingRepository, LockedDrawingDocument } from './repositoryContract.ts';
import type { OpenDrawingDocument, RepositoryKit } from './repositoryKit.ts';
import { createDrawingMultiPageSaveOperations } from './saveOperations.ts';

/**
 * Assembles one repository object from groups of operations that share the same files, storage and
 * document lock. An operation checks the document id, waits for that document's turn, and then
 * works through the shared kit. Opening goes in stages: openHead finishes interrupted work and
 * reads manifest and master page, open adds one page, and publicDocument adds the preview
 * addresses for the window. Operations that move or delete previews get a second kit, whose lock
 * also forgets cached addresses. The constants must be set before an operation runs, because the
 * functions at the end use them.
 */
export function createDrawingMultiPageRepository({
  rootDir,
  localFiles = localFileStorageService,
  fileAddress = localFiles.toFileUrl,
}: {
  rootDir: string;
  localFiles?: LocalFileStorage;
  /** Returns the address from which a window can load a preview. */
  fileAddress?: (file: string) => string;
}): DrawingRepository {
  const files = createDrawingFiles(localFiles, rootDir);
  const storage = createDrawingMultiPageStorage({ rootDir, localFiles, files });
  const parts = { rootDir, localFiles, files, storage };
  const transaction = createDrawingPageSetupTransaction(parts);
  const migration = createDrawingMultiPageMigration(parts);
  const journal = createDrawingImportJournal(parts);
  const trash = createDrawingMultiPageTrash(parts);
  const previews = createPreviewAddresses({ rootDir, localFiles, fileAddress });
  const locks = createKeyedQueue();
  // Held in memory only: a copy that an earlier run left behind is not in this set, which is how
  // lists can tell the two apart.
  const importCopiesMadeHere = new Set<string>();

  // The four functions are hoisted declarations, so the kit can be filled before their bodies
  // appear. Operation groups reach locking and opening only through it and don't import this
  // module.
  const kit: RepositoryKit = { ...parts, withDocumentLock, openHead, open, publicDocument };
  /** For operations that also move or delete previews. */
  const movingKit: RepositoryKit = { ...kit, withDocumentLock: withMovedPreviews };
  const creation = createDrawingDocumentCreation(kit);
  const media = createDrawingMultiPageMediaOperations(kit, trash);
  const lists = createDrawingDocumentLists(kit, {
    previews,
    // Asks the set at the time of the call, so copies that are created after the lists were set up
    // are found too.
    isImportCopyOfThisRun: (documentId) => importCopiesMadeHere.has(documentId),
  });

  return {
    rootDir,
    async create(input) {
      const document = await creation.create(input);
      // Runs after the creation has succeeded, so a failed one leaves no id behind.
      if (document.fileImportPending) importCopiesMadeHere.add(document.id);
      return document;
    },
    cloneDocument: creation.cloneDocument,
    load: (documentId, { pageId } = {}) =>
      withDocumentLock(documentId, async (id) => publicDocument(await open(id, pageId))),
    list: lists.list,
    summaries: lists.summaries,
    remove: (documentId) =>
      withDocumentLock(documentId, async (id) => ({
        id,
        deleted: await files.removeFolder(drawingDocumentDir(id, rootDir)),
      })),

    ...createDrawingMultiPageSaveOperations(kit),
    ...createDrawingMultiPagePageOperations(movingKit, trash),
    ...createDrawingMultiPagePageSetupOperations(movingKit, transaction),
    ...createDrawingMultiPageImportOperations(movingKit, { journal, media, trash }),
    importOverlayMedia: media.importOverlayMedia,
    readOverlayMedia: media.readOverlayMedia,
    async writePagePreview(documentId, pageId, picture) {
      // Converts the picture before taking the lock, so other work on the document doesn't wait
      // for it. If the conversion fails, the old preview stays.
      const preview = await createDrawingPreview(picture);
      await withDocumentLock(documentId, async (id) => {
        await files.write(drawingDocumentPagePreviewPath(id, pageId, rootDir), preview);
        // Not before the write: lists need no lock, and one that is read meanwhile would cache the old address.
        previews.forget(id);
      });
    },

    async hasLocalCopy(documentId) {
      // Takes no lock and repairs nothing. One readable generation is enough, so a document of
      // which only the backup is left counts as present. The old format is checked only if there
      // is none.
      const candidates = await storage.readManifestCandidates(documentId);
      return candidates.length > 0 || migration.hasOldDocument(documentId);
    },
    withDocument: (documentId, task) =>
      withMovedPreviews(documentId, async (id) => {
        // The task gets the storage itself and doesn't pass through openHead, so an interrupted
        // page setup must be settled here first.
        await transaction.reconcile(id);
        try {
          // The task already holds the lock of this id. Queuing again under the same id from
          // inside it would wait for the task itself, so the variant for a locked document is
          // used.
          const cloneDocument: LockedDrawingDocument['cloneDocument'] = (input, options) =>
            creation.cloneLockedDocument(id, input, options);
          // The await matters: without it, the finally block would run while the task is still
          // writing.
          return await task({ storage, cloneDocument });
        } finally {
          // The task may have written a manifest with other pages.
          journal.recheck(id);
          trash.recheck(id);
        }
      }),
  };

  function withDocumentLock<Result>(documentId: unknown, task: (documentId: string) => Promise<Result>) {
    // Promise.try turns an error thrown by the id check into a rejected promise, so callers handle
    // one kind of failure. The checked id is both the key of the queue and what the task receives.
    return Promise.try(assertDrawingDocumentId, documentId).then((id) => locks.run(id, () => task(id)));
  }

  // Has the same signature as withDocumentLock, so it can replace it in a kit. The second forget
  // also runs when the task fails, because some previews may have moved by then.
  function withMovedPreviews<Result>(documentId: unknown, task: (documentId: string) => Promise<Result>) {
    return withDocumentLock(documentId, (id) => {
      previews.forget(id);
      // Forget them afterwards, too: lists need no lock, and one that is read meanwhile caches the old addresses.
      return task(id).finally(() => previews.forget(id));
    });
  }

  async function open(documentId: string, wanted: unknown): Promise<OpenDrawingDocument> {
    const { manifest, masterPage, recovered } = await openHead(documentId);
    // Undefined, null and an empty string select the first page. Other values, even 0, must pass
    // the id check.
    const isNamed = wanted !== undefined && wanted !== null && wanted !== '';
    const pageId = isNamed ? assertDrawingPageId(wanted) : manifest.pages[0]?.id;
    const position = manifest.pages.findIndex(({ id }) => id === pageId);
    // A page is read only if the manifest lists it. With pages a and b, asking for b gives
    // position 1; asking for c gives -1 and ends in the error below. That also protects the
    // replacement after it, since with(-1) would change the last entry.
    const read = pageId && position >= 0 ? await storage.readPage(documentId, pageId, manifest.pageSetup) : null;
    if (!read?.page) throw codedError('drawing_document_page_not_found');
    // After a crash between writing a page and writing the manifest, the page's entry in the manifest is outdated.
    const pages = manifest.pages.with(position, pageSummary(read.page, position, manifest.pages[position]));
    // The corrected entry goes into a new manifest object. Nothing is written here.
    const opened = { manifest: { ...manifest, pages }, masterPage, page: read.page };
    return { ...opened, recovered: recovered || read.recovered };
  }

  async function openHead(documentId: string) {
    // Must come before the first read, so that the state below is the one after the repair.
    await transaction.reconcile(documentId);
    let state = await storage.readDocumentState(documentId);
    if (!state.manifest) {
      // The state is empty in two cases: no manifest is readable, or none has the master page
      // revision it names. This read tells them apart, so that an existing document is reported as
      // mismatched and not migrated over.
      const { manifest } = await storage.readManifest(documentId);
      if (manifest) throw codedError('drawing_document_master_revision_mismatch');
      await migration.migrateLegacy(documentId);
      state = await storage.readDocumentState(documentId);
    }
    if (!state.manifest) throw codedError('drawing_document_not_found');
    // Both need the manifest that was chosen above, so they come last.
    await journal.reconcile(state.manifest);
    await trash.reconcileManifest(state.manifest);
    return state;
  }

  function publicDocument({ manifest, masterPage, page, recovered }: OpenDrawingDocument): PublicDrawingDocument {
    // In the manifest, masterPage is only a summary. It gets another name here, because the result
    // uses masterPage for the full record.
    const { masterPage: masterPageSummary, pages, ...head } = manifest;
    // After a crash, the preview can be older than its page. Without an address, it is drawn again when the page is opened.
    const thumbnailUrls = previews.ofPages(manifest, pages);
    const previewUrl = previews.ofPageOrDocument(manifest, page.id);
    return {
      ...head,
      masterPage,
      masterPageSummary,
      pages: pages.map((summary, position) => ({ ...summary, thumbnailUrl: thumbnailUrls[position] ?? null })),
      activePageId: page.id,
      page,
      pageRevision: page.revision,
      canvasWidth: manifest.pageSetup.width,
      canvasHeight: manifest.pageSetup.height,
      canvasBackground: page.canvasBackground,
      overlayJson: page.overlayJson,
      kind: 'blank-canvas',
      sourceFile: null,
      sourceUrl: null,
      previewUrl,
      thumbnailUrl: previewUrl,
      recovered,
    };
  }
}

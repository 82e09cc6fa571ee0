/** Creates documents: blank, from an image, or as a copy. A document becomes visible only when it is complete. */

import { createDefaultMasterPage } from '../../../shared/drawing/defaultMasterPage.ts';
import type { PublicDrawingDocument } from '../../../shared/drawing/drawingDocument.ts';
import {
  assertOverlayMediaReferences,
  collectNestedOverlayMediaIds,
  normalizeOverlayJson,
} from '../../../shared/drawing/drawingDocumentRepository.ts';
import { createDocumentId, createPageId } from '../../../shared/drawing/drawingIds.ts';
import { createFramedSourceImageDescriptor } from '../../../shared/drawing/drawingImageObject.ts';
import {
  type DrawingManifest,
  masterSummary,
  normalizeManifest,
  pageSummary,
} from '../../../shared/drawing/drawingManifest.ts';
import {
  type DrawingMasterPage,
  type DrawingPage,
  normalizeMasterPage,
  normalizePage,
} from '../../../shared/drawing/drawingPages.ts';
import type { DrawingOverlayMediaEntry } from '../../../shared/drawing/overlayMedia.ts';
import {
  createPageCoordinateFrame,
  type DrawingPageSetup,
  normalizePageSetup,
} from '../../../shared/drawing/pageSetup.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import { type LooseRecord, listOf } from '../../../shared/records/looseValues.ts';
import { type NormalizedImage, normalizeDrawingImageBuffer } from './drawingImages.ts';
import { drawingDocumentDir } from './drawingPaths.ts';
import { createDrawingMultiPageStorage } from './drawingStorage.ts';
import type { DrawingStorage } from './drawingStorageContract.ts';
import { copyMediaFiles, ensureMediaFile, referencedMedia } from './mediaOperations.ts';
import type { CopyOptions, DrawingRepository } from './repositoryContract.ts';
import { checkDrawnContent, mapPages, type RepositoryKit } from './repositoryKit.ts';
import { decodeSourceDataUrl } from './sourceDataUrl.ts';

/**
 * The parts blankDocument builds for a new document with one page. publish needs only the manifest
 * and the master page, because its callback writes the pages itself.
 */
interface NewDocument {
  manifest: DrawingManifest;
  masterPage: DrawingMasterPage;
  page: DrawingPage;
}

/**
 * The root folder and id from which the folder of a document is derived. While a document is being
 * written, rootDir is the work folder and not the final root.
 */
interface Place {
  documentId: string;
  rootDir: string;
}

/**
 * Both operations write through publish. cloneLockedDocument is returned beside them for callers
 * that already hold the lock of the source, since cloneDocument takes that lock itself.
 */
export function createDrawingDocumentCreation(kit: RepositoryKit) {
  const { files, localFiles, open, openHead, publicDocument, rootDir, storage, withDocumentLock } = kit;

  const operations: Pick<DrawingRepository, 'create' | 'cloneDocument'> = {
    async create(input) {
      const documentId = createDocumentId();
      const now = new Date().toISOString();
      // The canvas size counts only if no page setup is given.
      const pageSetup = normalizePageSetup(input.pageSetup ?? { width: input.canvasWidth, height: input.canvasHeight });
      // Runs before any folder is made, so a rejection here leaves nothing on disk.
      await checkDrawnContent(input);
      const drawn = normalizeOverlayJson(input.overlayJson);
      const picture = input.kind === 'image-overlay' ? await sourcePicture(input) : null;
      const overlayJson = picture ? overlayAround(picture, drawn, pageSetup, input) : drawn;

      // Serves both paths below. The entries in copied belong to another document, and copyFiles
      // brings their files into the work folder.
      const write = async (copied: readonly DrawingOverlayMediaEntry[], copyFiles?: (to: Place) => Promise<void>) => {
        const overlayMedia = [...copied];
        // The marks may already use the same picture in the source document. A second entry with
        // its id would list it twice.
        if (picture && !copied.some(({ id }) => id === picture.media.id)) overlayMedia.push(picture.media);
        const document = blankDocument({ ...input, overlayJson, overlayMedia, documentId, pageSetup, now });
        await publish(documentId, async (made, to) => {
          await copyFiles?.(to);
          // The root is that of the work folder, not of the kit. Otherwise the picture would not
          // be in the folder that publish moves into place.
          if (picture) await ensureMediaFile({ files, localFiles, rootDir: to.rootDir }, documentId, picture);
          await made.writePage(document.page, pageSetup);
          return document;
        });
        return publicDocument({ ...document, recovered: false });
      };
      // Looks at the marks without the source picture, which brings its own file. An image
      // document with plain marks therefore needs no other document.
      const needsPictures = collectNestedOverlayMediaIds(drawn).size > 0;
      // If the marks name pictures but no source document is given, blankDocument still checks
      // them, against the source picture alone.
      if (!input.cloneOverlayMediaFromDocumentId || !needsPictures) return write([]);
      // The lock is held until the new document is published, so that the source keeps its media
      // while they are copied.
      return withDocumentLock(input.cloneOverlayMediaFromDocumentId, async (sourceId) => {
        const { manifest } = await open(sourceId, null);
        assertOverlayMediaReferences(drawn, manifest.overlayMedia);
        // Only pictures that the marks use are taken over, not all media of the source.
        const media = referencedMedia([drawn], manifest.overlayMedia);
        return write(media, (to) => copyMediaFiles(kit, { documentId: sourceId, rootDir }, to, { media }));
      });
    },

    cloneDocument: (input) =>
      withDocumentLock(input.cloneDocumentFromId, (sourceId) => cloneLockedDocument(sourceId, input)),
  };

  return { ...operations, cloneLockedDocument };

  /** The caller must hold the lock of the source. */
  async function cloneLockedDocument(
    sourceId: string,
    input: LooseRecord,
    { documentId = createDocumentId(), targetRootDir = rootDir }: CopyOptions = {},
  ): Promise<PublicDrawingDocument> {
    const source = await openHead(sourceId);
    const { manifest } = source;
    const now = new Date().toISOString();
    // Spread over the master page, the pages and the manifest, so that all of them name the new
    // document and count from the start. A source at revision 12 gives a copy at revision 1.
    const version = { documentId, revision: 1, createdAt: now, updatedAt: now };
    const options = { pageSetup: normalizePageSetup(manifest.pageSetup), now };
    const wantedPageId = input.sourceActivePageId ?? input.activePageId;
    // This is an id of the source, because the copied pages get new ids. An unknown id falls back
    // to the first page.
    const activePageId = manifest.pages.some(({ id }) => id === wantedPageId) ? wantedPageId : manifest.pages[0]?.id;
    // Filled while the pages are written, so it has its final value only after publish returns.
    let activePage: DrawingPage | null = null;
    const masterPage = normalizeMasterPage({ ...source.masterPage, ...version }, options);
    assertOverlayMediaReferences(masterPage.overlayJson, manifest.overlayMedia);

    const write = async (made: DrawingStorage, to: Place) => {
      // Gathers the media ids of the master page and then of each copied page. It is complete only
      // when mapPages has finished, so the media are filtered after that.
      const named = collectNestedOverlayMediaIds(masterPage.overlayJson);
      const copied = await mapPages(manifest.pages, async ({ id }, position) => {
        const { page: original } = await storage.readPage(sourceId, id, manifest.pageSetup);
        // With skipMissing, an unreadable page is left out. Without it, the error ends the copy
        // before anything is moved into place.
        if (!original && input.skipMissing === true) return null;
        if (!original) throw codedError('drawing_document_page_not_found');
        // The order of the spreads matters: the version replaces the document id, revision and
        // times of the original, and the page then gets an id of its own.
        const page = normalizePage({ ...original, ...version, id: createPageId(), importBatchId: null }, options);
        assertOverlayMediaReferences(page.overlayJson, manifest.overlayMedia);
        for (const mediaId of collectNestedOverlayMediaIds(page.overlayJson)) named.add(mediaId);
        // The first page that is ready stands in until the active page arrives. It remains the
        // result if the active page is skipped.
        if (id === activePageId || !activePage) activePage = page;
        await made.writePage(page, options.pageSetup);
        return pageSummary(page, position);
      });
      // Closes the gaps of skipped pages. If the second of three pages is missing, the positions 0
      // and 2 become 0 and 1.
      const pages = copied.filter((page) => page !== null).map((page, order) => ({ ...page, order }));
      // Pictures that only a skipped page used are dropped here, and the others keep their order.
      const media = manifest.overlayMedia.filter(({ id }) => named.has(id));
      const from = { documentId: sourceId, rootDir };
      // skipMissing covers pages and images, while skipMissingImages covers images alone and still
      // lets a missing page stop the copy.
      const skipMissing = input.skipMissing === true || input.skipMissingImages === true;
      await copyMediaFiles(kit, from, to, { media, skipMissing });
      // Later fields replace those of the source. The board comes from the input even if it is
      // undefined, so the copy never inherits the board of the source. An empty title does fall
      // back to the old one.
      const head = {
        ...manifest,
        ...version,
        id: documentId,
        title: input.title || manifest.title,
        boardId: input.boardId,
        masterPage: masterSummary(masterPage),
        pages,
        overlayMedia: media,
        lastOpenedAt: now,
        unsaved: false,
      };
      return { manifest: normalizeManifest(head, { now }), masterPage };
    };
    const copy = await publish(documentId, write, targetRootDir);
    if (!activePage) throw codedError('drawing_document_page_not_found');
    return publicDocument({ ...copy, page: activePage, recovered: false });
  }

  /** Writes a document to a temporary folder, with its manifest last, and then moves it into place. */
  async function publish<Document extends Pick<NewDocument, 'manifest' | 'masterPage'>>(
    documentId: string,
    write: (made: DrawingStorage, to: Place) => Promise<Document>,
    targetRootDir = rootDir,
  ): Promise<Document> {
    return files.withWorkFolder(async (folder) => {
      // This storage has the work folder as its root, so the files get the same layout as in the
      // final place and the folder can be moved as it is.
      const made = createDrawingMultiPageStorage({ rootDir: folder, localFiles, files });
      // The callback comes first because it returns the master page and manifest that are written
      // next, and the manifest must not precede the pages and media it lists.
      const document = await write(made, { documentId, rootDir: folder });
      await made.writeMaster(document.masterPage, document.manifest.pageSetup);
      await made.writeManifest(document.manifest);
      // The target root may not exist yet, for example before the first document.
      await files.makeFolder(targetRootDir);
      // Moves only the folder of the document, not the whole work folder. An error before this
      // step leaves no partial document in the target root.
      await files.publishFolder(drawingDocumentDir(documentId, folder), drawingDocumentDir(documentId, targetRootDir));
      return document;
    });
  }
}

/**
 * Returns the media entry together with its bytes, so that the entry can go into the manifest and
 * the bytes into the media file.
 */
async function sourcePicture({ sourceDataUrl }: LooseRecord): Promise<NormalizedImage> {
  return normalizeDrawingImageBuffer((await decodeSourceDataUrl(sourceDataUrl)).bytes);
}

/** Places the image below all marks, in the frame in which the marks were drawn. */
function overlayAround(
  { media }: NormalizedImage,
  drawn: LooseRecord,
  pageSetup: DrawingPageSetup,
  input: LooseRecord,
) {
  // Without a stored background, the marks are taken to use the frame of the page. The chosen
  // frame is also returned, so that image and marks keep sharing one coordinate system.
  const background = drawn.background ?? createPageCoordinateFrame(pageSetup);
  const image = createFramedSourceImageDescriptor(media.id, pageSetup, media, background);
  // The image goes first in the list to lie below the marks. Without a source asset the flag is
  // absent, not false.
  const objects = [{ ...image, ...(input.sourceAssetId ? { sornSourceImage: true } : {}) }, ...listOf(drawn.objects)];
  return { ...drawn, objects, background };
}

/**
 * Builds everything in memory and writes nothing. create calls it before publish, so a failed
 * check makes no work folder.
 */
function blankDocument(
  input: LooseRecord & {
    documentId: string;
    pageSetup: DrawingPageSetup;
    overlayMedia: readonly DrawingOverlayMediaEntry[];
    now: string;
  },
): NewDocument {
  const { documentId, pageSetup, overlayMedia, now } = input;
  const { canvasBackground, overlayJson, measure } = input;
  const page = normalizePage(
    { id: createPageId(), documentId, title: input.pageTitle || 'Page 1', canvasBackground, overlayJson, measure },
    { pageSetup, now },
  );
  // Checks the normalized page, which is what gets stored, against the exact list that goes into
  // the manifest.
  assertOverlayMediaReferences(page.overlayJson, overlayMedia);
  const masterPage = createDefaultMasterPage({ documentId, pageSetup, pageChrome: input.pageChrome, now });
  const { title, boardId, pageChrome, editorState, unsaved, fileImportPending } = input;
  const { sourceAssetId, sourceNodeId, sourceLabel, sourceMime } = input;
  // The summaries are derived from the same objects that are written to disk, so the manifest
  // agrees with them. The canvas background also serves as document background if none is given.
  const manifest = normalizeManifest(
    {
      id: documentId,
      title,
      boardId,
      pageSetup,
      pageChrome,
      editorState,
      overlayMedia,
      unsaved,
      fileImportPending,
      sourceAssetId,
      sourceNodeId,
      sourceLabel,
      sourceMime,
      documentBackground: input.documentBackground ?? canvasBackground,
      masterPage: masterSummary(masterPage),
      pages: [pageSummary(page, 0)],
    },
    { now },
  );
  return { manifest, masterPage, page };
}

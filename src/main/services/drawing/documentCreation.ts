/** New documents: blank, around a picture, or as a copy of another one. They appear whole or not at all. */

import { createDefaultMasterPage } from '../../../shared/drawing/defaultMasterPage.ts';
import type { PublicDrawingDocument } from '../../../shared/drawing/drawingDocument.ts';
import {
  assertOverlayMediaReferences,
  collectOverlayMediaIds,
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
import { slicesOf } from '../../../shared/records/slices.ts';
import { normalizeDrawingImageBuffer, type StoredPicture } from './drawingImages.ts';
import { drawingDocumentDir } from './drawingPaths.ts';
import { createDrawingMultiPageStorage } from './drawingStorage.ts';
import { copyMediaFiles, keepMediaFile, namedMedia } from './mediaOperations.ts';
import type { DrawingRepository } from './repositoryContract.ts';
import { checkDrawnContent, type RepositoryKit } from './repositoryKit.ts';
import { decodeSourceDataUrl } from './sourceDataUrl.ts';

/** Flushing takes most of the time of a write, and several flushes take hardly longer than one. */
const PAGES_AT_ONCE = 8;

interface NewDocument {
  manifest: DrawingManifest;
  masterPage: DrawingMasterPage;
  pages: readonly DrawingPage[];
}

interface Place {
  documentId: string;
  rootDir: string;
}

export function createDrawingDocumentCreation(kit: RepositoryKit) {
  const { files, localFiles, open, publicDocument, rootDir, storage, withDocumentLock } = kit;

  const operations: Pick<DrawingRepository, 'create' | 'cloneDocument'> = {
    async create(input) {
      const documentId = createDocumentId();
      const now = new Date().toISOString();
      const pageSetup = normalizePageSetup(input.pageSetup ?? { width: input.canvasWidth, height: input.canvasHeight });
      await checkDrawnContent(input);
      const drawn = normalizeOverlayJson(input.overlayJson);
      const picture = input.kind === 'image-overlay' ? await sourcePicture(input) : null;
      const overlayJson = picture ? overlayAround(picture, drawn, pageSetup, input) : drawn;

      const write = async (copied: readonly DrawingOverlayMediaEntry[], copyFiles?: (to: Place) => Promise<void>) => {
        const overlayMedia = [...copied];
        if (picture && !copied.some(({ id }) => id === picture.media.id)) overlayMedia.push(picture.media);
        const document = blankDocument({ ...input, overlayJson, overlayMedia, documentId, pageSetup, now });
        await publish(document, async (to) => {
          await copyFiles?.(to);
          if (picture) await keepMediaFile({ files, localFiles, rootDir: to.rootDir }, documentId, picture);
        });
        return publicDocument({ ...document, page: firstOf(document.pages), recovered: false });
      };
      if (!input.cloneOverlayMediaFromDocumentId || collectOverlayMediaIds(drawn).size === 0) return write([]);
      return withDocumentLock(input.cloneOverlayMediaFromDocumentId, async (sourceId) => {
        const { manifest } = await open(sourceId, null);
        assertOverlayMediaReferences(drawn, manifest.overlayMedia);
        const media = namedMedia([drawn], manifest.overlayMedia);
        return write(media, (to) => copyMediaFiles(kit, { documentId: sourceId, rootDir }, to, { media }));
      });
    },

    cloneDocument: (input) =>
      withDocumentLock(input.cloneDocumentFromId, (sourceId) => cloneLockedDocument(sourceId, input)),
  };

  return { ...operations, cloneLockedDocument };

  /** For callers that have locked the source. */
  async function cloneLockedDocument(
    sourceId: string,
    input: LooseRecord,
    { documentId = createDocumentId() } = {},
  ): Promise<PublicDrawingDocument> {
    const { manifest, masterPage } = await open(sourceId, null);
    const sources: DrawingPage[] = [];
    for (const { id } of manifest.pages) {
      const { page } = await storage.readPage(sourceId, id, manifest.pageSetup);
      if (!page) throw codedError('drawing_document_page_not_found');
      sources.push(page);
    }
    const copy = copyOf({ manifest, masterPage, pages: sources }, { ...input, documentId });
    const { overlayMedia: media } = copy.manifest;
    const skipMissing = input.skipMissingMedia === true;
    await publish(copy, (to) => copyMediaFiles(kit, { documentId: sourceId, rootDir }, to, { media, skipMissing }));
    const activePageId = input.sourceActivePageId ?? input.activePageId;
    const active = sources.findIndex(({ id }) => id === activePageId);
    return publicDocument({ ...copy, page: copy.pages[active] ?? firstOf(copy.pages), recovered: false });
  }

  async function publish({ manifest, masterPage, pages }: NewDocument, writeMedia: (to: Place) => Promise<void>) {
    const { id: documentId, pageSetup } = manifest;
    await files.withWorkFolder(async (folder) => {
      const made = createDrawingMultiPageStorage({ rootDir: folder, localFiles, files });
      await writeMedia({ documentId, rootDir: folder });
      for (const slice of slicesOf(pages, PAGES_AT_ONCE)) {
        await Promise.all(slice.map((page) => made.writePage(page, pageSetup)));
      }
      await made.writeMaster(masterPage, pageSetup);
      await made.writeManifest(manifest);
      await files.publishFolder(drawingDocumentDir(documentId, folder), drawingDocumentDir(documentId, rootDir));
    });
  }
}

async function sourcePicture({ sourceDataUrl }: LooseRecord): Promise<StoredPicture> {
  return normalizeDrawingImageBuffer((await decodeSourceDataUrl(sourceDataUrl)).bytes);
}

/** The picture comes first, under every mark, and in the frame that the marks were drawn in. */
function overlayAround({ media }: StoredPicture, drawn: LooseRecord, pageSetup: DrawingPageSetup, input: LooseRecord) {
  const background = drawn.background ?? createPageCoordinateFrame(pageSetup);
  const image = createFramedSourceImageDescriptor(media.id, pageSetup, media, background);
  const objects = [{ ...image, ...(input.sourceAssetId ? { sornSourceImage: true } : {}) }, ...listOf(drawn.objects)];
  return { ...drawn, objects, background };
}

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
  assertOverlayMediaReferences(page.overlayJson, overlayMedia);
  const masterPage = createDefaultMasterPage({ documentId, pageSetup, pageChrome: input.pageChrome, now });
  const { title, boardId, pageChrome, editorState, unsaved, fileImportPending } = input;
  const { sourceAssetId, sourceNodeId, sourceLabel, sourceMime } = input;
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
  return { manifest, masterPage, pages: [page] };
}

/** Whole and independent, as saved by the user now. It lists only pictures that it shows. */
function copyOf(
  { manifest, masterPage, pages }: NewDocument,
  { documentId, title, boardId }: LooseRecord & { documentId: string },
): NewDocument {
  const now = new Date().toISOString();
  const pageSetup = normalizePageSetup(manifest.pageSetup);
  const version = { documentId, revision: 1, createdAt: now, updatedAt: now };
  const copies = pages.map((page) =>
    normalizePage({ ...page, ...version, id: createPageId(), importBatchId: null }, { pageSetup, now }),
  );
  const master = normalizeMasterPage({ ...masterPage, ...version }, { pageSetup, now });
  const overlays = [master, ...copies].map(({ overlayJson }) => overlayJson);
  for (const overlay of overlays) assertOverlayMediaReferences(overlay, manifest.overlayMedia);
  const head = normalizeManifest(
    {
      ...manifest,
      id: documentId,
      title: title || manifest.title,
      boardId,
      pageSetup,
      masterPage: masterSummary(master),
      pages: copies.map(pageSummary),
      overlayMedia: namedMedia(overlays, manifest.overlayMedia),
      revision: 1,
      createdAt: now,
      updatedAt: now,
      lastOpenedAt: now,
      unsaved: false,
    },
    { now },
  );
  return { manifest: head, masterPage: master, pages: copies };
}

function firstOf(pages: readonly DrawingPage[]): DrawingPage {
  const [first] = pages;
  if (!first) throw codedError('drawing_document_pages_invalid');
  return first;
}

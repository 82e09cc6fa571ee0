/** Images on the pages of a document. The document lists them, and objects refer to them by id. */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { collectNestedOverlayMediaIds } from '../../../shared/drawing/drawingDocumentRepository.ts';
import type { DrawingManifest } from '../../../shared/drawing/drawingManifest.ts';
import { DRAWING_MASTER_PAGE_ID } from '../../../shared/drawing/drawingPages.ts';
import type { DrawingOverlayMediaEntry } from '../../../shared/drawing/overlayMedia.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import { MAX_SLIDES_IMAGES } from '../../../shared/limits.ts';
import type { LocalFileStorage } from '../storage/localFileStorageService.ts';
import type { DrawingFiles } from './drawingFiles.ts';
import { type NormalizedImage, normalizeDrawingImageBuffer } from './drawingImages.ts';
import * as paths from './drawingPaths.ts';
import { mediaIdsOfGenerations } from './mediaReferences.ts';
import type { DrawingPageTrash } from './pageTrash.ts';
import type { DrawingRepository } from './repositoryContract.ts';
import { assertRevisions, commitManifest, nextManifest, type RepositoryKit } from './repositoryKit.ts';

const LIMIT_EXCEEDED = 'drawing_document_media_limit_exceeded';

export type MediaOperations = ReturnType<typeof createDrawingMultiPageMediaOperations>;

/**
 * Importing, reading and `listWithRoom` share one set of shown ids. The page import gets the same
 * set through the returned `listWithRoom`, so images shown in a window are kept there as well. The
 * set is not split by document: an id shown in one document counts as shown in all.
 */
export function createDrawingMultiPageMediaOperations(
  kit: RepositoryKit,
  trash: Pick<DrawingPageTrash, 'referencedMediaIds'>,
) {
  const { localFiles, open, publicDocument, rootDir, storage, withDocumentLock } = kit;
  /** The images that windows have shown since the program started. Undo can put them back on a page. */
  const shownIds = new Set<string>();

  const operations: Pick<DrawingRepository, 'importOverlayMedia' | 'readOverlayMedia'> = {
    importOverlayMedia: (input, bytes) =>
      withDocumentLock(input.id, async (documentId) => {
        const opened = await open(documentId, input.pageId);
        const { manifest } = opened;
        assertRevisions(['document', input.expectedRevision, manifest.revision]);
        const picture = await normalizeDrawingImageBuffer(bytes);
        const listed = manifest.overlayMedia.find(({ id }) => id === picture.media.id);
        // An image that is already listed can be imported even if the list is full.
        const others = listed ? [] : await listWithRoom(manifest);
        shownIds.add(picture.media.id);
        // The file is written before the manifest lists it, so an interruption leaves an unlisted
        // file rather than an entry without one. For a listed image, this restores a missing or
        // damaged file.
        await ensureMediaFile(kit, documentId, picture);
        // Nothing changes in the manifest, so the document keeps its revision.
        if (listed) return { document: publicDocument(opened), media: listed, buffer: picture.buffer };
        const next = nextManifest(manifest, { overlayMedia: [...others, picture.media] });
        const recovered = await commitManifest(storage, next);
        return { document: publicDocument({ ...opened, manifest: next, recovered }), ...picture };
      }),

    readOverlayMedia: (input) =>
      withDocumentLock(input.id, async (documentId) => {
        const { manifest } = await open(documentId, input.pageId);
        const media = manifest.overlayMedia.find(({ id }) => id === input.mediaId);
        if (!media) throw codedError('drawing_document_media_not_found');
        // Once a window has the image, an undo step may refer to it although no stored page does.
        shownIds.add(media.id);
        const file = paths.drawingDocumentAssetPath(documentId, media.fileName, rootDir);
        return { media, buffer: await localFiles.readFile(file) };
      }),
  };

  /** Searches all stored versions of the pages. */
  async function pageGenerationMediaIds(documentId: string, pageIds: readonly string[]): Promise<Set<string>> {
    const ids = new Set<string>();
    for (const pageId of pageIds) {
      const generations = [
        paths.drawingDocumentPagePath(documentId, pageId, rootDir),
        paths.drawingDocumentPageBackupPath(documentId, pageId, rootDir),
        paths.drawingDocumentPageNextPath(documentId, pageId, rootDir),
      ];
      for (const id of await mediaIdsOfGenerations(localFiles, generations, { id: pageId, documentId })) ids.add(id);
      // Lets other work of the process run between two pages, so that a long document doesn't
      // block it.
      await nextTurn();
    }
    return ids;
  }

  // Objects on the master page refer to images too. Without its versions, an image used only there
  // would look unused.
  function masterGenerationMediaIds(documentId: string): Promise<Set<string>> {
    const generations = [
      paths.drawingDocumentMasterPath(documentId, rootDir),
      paths.drawingDocumentMasterBackupPath(documentId, rootDir),
      paths.drawingDocumentMasterNextPath(documentId, rootDir),
    ];
    return mediaIdsOfGenerations(localFiles, generations, { id: DRAWING_MASTER_PAGE_ID, documentId });
  }

  /** Returns the images that any stored version of a page needs. `leavingIds` are pages that are being deleted. */
  async function retainedMediaIds(
    { id: documentId, pages }: Pick<DrawingManifest, 'id' | 'pages'>,
    leavingIds: readonly string[] = [],
  ): Promise<Set<string>> {
    // With the pages p1, p2 and p3 and p2 leaving, p1 and p3 are searched.
    const remainingIds = pages.map(({ id }) => id).filter((id) => !leavingIds.includes(id));
    // If one of the three searches fails, the whole call fails. A partial set would make images
    // look unused that are still needed.
    return new Set([
      ...(await trash.referencedMediaIds(documentId, { excludePageIds: leavingIds })),
      ...(await pageGenerationMediaIds(documentId, remainingIds)),
      ...(await masterGenerationMediaIds(documentId)),
    ]);
  }

  /**
   * Returns the list of images, with room for another one. If it is full, it loses the images that are not used any more.
   */
  async function listWithRoom(manifest: DrawingManifest): Promise<readonly DrawingOverlayMediaEntry[]> {
    const { overlayMedia } = manifest;
    // The stored pages are searched only when the list is full, so a normal import doesn't have to
    // read them.
    if (overlayMedia.length < MAX_SLIDES_IMAGES) return overlayMedia;
    // If it can't be determined which images are needed, none is dropped and the import fails. The
    // cause is kept in the error.
    const retained = await retainedMediaIds(manifest).catch((cause) => {
      throw codedError(LIMIT_EXCEEDED, { cause });
    });
    // With a limit of 2, a list of one image on a page and one neither stored on a page nor shown
    // shrinks to the first, which leaves room for one.
    const used = overlayMedia.filter(({ id }) => retained.has(id) || shownIds.has(id));
    if (used.length >= MAX_SLIDES_IMAGES) throw codedError(LIMIT_EXCEEDED);
    // Nothing is saved here: the shorter list takes effect when the caller writes it in its
    // manifest. The files of dropped images are not deleted here.
    return used;
  }

  return { ...operations, pageGenerationMediaIds, retainedMediaIds, listWithRoom };
}

/** Writes the image file if it is missing or damaged. */
export async function ensureMediaFile(
  { files, localFiles, rootDir }: { files: DrawingFiles; localFiles: LocalFileStorage; rootDir: string },
  documentId: string,
  { media, buffer }: NormalizedImage,
): Promise<void> {
  const file = paths.drawingDocumentAssetPath(documentId, media.fileName, rootDir);
  // A file that can't be read counts as missing and is written again. Otherwise all bytes are
  // compared, so a truncated file is replaced too.
  const stored = await localFiles.readFile(file).catch(() => null);
  if (!stored?.equals(buffer)) await files.write(file, buffer);
}

/** Returns the listed images to which any of the overlays refers, including objects inside groups. */
export function referencedMedia(
  overlays: readonly unknown[],
  overlayMedia: readonly DrawingOverlayMediaEntry[],
): DrawingOverlayMediaEntry[] {
  // Ids that are not in the list are ignored, and the result keeps the order of the list, not that
  // of the overlays.
  const ids = new Set(overlays.flatMap((overlay) => [...collectNestedOverlayMediaIds(overlay)]));
  return overlayMedia.filter(({ id }) => ids.has(id));
}

/**
 * Copies keep their file names, so the same media entries fit both documents. Without
 * `skipMissing`, a missing source is left to `files.copy` to handle.
 */
export async function copyMediaFiles(
  { files, localFiles }: { files: DrawingFiles; localFiles: LocalFileStorage },
  from: { documentId: string; rootDir: string },
  to: { documentId: string; rootDir: string },
  { media, skipMissing = false }: { media: readonly DrawingOverlayMediaEntry[]; skipMissing?: boolean },
): Promise<void> {
  // Without images, no folder is created.
  if (media.length === 0) return;
  const folder = paths.drawingDocumentAssetsDir(to.documentId, to.rootDir);
  await files.makeFolder(folder);
  for (const { fileName } of media) {
    const source = paths.drawingDocumentAssetPath(from.documentId, fileName, from.rootDir);
    if (skipMissing && !(await localFiles.exists(source))) continue;
    await files.copy(source, paths.drawingDocumentAssetPath(to.documentId, fileName, to.rootDir));
  }
  // One flush after the last copy covers the new names of all files in the folder.
  await files.flushFolder(folder);
}

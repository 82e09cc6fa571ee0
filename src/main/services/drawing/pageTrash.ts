/**
 * Deleted pages, stored completely in the document's folder. The manifest decides where a page belongs: after a crash
 * during a move, the next load moves the files accordingly.
 */

import type { DeletedDrawingPage } from '../../../shared/channels/drawingDocument.ts';
import { isDrawingPageId } from '../../../shared/drawing/drawingIds.ts';
import type { DrawingManifest, DrawingPageSummary } from '../../../shared/drawing/drawingManifest.ts';
import { normalizeDrawingPageReviewFields } from '../../../shared/drawing/reviewSummary.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import { finiteNumberOf, listOf, recordOf, textOf } from '../../../shared/records/looseValues.ts';
import * as paths from './drawingPaths.ts';
import type { StorageParts } from './drawingStorageContract.ts';
import { mediaIdsOfGenerations } from './mediaReferences.ts';
import { jsonBytes } from './recordJson.ts';

export interface DrawingPageTrashInfo {
  documentId: string;
  pageId: string;
  /** The position of the page in the document. */
  order?: number;
  /** The highest number that a review mark of the page ever had. */
  reviewMaxNumber?: number;
  /** True if the page will be deleted permanently, together with these images. */
  hardDelete?: boolean;
  media?: { id: string; fileName: string }[];
}

/** The record as it is written. The additional fields are only for the list of deleted pages and for support. */
export interface NewPageTrashInfo extends DrawingPageTrashInfo {
  summary: DrawingPageSummary;
  deletedAt: string;
  importBatchId?: string;
}

export type DrawingPageTrash = ReturnType<typeof createDrawingMultiPageTrash>;

const GENERATIONS = ['page.json', 'page.bak.json', 'page.next.json'];

export function createDrawingMultiPageTrash({ rootDir, localFiles, files, storage }: StorageParts) {
  /** Documents whose trash this process has already compared with the manifest. */
  const settled = new Set<string>();

  async function movePageToTrash(documentId: string, pageId: string, info: NewPageTrashInfo): Promise<void> {
    settled.delete(documentId);
    const folder = paths.drawingDocumentTrashPageDir(documentId, pageId, rootDir);
    if (await localFiles.exists(folder)) throw codedError('drawing_document_page_trash_exists');
    const moved: Move[] = [];
    try {
      await files.write(paths.drawingDocumentTrashPageInfoPath(documentId, pageId, rootDir), await jsonBytes(info));
      for (const move of movesOf(documentId, pageId)) {
        if (!(await localFiles.exists(move.live))) continue;
        await localFiles.rename(move.live, move.trashed);
        moved.push(move);
      }
      if (!moved.some(({ isCurrent }) => isCurrent)) throw codedError('drawing_document_page_not_found');
      await flush(documentId, folder);
    } catch (error) {
      for (const { live, trashed } of moved.reverse()) await localFiles.rename(trashed, live);
      await files.removeFolder(folder);
      throw error;
    }
  }

  /** The record stays until `finalizeRestore`, so that a crash before the manifest is written undoes the restore. */
  async function restorePageFromTrash(documentId: string, pageId: string): Promise<DrawingPageTrashInfo> {
    settled.delete(documentId);
    const info = await readTrashInfo(documentId, pageId);
    if (!info) throw codedError('drawing_document_page_trash_invalid');
    const moved: Move[] = [];
    try {
      for (const move of movesOf(documentId, pageId)) {
        if (!(await localFiles.exists(move.trashed))) continue;
        if (await localFiles.exists(move.live)) throw codedError('drawing_document_page_restore_conflict');
        await localFiles.rename(move.trashed, move.live);
        moved.push(move);
      }
      if (!moved.some(({ isCurrent }) => isCurrent)) throw codedError('drawing_document_page_not_found');
      await flush(documentId, paths.drawingDocumentTrashPageDir(documentId, pageId, rootDir));
      return info;
    } catch (error) {
      for (const { live, trashed } of moved.reverse()) await localFiles.rename(live, trashed);
      throw error;
    }
  }

  /** Undoes a restore whose manifest could not be written. */
  async function rollbackRestore(documentId: string, pageId: string): Promise<void> {
    for (const { live, trashed } of movesOf(documentId, pageId)) {
      if (!(await localFiles.exists(live))) continue;
      if (await localFiles.exists(trashed)) throw codedError('drawing_document_page_trash_conflict');
      await localFiles.rename(live, trashed);
    }
  }

  async function finalizeRestore(documentId: string, pageId: string): Promise<void> {
    await files.removeFolder(paths.drawingDocumentTrashPageDir(documentId, pageId, rootDir));
  }

  /** Returns the pages that can be restored, the last deleted one first. Call it after `reconcileManifest`. */
  async function listPages(documentId: string): Promise<DeletedDrawingPage[]> {
    const pages = await Promise.all(
      (await trashedPageIds(documentId)).map(async (id) => {
        const record = recordOf(
          await localFiles.readJson(paths.drawingDocumentTrashPageInfoPath(documentId, id, rootDir)),
        );
        const preview = localFiles.join(paths.drawingDocumentTrashPageDir(documentId, id, rootDir), 'preview.webp');
        const picture = await localFiles.readFile(preview).catch(() => null); // New pages have no preview.
        return {
          id,
          title: textOf(recordOf(record.summary).title),
          deletedAt: textOf(record.deletedAt),
          previewDataUrl: picture && `data:image/webp;base64,${Buffer.from(picture).toString('base64')}`,
        };
      }),
    );
    return pages.sort((a, b) => b.deletedAt.localeCompare(a.deletedAt));
  }

  /** Returns the images that a deleted page needs if it is restored. */
  async function referencedMediaIds(
    documentId: string,
    { excludePageIds = [] }: { excludePageIds?: readonly string[] } = {},
  ): Promise<Set<string>> {
    const ids = new Set<string>();
    for (const pageId of await trashedPageIds(documentId)) {
      if (excludePageIds.includes(pageId)) continue;
      const folder = paths.drawingDocumentTrashPageDir(documentId, pageId, rootDir);
      if (!(await readTrashInfo(documentId, pageId))) throw codedError('drawing_document_media_reference_scan_failed');
      const generations = GENERATIONS.map((name) => localFiles.join(folder, name));
      for (const id of await mediaIdsOfGenerations(localFiles, generations, { id: pageId, documentId })) ids.add(id);
    }
    return ids;
  }

  async function reconcileManifest(manifest: DrawingManifest): Promise<void> {
    if (settled.has(manifest.id)) return;
    const leaving: DrawingPageTrashInfo[] = [];
    for (const pageId of await trashedPageIds(manifest.id)) {
      const info = await reconcilePage(manifest, pageId);
      if (info) leaving.push(info);
    }
    if (leaving.length > 0) await removeForGood(manifest, leaving);
    settled.add(manifest.id);
  }

  /** Returns the trash record if the page must be deleted permanently. */
  async function reconcilePage({ id: documentId, pages }: DrawingManifest, pageId: string) {
    const folder = paths.drawingDocumentTrashPageDir(documentId, pageId, rootDir);
    const hasRecord = await localFiles.exists(paths.drawingDocumentTrashPageInfoPath(documentId, pageId, rootDir));
    if (!hasRecord && !(await localFiles.exists(localFiles.join(folder, 'page.json')))) {
      await files.removeFolder(folder);
      return null;
    }
    const info = await readTrashInfo(documentId, pageId);
    // A deleted page must never prevent opening the document.
    if (!info) return null;
    const isListed = pages.some(({ id }) => id === pageId);
    if (info.hardDelete && !isListed) return info;
    for (const { live, trashed, isCurrent } of movesOf(documentId, pageId)) {
      const [from, to] = isListed ? [trashed, live] : [live, trashed];
      // The server sync has written a newer version of the deleted page. The old backup may have a higher revision, so
      // it must not be moved next to that version.
      if (isListed && isCurrent && (await localFiles.exists(from)) && (await localFiles.exists(to))) break;
      if (!(await localFiles.exists(from))) continue;
      if (await localFiles.exists(to)) await localFiles.removeFile(from);
      else await localFiles.rename(from, to);
    }
    await flush(documentId, folder);
    if (isListed) await files.removeFolder(folder);
    return null;
  }

  /** Writes the new manifest to the backup too, because an older one would still list the deleted pages. */
  async function removeForGood(manifest: DrawingManifest, pages: readonly DrawingPageTrashInfo[]): Promise<void> {
    await storage.writeManifest(manifest);
    await storage.alignManifestBackup(manifest);
    for (const { pageId, media = [] } of pages) {
      for (const { fileName } of media.filter(({ id }) => !manifest.overlayMedia.some((entry) => entry.id === id))) {
        await localFiles.removeFile(paths.drawingDocumentAssetPath(manifest.id, fileName, rootDir));
      }
      for (const { live } of movesOf(manifest.id, pageId)) await localFiles.removeFile(live);
      await finalizeRestore(manifest.id, pageId);
    }
  }

  async function trashedPageIds(documentId: string): Promise<string[]> {
    const folder = paths.drawingDocumentTrashPagesDir(documentId, rootDir);
    if (!(await localFiles.exists(folder))) return [];
    const entries = await localFiles.readDir(folder, { withFileTypes: true });
    return entries.filter((entry) => entry.isDirectory() && isDrawingPageId(entry.name)).map(({ name }) => name);
  }

  /**
   * Returns null if the record belongs to another page. If it is damaged or missing, the page can still be restored, but
   * its place in the document is unknown.
   */
  async function readTrashInfo(documentId: string, pageId: string): Promise<DrawingPageTrashInfo | null> {
    const info = recordOf(
      await localFiles.readJson(paths.drawingDocumentTrashPageInfoPath(documentId, pageId, rootDir)),
    );
    if ((info.documentId ?? documentId) !== documentId || (info.pageId ?? pageId) !== pageId) return null;
    const { order, hardDelete, media, summary } = info;
    return {
      documentId,
      pageId,
      order: finiteNumberOf(order) ?? 0,
      reviewMaxNumber: normalizeDrawingPageReviewFields(summary).reviewMaxNumber,
      hardDelete: hardDelete === true,
      media: listOf(media)
        .map(recordOf)
        .map(({ id, fileName }) => ({ id: textOf(id), fileName: textOf(fileName) }))
        .filter(({ id, fileName }) => id && fileName),
    };
  }

  function movesOf(documentId: string, pageId: string): Move[] {
    const folder = paths.drawingDocumentTrashPageDir(documentId, pageId, rootDir);
    return [
      [paths.drawingDocumentPagePath, 'page.json'] as const,
      [paths.drawingDocumentPageBackupPath, 'page.bak.json'] as const,
      [paths.drawingDocumentPageNextPath, 'page.next.json'] as const,
      [paths.drawingDocumentPagePreviewPath, 'preview.webp'] as const,
    ].map(([livePath, name]) => ({
      live: livePath(documentId, pageId, rootDir),
      trashed: localFiles.join(folder, name),
      isCurrent: name === 'page.json',
    }));
  }

  async function flush(documentId: string, trashFolder: string): Promise<void> {
    await files.flushFolder(trashFolder);
    await files.flushFolder(paths.drawingDocumentPagesDir(documentId, rootDir));
  }

  return {
    movePageToTrash,
    restorePageFromTrash,
    rollbackRestore,
    finalizeRestore,
    listPages,
    referencedMediaIds,
    reconcileManifest,
    /** Call this after other code has changed the manifest. */
    recheck: (documentId: string) => void settled.delete(documentId),
  };
}

interface Move {
  live: string;
  trashed: string;
  isCurrent: boolean;
}

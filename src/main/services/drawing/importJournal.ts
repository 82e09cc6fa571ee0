/**
 * Records which files each imported page writes, so that the next load can remove the files of an interrupted import.
 */

import {
  assertDrawingDocumentId,
  assertDrawingImportBatchId,
  assertDrawingPageId,
} from '../../../shared/drawing/drawingIds.ts';
import type { DrawingManifest } from '../../../shared/drawing/drawingManifest.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import { parsedJson, recordOf, textOf } from '../../../shared/records/looseValues.ts';
import { readOrSetAside } from '../../utils/damagedFiles.ts';
import type { LocalFileStorage } from '../storage/localFileStorageService.ts';
import type { DrawingFiles } from './drawingFiles.ts';
import * as paths from './drawingPaths.ts';
import { jsonBytes } from './recordJson.ts';

const SCHEMA_VERSION = 1;

export interface DrawingImportJournalEntry {
  documentId: string;
  importBatchId: string;
  pageId: string;
  /** `newMedia` is true if the image was imported with this page. */
  media: { id: string; fileName: string; newMedia: boolean };
}

export type DrawingImportJournal = ReturnType<typeof createDrawingImportJournal>;

export function createDrawingImportJournal({
  rootDir,
  localFiles,
  files,
}: {
  rootDir: string;
  localFiles: LocalFileStorage;
  files: DrawingFiles;
}) {
  /** Documents that this process has already checked for unfinished imports. */
  const settled = new Set<string>();

  async function write(entry: DrawingImportJournalEntry): Promise<void> {
    const { documentId, importBatchId, pageId, media } = normalizeEntry(entry);
    settled.delete(documentId);
    const createdAt = new Date().toISOString();
    const stored = { schemaVersion: SCHEMA_VERSION, documentId, importBatchId, pageId, media, createdAt };
    const file = paths.drawingDocumentImportJournalPath(documentId, importBatchId, pageId, rootDir);
    await files.write(file, await jsonBytes(stored));
  }

  /** Call this once the page is listed in the manifest, or once its files are deleted. */
  async function remove({ documentId, importBatchId, pageId }: DrawingImportJournalEntry): Promise<void> {
    await localFiles.removeFile(paths.drawingDocumentImportJournalPath(documentId, importBatchId, pageId, rootDir));
  }

  async function reconcile(manifest: DrawingManifest): Promise<void> {
    if (settled.has(manifest.id)) return;
    const folder = paths.drawingDocumentImportJournalDir(manifest.id, rootDir);
    if (await localFiles.exists(folder)) {
      for (const item of await localFiles.readDir(folder, { withFileTypes: true })) {
        const file = localFiles.join(folder, item.name);
        // A damaged entry only leaves some unused files behind, so the document can still be opened.
        if (item.isFile()) await readOrSetAside([file], () => reconcileFile(manifest, file), localFiles);
      }
    }
    settled.add(manifest.id);
  }

  async function reconcileFile(manifest: DrawingManifest, file: string): Promise<void> {
    const name = localFiles.basename(file);
    if (name.endsWith('.next')) {
      await localFiles.removeFile(file);
      return;
    }
    // Other programs add files of their own, for example ".DS_Store".
    if (!name.endsWith('.json')) return;
    const entry = normalizeEntry(parsedJson(await localFiles.readFile(file, 'utf8')));
    if (entry.documentId !== manifest.id) throw codedError('drawing_document_import_journal_invalid');
    const page = manifest.pages.find(({ id }) => id === entry.pageId);
    if (page && page.importBatchId !== entry.importBatchId)
      throw codedError('drawing_document_import_journal_conflict');
    if (!page) await removeImportedFiles(manifest, entry);
    await localFiles.removeFile(file);
  }

  async function removeImportedFiles(
    { id, overlayMedia }: DrawingManifest,
    { pageId, media }: DrawingImportJournalEntry,
  ): Promise<void> {
    const pageFiles = [
      paths.drawingDocumentPagePath,
      paths.drawingDocumentPageBackupPath,
      paths.drawingDocumentPageNextPath,
      paths.drawingDocumentPagePreviewPath,
    ];
    for (const pathOf of pageFiles) await localFiles.removeFile(pathOf(id, pageId, rootDir));
    if (media.newMedia && !overlayMedia.some((entry) => entry.id === media.id)) {
      await localFiles.removeFile(paths.drawingDocumentAssetPath(id, media.fileName, rootDir));
    }
  }

  return {
    write,
    remove,
    reconcile,
    /** Call this after other code has changed the manifest. */
    recheck: (documentId: string) => void settled.delete(documentId),
  };
}

function normalizeEntry(value: unknown): DrawingImportJournalEntry {
  const { documentId, importBatchId, pageId, media } = recordOf(value);
  const { id, fileName, newMedia } = recordOf(media);
  const [mediaId, name] = [textOf(id), textOf(fileName)];
  const entry = {
    documentId: assertDrawingDocumentId(documentId),
    importBatchId: assertDrawingImportBatchId(importBatchId),
    pageId: assertDrawingPageId(pageId),
    media: { id: mediaId, fileName: name, newMedia: newMedia === true },
  };
  // The file is deleted by this name, so it must match the id.
  if (!mediaId || !name.toLowerCase().startsWith(`${mediaId.toLowerCase()}.`)) {
    throw codedError('drawing_document_import_journal_invalid');
  }
  return entry;
}

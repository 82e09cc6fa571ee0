/**
 * Paths of a drawing document's files, below the folder of its account and space. Every id is validated here, right
 * before it becomes part of a path.
 */
import {
  assertDrawingDocumentId,
  assertDrawingImportBatchId,
  assertDrawingPageId,
} from '../../../shared/drawing/drawingIds.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import { localFileStorageService as files } from '../storage/localFileStorageService.ts';

const MEDIA_FILE = /^media_[0-9a-f]{32}\.(png|jpg|webp)$/i;

export function drawingDocumentDir(documentId: string, rootDir: string): string {
  return files.join(rootDir, assertDrawingDocumentId(documentId));
}

export const drawingDocumentConfigPath = inDocument('document.json');
export const drawingDocumentNextPath = inDocument('document.next.json');
export const drawingDocumentBackupPath = inDocument('document.bak.json');
/** Copies of the files from before a migration. The program never reads them; they are for support. */
export const drawingDocumentLegacyPath = inDocument('document.v2.json');
export const drawingDocumentLegacyBackupPath = inDocument('document.v2.bak.json');
export const drawingDocumentV3Path = inDocument('document.v3.json');
export const drawingDocumentV3BackupPath = inDocument('document.v3.bak.json');
/** Written by older releases. Multi-page documents have a preview for each page. */
export const drawingDocumentPreviewPath = inDocument('preview.webp');

export const drawingDocumentMasterDir = inDocument('master');
export const drawingDocumentMasterPath = inDocument('master', 'page.json');
export const drawingDocumentMasterNextPath = inDocument('master', 'page.next.json');
export const drawingDocumentMasterBackupPath = inDocument('master', 'page.bak.json');
export const drawingDocumentMasterPreviewPath = inDocument('master', 'page.preview.webp');

export const drawingDocumentPagesDir = inDocument('pages');
export const drawingDocumentPagePath = ofPage('.json');
export const drawingDocumentPageNextPath = ofPage('.next.json');
export const drawingDocumentPageBackupPath = ofPage('.bak.json');
export const drawingDocumentPagePreviewPath = ofPage('.preview.webp');

export const drawingDocumentTrashPagesDir = inDocument('trash', 'pages');

export function drawingDocumentTrashPageDir(documentId: string, pageId: string, rootDir: string): string {
  return files.join(drawingDocumentTrashPagesDir(documentId, rootDir), assertDrawingPageId(pageId));
}

export function drawingDocumentTrashPageInfoPath(documentId: string, pageId: string, rootDir: string): string {
  return files.join(drawingDocumentTrashPageDir(documentId, pageId, rootDir), 'trash.json');
}

export const drawingDocumentImportJournalDir = inDocument('imports');

export function drawingDocumentImportJournalPath(
  documentId: string,
  importBatchId: string,
  pageId: string,
  rootDir: string,
): string {
  const name = `${assertDrawingImportBatchId(importBatchId)}_${assertDrawingPageId(pageId)}.json`;
  return files.join(drawingDocumentImportJournalDir(documentId, rootDir), name);
}

/** The journal of a change of the page size, with the document before and after it. */
export const drawingPageSetupTransactionDir = inDocument('transactions', 'page-setup');

export const drawingDocumentAssetsDir = inDocument('assets');

export function drawingDocumentAssetPath(documentId: string, fileName: string, rootDir: string): string {
  if (!MEDIA_FILE.test(fileName)) throw codedError('drawing_document_media_file_invalid');
  return files.join(drawingDocumentAssetsDir(documentId, rootDir), fileName);
}

function inDocument(...names: string[]): (documentId: string, rootDir: string) => string {
  return (documentId, rootDir) => files.join(drawingDocumentDir(documentId, rootDir), ...names);
}

function ofPage(ending: string): (documentId: string, pageId: string, rootDir: string) => string {
  return (documentId, pageId, rootDir) =>
    files.join(drawingDocumentPagesDir(documentId, rootDir), assertDrawingPageId(pageId) + ending);
}

/**
 * Validates the ids of drawing documents, pages, import batches and images. Valid ids are safe to use in file paths.
 */

import { codedError } from '../errors/codedError.ts';
import { textOf } from '../records/looseValues.ts';

export const DRAWING_DOCUMENT_ID_PREFIX = 'drawing_';
export const DRAWING_PAGE_ID_PREFIX = 'page_';
const DOCUMENT_ID = /^drawing_[A-Za-z0-9_-]*$/;
const PAGE_ID = /^page_[A-Za-z0-9_-]*$/;

export function createDocumentId(): string {
  return DRAWING_DOCUMENT_ID_PREFIX + randomDigits();
}

export function createPageId(): string {
  return DRAWING_PAGE_ID_PREFIX + randomDigits();
}

export function isDrawingDocumentId(name: string): boolean {
  return DOCUMENT_ID.test(name);
}

export function assertDrawingDocumentId(value: unknown): string {
  return matching(textOf(value), DOCUMENT_ID, 'drawing_document_id_invalid');
}

export function isDrawingPageId(name: string): boolean {
  return PAGE_ID.test(name);
}

export function assertDrawingPageId(value: unknown): string {
  return matching(textOf(value), PAGE_ID, 'drawing_document_page_id_invalid');
}

export function assertDrawingImportBatchId(value: unknown): string {
  const id = textOf(value).toLowerCase();
  return matching(id, /^pdfbatch_[a-z0-9]{16,64}$/, 'drawing_document_import_batch_id_invalid');
}

/** Returns null for pages that weren't imported. */
export function normalizeImportBatchId(value: unknown, fallback: string | null = null): string | null {
  const id = value ?? fallback;
  return id === null || (typeof id === 'string' && !id.trim()) ? null : assertDrawingImportBatchId(id);
}

export function assertOverlayMediaId(value: unknown): string {
  const id = overlayMediaIdOf(value);
  if (!id) throw codedError('drawing_document_media_id_invalid');
  return id;
}

export function overlayMediaIdOf(value: unknown): string | null {
  const id = textOf(value).toLowerCase();
  return /^media_[0-9a-f]{32}$/.test(id) ? id : null;
}

function matching(id: string, form: RegExp, refusal: string): string {
  if (!form.test(id)) throw codedError(refusal);
  return id;
}

function randomDigits(): string {
  return crypto.randomUUID().replaceAll('-', '');
}

/** Images are named by their content, so that the same image has the same id on every computer. */
export function mediaIdOfAsset(assetId: string): string {
  return `media_${assetId.slice(0, 32)}`;
}

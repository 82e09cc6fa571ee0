/**
 * Addresses of previews. Each new image gets a new address, so that windows do not show the old one from their cache.
 * The addresses are cached, because every answer contains one for each page, and saving long documents must stay fast.
 */
import type { LocalFileStorage } from '../storage/localFileStorageService.ts';
import { drawingDocumentPagePreviewPath, drawingDocumentPagesDir, drawingDocumentPreviewPath } from './drawingPaths.ts';

export type PreviewAddresses = ReturnType<typeof createPreviewAddresses>;

export function createPreviewAddresses({
  rootDir,
  localFiles,
  fileAddress,
}: {
  rootDir: string;
  localFiles: Pick<LocalFileStorage, 'basename' | 'existsSync' | 'readDirSync' | 'statSync'>;
  /** Returns the address from which a window can load the file. */
  fileAddress: (file: string) => string;
}) {
  const known = new Map<string, Map<string, string | null>>();

  /** Returns one address for each id, or null for a page without a preview. */
  function ofPages(documentId: string, pageIds: readonly string[]): (string | null)[] {
    const addresses = known.get(documentId) ?? new Map<string, string | null>();
    known.set(documentId, addresses);
    const missing = pageIds.filter((pageId) => !addresses.has(pageId));
    if (missing.length > 0) {
      const folder = drawingDocumentPagesDir(documentId, rootDir);
      const names = new Set(localFiles.existsSync(folder) ? localFiles.readDirSync(folder) : []);
      for (const pageId of missing) {
        const file = drawingDocumentPagePreviewPath(documentId, pageId, rootDir);
        addresses.set(pageId, names.has(localFiles.basename(file)) ? previewFileUrl(file) : null);
      }
    }
    return pageIds.map((pageId) => addresses.get(pageId) ?? null);
  }

  function previewFileUrl(file: string): string {
    const { mtimeMs, ctimeMs, size, ino } = localFiles.statSync(file);
    return `${fileAddress(file)}?v=${encodeURIComponent([mtimeMs, ctimeMs, size, ino].join(':'))}`;
  }

  return {
    ofPages,
    /** Falls back to the preview of the whole document, which older releases wrote for single-page documents. */
    ofPageOrDocument(documentId: string, pageId: string): string | null {
      const [address = null] = ofPages(documentId, [pageId]);
      const documentPreview = drawingDocumentPreviewPath(documentId, rootDir);
      return address ?? (localFiles.existsSync(documentPreview) ? previewFileUrl(documentPreview) : null);
    },
    /** Call this whenever previews of the document are written, moved or deleted. */
    forget: (documentId: string) => void known.delete(documentId),
  };
}

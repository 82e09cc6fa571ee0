/**
 * Addresses of preview pictures. Each new picture has a new one, so that windows do not show the old. They are remembered:
 * every answer holds one for each page, and a save must not take longer for a long document.
 */
import type { LocalFileStorage } from '../storage/localFileStorageService.ts';
import { drawingDocumentPagePreviewPath, drawingDocumentPreviewPath } from './drawingPaths.ts';

export type PreviewAddresses = ReturnType<typeof createPreviewAddresses>;

export function createPreviewAddresses({
  rootDir,
  localFiles,
  fileAddress,
}: {
  rootDir: string;
  localFiles: Pick<LocalFileStorage, 'existsSync' | 'statSync'>;
  /** Where a window can load the file from. */
  fileAddress: (file: string) => string;
}) {
  const known = new Map<string, Map<string, string | null>>();

  function ofPage(documentId: string, pageId: string): string | null {
    const addresses = known.get(documentId) ?? new Map<string, string | null>();
    known.set(documentId, addresses);
    const address = addresses.get(pageId);
    if (address !== undefined) return address;
    const found = previewFileUrl(drawingDocumentPagePreviewPath(documentId, pageId, rootDir));
    addresses.set(pageId, found);
    return found;
  }

  function previewFileUrl(file: string): string | null {
    if (!localFiles.existsSync(file)) return null;
    const { mtimeMs, ctimeMs, size, ino } = localFiles.statSync(file);
    return `${fileAddress(file)}?v=${encodeURIComponent([mtimeMs, ctimeMs, size, ino].join(':'))}`;
  }

  return {
    ofPage,
    /** Call it whenever previews of the document are written, moved or deleted. */
    forget: (documentId: string) => void known.delete(documentId),
    /** Documents that once had a single page have one preview for the whole document. */
    ofPageOrDocument: (documentId: string, pageId: string) =>
      ofPage(documentId, pageId) ?? previewFileUrl(drawingDocumentPreviewPath(documentId, rootDir)),
  };
}

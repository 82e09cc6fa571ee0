/** Addresses of preview pictures. Each new picture has a new one, so that windows do not show the old. */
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
  function ofPage(documentId: string, pageId: string): string | null {
    return previewFileUrl(drawingDocumentPagePreviewPath(documentId, pageId, rootDir));
  }

  function previewFileUrl(file: string): string | null {
    if (!localFiles.existsSync(file)) return null;
    const { mtimeMs, ctimeMs, size, ino } = localFiles.statSync(file);
    return `${fileAddress(file)}?v=${encodeURIComponent([mtimeMs, ctimeMs, size, ino].join(':'))}`;
  }

  return {
    ofPage,
    /** Documents that once had a single page have one preview for the whole document. */
    ofPageOrDocument: (documentId: string, pageId: string) =>
      ofPage(documentId, pageId) ?? previewFileUrl(drawingDocumentPreviewPath(documentId, rootDir)),
  };
}

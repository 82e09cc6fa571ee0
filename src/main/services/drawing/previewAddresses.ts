/**
 * Addresses of previews. Each new image gets a new address, so that windows do not show the old one from their cache.
 * The addresses are cached, because every answer contains one for each page, and saving long documents must stay fast.
 */
import type { DrawingManifest } from '../../../shared/drawing/drawingManifest.ts';
import type { LocalFileStorage } from '../storage/localFileStorageService.ts';
import { drawingDocumentPagePreviewPath, drawingDocumentPagesDir, drawingDocumentPreviewPath } from './drawingPaths.ts';

type Head = Pick<DrawingManifest, 'id' | 'masterPage'>;

interface Preview {
  address: string;
  /** When the file was written. */
  time: number;
}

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
  const known = new Map<string, Map<string, Preview | null>>();

  /**
   * Returns one address for each page, or null for a page without a preview. Previews from before the last change of the
   * master page are ignored, because they don't show it. Those from before `updatedAt` are ignored as well.
   */
  function ofPages(
    { id: documentId, masterPage }: Head,
    pages: readonly { id: string; updatedAt?: string }[],
  ): (string | null)[] {
    const previews = known.get(documentId) ?? new Map<string, Preview | null>();
    known.set(documentId, previews);
    const missing = pages.filter(({ id }) => !previews.has(id));
    if (missing.length > 0) {
      const folder = drawingDocumentPagesDir(documentId, rootDir);
      const names = new Set(localFiles.existsSync(folder) ? localFiles.readDirSync(folder) : []);
      for (const { id } of missing) {
        const file = drawingDocumentPagePreviewPath(documentId, id, rootDir);
        previews.set(id, names.has(localFiles.basename(file)) ? previewOf(file) : null);
      }
    }
    return pages.map(({ id, updatedAt = masterPage.updatedAt }) => {
      const preview = previews.get(id);
      const changes = [masterPage.updatedAt, updatedAt].map(Date.parse);
      return preview && preview.time >= Math.max(...changes) ? preview.address : null;
    });
  }

  function previewOf(file: string): Preview {
    const { mtimeMs, ctimeMs, size, ino } = localFiles.statSync(file);
    const version = encodeURIComponent([mtimeMs, ctimeMs, size, ino].join(':'));
    return { address: `${fileAddress(file)}?v=${version}`, time: mtimeMs };
  }

  return {
    ofPages,
    /**
     * For lists, which show the last preview while the page is being edited. Falls back to the preview of the whole
     * document, which older releases wrote for single-page documents. It is never written again, so it is only used until
     * the first edit.
     */
    ofPageOrDocument(manifest: Head & Pick<DrawingManifest, 'pages'>, pageId: string): string | null {
      const [address = null] = ofPages(manifest, [{ id: pageId }]);
      const page = manifest.pages.find(({ id }) => id === pageId);
      if (address || page?.revision !== 1 || manifest.masterPage.revision !== 1) return address;
      const documentPreview = drawingDocumentPreviewPath(manifest.id, rootDir);
      return localFiles.existsSync(documentPreview) ? previewOf(documentPreview).address : null;
    },
    /** Call this whenever previews of the document are written, moved or deleted. */
    forget: (documentId: string) => void known.delete(documentId),
  };
}

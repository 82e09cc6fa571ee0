/** Lists the documents of a space, and removes hidden copies that an import of an earlier run never finished. */
import type { DrawingDocumentListEntry, DrawingDocumentSummaryRow } from '../../../shared/drawing/drawingDocument.ts';
import { isDrawingDocumentId } from '../../../shared/drawing/drawingIds.ts';
import type { DrawingManifest } from '../../../shared/drawing/drawingManifest.ts';
import { slicesOf } from '../../../shared/records/slices.ts';
import { drawingDocumentDir } from './drawingPaths.ts';
import type { PreviewAddresses } from './previewAddresses.ts';
import type { DrawingRepository } from './repositoryContract.ts';
import type { RepositoryKit } from './repositoryKit.ts';

/** Age of an unfinished import, since its last write, at which it is deleted. */
export const STALE_IMPORT_COPY_MS = 24 * 60 * 60 * 1000;
const DOCUMENTS_AT_ONCE = 8;

export function createDrawingDocumentLists(
  { files, localFiles, openHead, rootDir, storage, withDocumentLock }: RepositoryKit,
  { previews, isImportCopyOfThisRun }: { previews: PreviewAddresses; isImportCopyOfThisRun: (id: string) => boolean },
) {
  let sweep: Promise<unknown> | null = null;

  const operations: Pick<DrawingRepository, 'list' | 'summaries'> = {
    list: () => rowsOf((documentId) => withDocumentLock(documentId, listEntryOf)),
    summaries: () => rowsOf(summaryRowOf),
  };

  return { ...operations, removeStaleImportCopies };

  async function rowsOf<Row extends { updatedAt: string | null }>(read: (documentId: string) => Promise<Row | null>) {
    // Runs once per start of the program. If it fails, the list is still complete.
    sweep ??= removeStaleImportCopies().catch(() => {});
    await sweep;
    const rows: (Row | null)[] = [];
    for (const ids of slicesOf(await documentIds(), DOCUMENTS_AT_ONCE)) {
      // A document that cannot be read must not hide the others.
      rows.push(...(await Promise.all(ids.map((id) => read(id).catch(() => null)))));
    }
    return rows
      .filter((row) => row !== null)
      .sort(({ updatedAt: first }, { updatedAt: second }) => compareTexts(second ?? '', first ?? ''));
  }

  /** Reads no page, because the first page of a document from the server may not have been downloaded yet. */
  async function listEntryOf(documentId: string): Promise<DrawingDocumentListEntry | null> {
    const { manifest, recovered } = await openHead(documentId);
    if (manifest.fileImportPending) return null;
    const { id, title, boardId, pageSetup, pages, createdAt, sourceAssetId, sourceNodeId } = manifest;
    return {
      id,
      title,
      boardId,
      kind: 'blank-canvas',
      updatedAt: lastEditOf(manifest),
      createdAt,
      recovered,
      sourceAssetId,
      sourceNodeId,
      canvasWidth: pageSetup.width,
      canvasHeight: pageSetup.height,
      pageCount: pages.length,
      thumbnailUrl: previews.ofPageOrDocument(manifest, pages[0]?.id ?? ''),
      unsaved: manifest.unsaved === true,
    };
  }

  /** Reads only the manifest, because the library lists many documents at once. */
  async function summaryRowOf(documentId: string): Promise<DrawingDocumentSummaryRow | null> {
    const { manifest } = await storage.readManifest(documentId);
    if (!manifest || manifest.unsaved) return null;
    const { id, title, boardId, pages } = manifest;
    const thumbnailUrl = previews.ofPageOrDocument(manifest, pages[0]?.id ?? '');
    return { id, title, boardId, updatedAt: lastEditOf(manifest), pageCount: pages.length, thumbnailUrl };
  }

  async function removeStaleImportCopies(now = Date.now()): Promise<{ removed: string[] }> {
    await files.sweepWork();
    const removed: string[] = [];
    for (const documentId of await documentIds()) {
      try {
        if (!(await isStaleImportCopy(documentId, now))) continue;
        await withDocumentLock(documentId, async () => {
          if (!(await isStaleImportCopy(documentId, now))) return;
          await files.removeFolder(drawingDocumentDir(documentId, rootDir));
          removed.push(documentId);
        });
      } catch {
        // The next start of the program tries again.
      }
    }
    return { removed };
  }

  /**
   * Returns false if the newest manifest is not in its current file: the document may then contain more than the
   * import.
   */
  async function isStaleImportCopy(documentId: string, now: number): Promise<boolean> {
    if (isImportCopyOfThisRun(documentId)) return false;
    const { manifest, source } = await storage.readManifest(documentId);
    return source === 'current' && manifest !== null && isAbandoned(manifest, now);
  }

  async function documentIds(): Promise<string[]> {
    if (!(await localFiles.exists(rootDir))) return [];
    const entries = await localFiles.readDir(rootDir, { withFileTypes: true });
    return entries.filter((entry) => entry.isDirectory() && isDrawingDocumentId(entry.name)).map(({ name }) => name);
  }
}

/** Saving a page changes only the time of that page, so this returns the latest of all times. */
function lastEditOf({ updatedAt, masterPage, pages }: DrawingManifest): string {
  return [masterPage, ...pages].reduce((last, page) => (page.updatedAt > last ? page.updatedAt : last), updatedAt);
}

function isAbandoned({ fileImportPending, updatedAt }: DrawingManifest, now: number): boolean {
  return fileImportPending === true && now - Date.parse(updatedAt) >= STALE_IMPORT_COPY_MS;
}

function compareTexts(first: string, second: string): number {
  return first === second ? 0 : first < second ? -1 : 1;
}

/**
 * Hashes the content of a local document, to compare it with the server's. A page is hashed again only after its files
 * have changed, so that a save takes the same time in a document with 5 pages and in one with 500.
 */
import type { DrawingManifest } from '../../../../shared/drawing/drawingManifest.ts';
import {
  DRAWING_MASTER_PAGE_ID,
  type DrawingMasterPage,
  type DrawingPage,
} from '../../../../shared/drawing/drawingPages.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import type { LocalFileStorage } from '../../storage/localFileStorageService.ts';
import { drawingDocumentPageNextPath, drawingDocumentPagePath } from '../drawingPaths.ts';
import type { DrawingStorage } from '../drawingStorageContract.ts';
import { manifestHash, pageHash } from './contentHashes.ts';

export interface LocalContent {
  manifest: DrawingManifest;
  manifestHash: string;
  masterPage: DrawingMasterPage;
  /** Content hashes by page id: the master page first, then the pages in the order of the manifest. */
  pages: ReadonlyMap<string, string>;
  /** Pages in the manifest without a readable file. */
  missing: ReadonlySet<string>;
  /** The number of local writes when the content was read. A later count shows that it is outdated. */
  writes: number;
}

/** The backup is not in the list, because it changes only together with the current file. */
const PAGE_FILES = [drawingDocumentPagePath, drawingDocumentPageNextPath];

export function createLocalContentReader(files: LocalFileStorage, writesOf: (documentId: string) => number) {
  const known = new Map<string, Map<string, { files: string; hash: string }>>();

  /** Call this only while nothing else writes the document. */
  return async function readLocalContent(storage: DrawingStorage, documentId: string): Promise<LocalContent> {
    const writes = writesOf(documentId);
    const { manifest, masterPage } = await storage.readDocumentState(documentId);
    if (!manifest) throw codedError('drawing_document_not_found');
    const key = `${storage.rootDir}:${documentId}`;
    const before = known.get(key);
    const after: typeof before = new Map();
    const pages = new Map([[DRAWING_MASTER_PAGE_ID as string, await pageHash(masterPage)]]);
    const missing = new Set<string>();
    const fileStates = await Promise.all(manifest.pages.map(({ id }) => stateOfFiles(storage.rootDir, manifest, id)));
    for (const [position, { id }] of manifest.pages.entries()) {
      const state = fileStates[position] ?? '';
      const unchanged = before?.get(id);
      const page = unchanged?.files === state ? unchanged : await readHash(storage, manifest, id, state);
      if (!page) {
        missing.add(id);
        continue;
      }
      after.set(id, page);
      pages.set(id, page.hash);
    }
    known.set(key, after);
    return { manifest, manifestHash: manifestHash(manifest), masterPage, pages, missing, writes };
  };

  async function stateOfFiles(rootDir: string, { id, pageSetup }: DrawingManifest, pageId: string): Promise<string> {
    const states = PAGE_FILES.map(async (pathOf) => {
      const status = await files.stat(pathOf(id, pageId, rootDir)).catch(() => null);
      return status && [status.ino, status.size, status.mtimeMs, status.ctimeMs];
    });
    // A page takes its size from the document, so changing that size also changes the page's content.
    return JSON.stringify([pageSetup.width, pageSetup.height, await Promise.all(states)]);
  }

  async function readHash(storage: DrawingStorage, manifest: DrawingManifest, pageId: string, state: string) {
    const { page } = await storage.readPage(manifest.id, pageId, manifest.pageSetup);
    return page && { files: state, hash: await pageHash(page) };
  }
}

export async function readLocalBody(
  storage: DrawingStorage,
  { manifest, masterPage }: LocalContent,
  pageId: string,
): Promise<DrawingPage | DrawingMasterPage> {
  if (pageId === DRAWING_MASTER_PAGE_ID) return masterPage;
  const { page } = await storage.readPage(manifest.id, pageId, manifest.pageSetup);
  if (!page) throw codedError('drawing_document_page_not_found');
  return page;
}

/** What the operations of a drawing repository share: one document at a time, read whole before anything changes. */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { createPermits } from '../../../shared/async/permits.ts';
import type { PublicDrawingDocument } from '../../../shared/drawing/drawingDocument.ts';
import { checkOverlayInSlices } from '../../../shared/drawing/drawingDocumentRepository.ts';
import { type DrawingManifest, normalizeManifest } from '../../../shared/drawing/drawingManifest.ts';
import type { DrawingMasterPage, DrawingPage } from '../../../shared/drawing/drawingPages.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import { finiteNumberOf, type LooseRecord } from '../../../shared/records/looseValues.ts';
import type { LocalFileStorage } from '../storage/localFileStorageService.ts';
import type { DrawingFiles } from './drawingFiles.ts';
import type { DrawingStorage } from './drawingStorageContract.ts';

/** Records are shared with the storage's cache: build new ones, never change these. */
export interface OpenDrawingDocument {
  manifest: DrawingManifest;
  masterPage: DrawingMasterPage;
  /** The active page. */
  page: DrawingPage;
  recovered: boolean;
}

export interface RepositoryKit {
  rootDir: string;
  localFiles: LocalFileStorage;
  files: DrawingFiles;
  storage: DrawingStorage;
  /** Not re-entrant: a task that has the lock calls `open`. It gets the checked id. */
  withDocumentLock<Result>(documentId: unknown, task: (documentId: string) => Promise<Result>): Promise<Result>;
  /** Settles what a crash left, then reads the newest head with its master page. */
  openHead(documentId: string): Promise<Omit<OpenDrawingDocument, 'page'>>;
  /** As `openHead`, with one page: the first if none is named. */
  open(documentId: string, pageId: unknown): Promise<OpenDrawingDocument>;
  publicDocument(document: OpenDrawingDocument): PublicDrawingDocument;
}

const PAGES_AT_ONCE = 8;

const REVISION_CODES = {
  document: 'drawing_document_revision',
  page: 'drawing_document_page_revision',
  master: 'drawing_document_master_revision',
};

/** A caller that holds an older version would undo what was saved since. */
export function assertRevisions(...checks: [kind: keyof typeof REVISION_CODES, expected: unknown, stored: number][]) {
  for (const [kind, expected] of checks) {
    if (!Number.isInteger(finiteNumberOf(expected))) throw codedError(`${REVISION_CODES[kind]}_required`);
  }
  for (const [kind, expected, stored] of checks) {
    if (finiteNumberOf(expected) !== stored) throw codedError(`${REVISION_CODES[kind]}_conflict`);
  }
}

/** The next version of a head. What the changes do not name stays. */
export function nextManifest(
  manifest: DrawingManifest,
  changes: LooseRecord,
  now = new Date().toISOString(),
): DrawingManifest {
  return normalizeManifest(changes, { previous: manifest, incrementRevision: true, now });
}

/** True: the write failed, but its version is in force all the same. It then counts as done. */
export async function commitManifest(storage: DrawingStorage, manifest: DrawingManifest): Promise<boolean> {
  return committed(
    () => storage.writeManifest(manifest),
    async () => (await storage.readDocumentState(manifest.id)).manifest,
    manifest,
  );
}

/**
 * For a change that moves files, too. On a failure the old head is in force, and the caller moves them back. True: the
 * new one had taken its place before the failure.
 */
export async function commitOrDiscardManifest(storage: DrawingStorage, manifest: DrawingManifest): Promise<boolean> {
  try {
    await storage.writeManifest(manifest);
    return false;
  } catch (error) {
    await storage.discardManifestNext(manifest.id, manifest.revision);
    if ((await storage.readManifest(manifest.id)).manifest?.revision === manifest.revision) return true;
    throw error;
  }
}

/** As `commitManifest`. */
export async function commitPage(
  storage: DrawingStorage,
  page: DrawingPage,
  { pageSetup }: Pick<DrawingManifest, 'pageSetup'>,
): Promise<boolean> {
  return committed(
    () => storage.writePage(page, pageSetup),
    async () => (await storage.readPage(page.documentId, page.id, pageSetup)).page,
    page,
  );
}

/**
 * Handles several pages at once, because flushing takes most of the time of a write, and never holds all of them in memory.
 * It waits for every task even if one fails: nothing may write on after its operation has ended.
 */
export async function mapPages<Page, Result>(
  pages: readonly Page[],
  task: (page: Page, position: number) => Promise<Result>,
): Promise<Result[]> {
  const permits = createPermits(PAGES_AT_ONCE);
  const outcomes = await Promise.allSettled(pages.map((page, position) => permits.run(() => task(page, position))));
  return outcomes.map((outcome) => {
    if (outcome.status === 'rejected') throw outcome.reason;
    return outcome.value;
  });
}

/** Drawn content comes from windows and can be large; the rules that follow then take no time. */
export async function checkDrawnContent({ overlayJson }: LooseRecord): Promise<void> {
  await checkOverlayInSlices(overlayJson, nextTurn);
}

async function committed<Stored extends { revision: number; updatedAt: string }>(
  write: () => Promise<unknown>,
  readNewest: () => Promise<Stored | null>,
  written: Stored,
): Promise<boolean> {
  try {
    await write();
    return false;
  } catch (error) {
    const newest = await readNewest().catch(() => null);
    if (newest?.revision === written.revision && newest.updatedAt === written.updatedAt) return true;
    throw error;
  }
}

/**
 * Helpers that the operations of a drawing repository share. They lock one document at a time and read it completely
 * before anything changes.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { createPermits } from '../../../shared/async/permits.ts';
import type { PublicDrawingDocument } from '../../../shared/drawing/drawingDocument.ts';
import { checkOverlayInSlices } from '../../../shared/drawing/drawingDocumentRepository.ts';
import { type DrawingManifest, normalizeManifest } from '../../../shared/drawing/drawingManifest.ts';
import type { DrawingMasterPage, DrawingPage } from '../../../shared/drawing/drawingPages.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import { finiteNumberOf, type LooseRecord } from '../../../shared/records/looseValues.ts';
import type { DrawingStorage, StorageParts } from './drawingStorageContract.ts';

/** The storage's cache shares these records, so never change them; build new ones. */
export interface OpenDrawingDocument {
  manifest: DrawingManifest;
  masterPage: DrawingMasterPage;
  /** The active page. */
  page: DrawingPage;
  recovered: boolean;
}

export interface RepositoryKit extends StorageParts {
  /** Not re-entrant: a task that has the lock calls `open`. The task gets the validated id. */
  withDocumentLock<Result>(documentId: unknown, task: (documentId: string) => Promise<Result>): Promise<Result>;
  /** Completes or undoes interrupted operations, then reads the newest manifest with its master page. */
  openHead(documentId: string): Promise<Omit<OpenDrawingDocument, 'page'>>;
  /** Like `openHead`, with one page: the first one if no id is given. */
  open(documentId: string, pageId: unknown): Promise<OpenDrawingDocument>;
  publicDocument(document: OpenDrawingDocument): PublicDrawingDocument;
}

const PAGES_AT_ONCE = 8;

const REVISION_CODES = {
  document: { missing: 'drawing_document_revision_required', other: 'drawing_document_revision_conflict' },
  page: { missing: 'drawing_document_page_revision_required', other: 'drawing_document_page_revision_conflict' },
  master: { missing: 'drawing_document_master_revision_required', other: 'drawing_document_master_revision_conflict' },
};

/** Throws if the caller has an older version, because its save would undo newer changes. */
export function assertRevisions(...checks: [kind: keyof typeof REVISION_CODES, expected: unknown, stored: number][]) {
  for (const [kind, expected] of checks) {
    if (!Number.isInteger(finiteNumberOf(expected))) throw codedError(REVISION_CODES[kind].missing);
  }
  for (const [kind, expected, stored] of checks) {
    if (finiteNumberOf(expected) !== stored) throw codedError(REVISION_CODES[kind].other);
  }
}

/** Returns the next version of a manifest. Fields that are not in the changes stay the same. */
export function nextManifest(
  manifest: DrawingManifest,
  changes: LooseRecord,
  now = new Date().toISOString(),
): DrawingManifest {
  return normalizeManifest(changes, { previous: manifest, incrementRevision: true, now });
}

/** Returns true if the write failed but took effect anyway, so that the change counts as done. */
export async function commitManifest(
  storage: DrawingStorage,
  manifest: DrawingManifest,
  pageWrite?: Promise<unknown>,
): Promise<boolean> {
  return committed(
    () => storage.writeManifest(manifest, pageWrite),
    async () => (await storage.readDocumentState(manifest.id)).manifest,
    manifest,
  );
}

/**
 * For changes that also move files. If it throws, the old manifest is still the newest one, and the caller moves the
 * files back. Returns true if the write failed but took effect anyway.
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

/** Like `commitManifest`, for a page. */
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
 * Processes several pages in parallel, because flushing takes most of the time of a write, but never loads all pages at
 * once. It waits for every task even if one fails, so that nothing is written after the operation has ended.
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

/**
 * Checks a large overlay in slices. The normalizer that follows then skips the check, which would block the event loop.
 */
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

/**
 * Changes the size of all pages of a document, or of none. Copies of the document before and after the change stay in a
 * separate folder until the change is complete, so that the next load can complete or undo it.
 */

import { assertDrawingPageId } from '../../../shared/drawing/drawingIds.ts';
import type { DrawingManifest } from '../../../shared/drawing/drawingManifest.ts';
import type { DrawingMasterPage, DrawingPage } from '../../../shared/drawing/drawingPages.ts';
import type { DrawingPageSetup } from '../../../shared/drawing/pageSetup.ts';
import { samePageSetup } from '../../../shared/drawing/pageSetupTransform.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import { type LooseRecord, listOf, recordOf } from '../../../shared/records/looseValues.ts';
import * as paths from './drawingPaths.ts';
import { PAGE_LIMIT } from './drawingStorage.ts';
import type { StorageParts } from './drawingStorageContract.ts';
import { jsonBytes, recordBytes } from './recordJson.ts';

const PAGE_SETUP_TRANSACTION_SCHEMA_VERSION = 1;

export interface DocumentHead {
  manifest: DrawingManifest;
  masterPage: DrawingMasterPage;
}

interface PageSetupTransactionJournal {
  schemaVersion: typeof PAGE_SETUP_TRANSACTION_SCHEMA_VERSION;
  documentId: string;
  originalRevision: number;
  targetRevision: number;
  originalMasterRevision: number;
  targetMasterRevision: number;
  fromSetup: DrawingPageSetup;
  toSetup: DrawingPageSetup;
  pages: { id: string; originalRevision: number; targetRevision: number }[];
  createdAt: string;
}

/** "none" means that there was no unfinished change. */
export type PageSetupOutcome = 'none' | 'committed' | 'rolled-back';
export type PageSetupTransaction = ReturnType<typeof createDrawingPageSetupTransaction>;

export function createDrawingPageSetupTransaction({ rootDir, localFiles, files, storage }: StorageParts) {
  /** Documents that this process has already checked for an unfinished change. */
  const settled = new Set<string>();

  /** Creates empty folders for the copies. Copy all pages first, then call `prepare` with the manifests. */
  async function start(documentId: string): Promise<void> {
    settled.delete(documentId);
    const { folder, journal, before, after } = copiesOf(documentId);
    if (await localFiles.exists(journal)) throw codedError('drawing_document_page_setup_transaction_in_progress');
    await files.removeFolder(folder);
    for (const copy of [before, after]) await files.makeFolder(localFiles.dirname(copy.page('page_')));
  }

  async function copyPage(before: DrawingPage, after: DrawingPage): Promise<void> {
    const copies = copiesOf(before.documentId);
    await files.writeNew(copies.before.page(before.id), await recordBytes(before, PAGE_LIMIT));
    // Moved objects have longer numbers, so the page may exceed the size limit.
    await files.writeNew(copies.after.page(after.id), await recordBytes(after, PAGE_LIMIT));
  }

  /** From the moment the journal exists, the next load handles the change. */
  async function prepare(before: DocumentHead, after: DocumentHead): Promise<void> {
    const copies = copiesOf(before.manifest.id);
    for (const [copy, { manifest, masterPage }] of [
      [copies.before, before],
      [copies.after, after],
    ] as const) {
      await files.writeNew(copy.manifest, await jsonBytes(manifest));
      await files.writeNew(copy.masterPage, await jsonBytes(masterPage));
      await files.flushFolder(localFiles.dirname(copy.page('page_')));
      await files.flushFolder(localFiles.dirname(copy.manifest));
    }
    await files.write(copies.journal, await jsonBytes(journalOf(before, after)));
  }

  /** Puts the changed document in place. The manifest is written last and shows whether the change took effect. */
  async function apply(documentId: string): Promise<void> {
    const { journal, before, after } = copiesOf(documentId);
    const pageIds = (await readJournal(documentId, journal)).pages.map(({ id }) => id);
    await install(documentId, pageIds, { current: after, backup: before });
  }

  /** Completes an unfinished change that took effect, and undoes any other. */
  async function reconcile(documentId: string): Promise<PageSetupOutcome> {
    if (settled.has(documentId)) return 'none';
    const copies = copiesOf(documentId);
    const outcome = (await localFiles.exists(copies.journal)) ? await settle(documentId, copies) : 'none';
    // The folder is renamed as a whole: a journal without its copies could never be completed or undone.
    await files.removeFolder(copies.folder);
    settled.add(documentId);
    return outcome;
  }

  async function settle(documentId: string, copies: TransactionCopies): Promise<PageSetupOutcome> {
    const journal = await readJournal(documentId, copies.journal);
    const isCommitMarked = await localFiles.exists(copies.commitMarker);
    const isRollbackMarked = await localFiles.exists(copies.rollbackMarker);
    if (isCommitMarked && isRollbackMarked) throw codedError('drawing_document_page_setup_transaction_invalid');
    await assertCopies(journal, copies);
    const pageIds = journal.pages.map(({ id }) => id);
    if (isCommitMarked || (!isRollbackMarked && (await holds(documentId, targetOf(journal))))) {
      // After a crash from here on, the next load must make the same decision.
      await files.write(copies.commitMarker, 'commit');
      await install(documentId, pageIds, { current: copies.after, backup: copies.before });
      await assertHolds(documentId, targetOf(journal));
      await removePreviews(documentId, pageIds);
      return 'committed';
    }
    await files.write(copies.rollbackMarker, 'rollback');
    await install(documentId, pageIds, { current: copies.before, backup: copies.before });
    await assertHolds(documentId, originalOf(journal));
    return 'rolled-back';
  }

  async function install(
    documentId: string,
    pageIds: readonly string[],
    { current, backup }: { current: DocumentCopy; backup: DocumentCopy },
  ): Promise<void> {
    for (const pageId of pageIds) {
      await files.copy(backup.page(pageId), paths.drawingDocumentPageBackupPath(documentId, pageId, rootDir));
      await files.copy(current.page(pageId), paths.drawingDocumentPagePath(documentId, pageId, rootDir));
      await localFiles.removeFile(paths.drawingDocumentPageNextPath(documentId, pageId, rootDir));
    }
    await files.flushFolder(paths.drawingDocumentPagesDir(documentId, rootDir));
    await files.copy(backup.masterPage, paths.drawingDocumentMasterBackupPath(documentId, rootDir));
    await files.copy(current.masterPage, paths.drawingDocumentMasterPath(documentId, rootDir));
    await localFiles.removeFile(paths.drawingDocumentMasterNextPath(documentId, rootDir));
    await files.flushFolder(paths.drawingDocumentMasterDir(documentId, rootDir));
    await files.copy(backup.manifest, paths.drawingDocumentBackupPath(documentId, rootDir));
    await files.copy(current.manifest, paths.drawingDocumentConfigPath(documentId, rootDir));
    await localFiles.removeFile(paths.drawingDocumentNextPath(documentId, rootDir));
    await files.flushFolder(paths.drawingDocumentDir(documentId, rootDir));
  }

  /** Returns whether the newest version of every file is the expected one. */
  async function holds(documentId: string, { revision, masterRevision, setup, pages }: DocumentVersion) {
    const { manifest, masterPage } = await storage.readDocumentState(documentId);
    if (manifest?.revision !== revision || masterPage?.revision !== masterRevision) return false;
    if (!samePageSetup(manifest.pageSetup, setup)) return false;
    for (const { id, revision: pageRevision } of pages) {
      if ((await storage.readPage(documentId, id, setup)).page?.revision !== pageRevision) return false;
    }
    return true;
  }

  async function assertHolds(documentId: string, version: DocumentVersion): Promise<void> {
    if (!(await holds(documentId, version))) throw codedError('drawing_document_page_setup_recovery_failed');
  }

  /** Removes the previews, because they show the old page size. */
  async function removePreviews(documentId: string, pageIds: readonly string[]): Promise<void> {
    const previews = [
      paths.drawingDocumentPreviewPath(documentId, rootDir),
      paths.drawingDocumentMasterPreviewPath(documentId, rootDir),
      ...pageIds.map((id) => paths.drawingDocumentPagePreviewPath(documentId, id, rootDir)),
    ];
    // Ignore errors: an old preview must not prevent opening the document.
    await Promise.all(previews.map((file) => localFiles.removeFile(file).catch(() => {})));
  }

  async function readJournal(documentId: string, file: string): Promise<PageSetupTransactionJournal> {
    const journal = recordOf(await localFiles.readJson(file));
    const pages = listOf(journal.pages).map(recordOf);
    const isValid =
      Number(journal.schemaVersion) === PAGE_SETUP_TRANSACTION_SCHEMA_VERSION &&
      journal.documentId === documentId &&
      [journal.targetRevision, journal.targetMasterRevision].every(Number.isInteger) &&
      pages.length > 0 &&
      pages.every(({ id, originalRevision, targetRevision }) => {
        return typeof id === 'string' && id && [originalRevision, targetRevision].every(Number.isInteger);
      });
    if (!isValid) throw codedError('drawing_document_page_setup_transaction_invalid');
    return journal as unknown as PageSetupTransactionJournal;
  }

  /** Checks that both versions are complete and match the journal, before any file of the document is replaced. */
  async function assertCopies(journal: PageSetupTransactionJournal, copies: TransactionCopies): Promise<void> {
    const { documentId } = journal;
    for (const [copy, version] of [
      [copies.before, originalOf(journal)],
      [copies.after, targetOf(journal)],
    ] as const) {
      const expected: [file: string, fields: LooseRecord][] = [
        [copy.manifest, { id: documentId, revision: version.revision }],
        [copy.masterPage, { documentId, revision: version.masterRevision }],
        ...version.pages.map(({ id, revision }): [string, LooseRecord] => [
          copy.page(id),
          { id, documentId, revision },
        ]),
      ];
      for (const [file, fields] of expected) {
        const record = recordOf(await localFiles.readJson(file));
        const isSame = Object.entries(fields).every(([key, value]) => record[key] === value);
        if (!isSame) throw codedError('drawing_document_page_setup_transaction_backup_invalid');
      }
    }
  }

  function copiesOf(documentId: string): TransactionCopies {
    const folder = paths.drawingPageSetupTransactionDir(documentId, rootDir);
    const copyIn = (...names: string[]): DocumentCopy => ({
      manifest: localFiles.join(folder, ...names, 'document.json'),
      masterPage: localFiles.join(folder, ...names, 'master.json'),
      page: (pageId) => localFiles.join(folder, ...names, 'pages', `${assertDrawingPageId(pageId)}.json`),
    });
    return {
      folder,
      journal: localFiles.join(folder, 'active.json'),
      commitMarker: localFiles.join(folder, 'commit.marker'),
      rollbackMarker: localFiles.join(folder, 'rollback.marker'),
      before: copyIn(),
      after: copyIn('target'),
    };
  }

  return { start, copyPage, prepare, apply, reconcile };
}

interface DocumentCopy {
  manifest: string;
  masterPage: string;
  page(pageId: string): string;
}

interface TransactionCopies {
  folder: string;
  journal: string;
  commitMarker: string;
  rollbackMarker: string;
  before: DocumentCopy;
  after: DocumentCopy;
}

interface DocumentVersion {
  revision: number;
  masterRevision: number;
  setup: DrawingPageSetup;
  pages: { id: string; revision: number }[];
}

function journalOf(before: DocumentHead, after: DocumentHead): PageSetupTransactionJournal {
  return {
    schemaVersion: PAGE_SETUP_TRANSACTION_SCHEMA_VERSION,
    documentId: before.manifest.id,
    originalRevision: before.manifest.revision,
    targetRevision: after.manifest.revision,
    originalMasterRevision: before.masterPage.revision,
    targetMasterRevision: after.masterPage.revision,
    fromSetup: before.manifest.pageSetup,
    toSetup: after.manifest.pageSetup,
    // The old manifest may name an older revision than the page itself has.
    pages: after.manifest.pages.map(({ id, revision }) => ({
      id,
      originalRevision: revision - 1,
      targetRevision: revision,
    })),
    createdAt: new Date().toISOString(),
  };
}

function originalOf(journal: PageSetupTransactionJournal): DocumentVersion {
  return {
    revision: journal.originalRevision,
    masterRevision: journal.originalMasterRevision,
    setup: journal.fromSetup,
    pages: journal.pages.map(({ id, originalRevision }) => ({ id, revision: originalRevision })),
  };
}

function targetOf(journal: PageSetupTransactionJournal): DocumentVersion {
  return {
    revision: journal.targetRevision,
    masterRevision: journal.targetMasterRevision,
    setup: journal.toSetup,
    pages: journal.pages.map(({ id, targetRevision }) => ({ id, revision: targetRevision })),
  };
}

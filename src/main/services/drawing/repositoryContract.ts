/** The drawing documents of one account in one space; `drawingRepository.ts` puts it together. */
import type {
  DrawingDocumentListEntry,
  DrawingDocumentSummaryRow,
  PublicDrawingDocument,
} from '../../../shared/drawing/drawingDocument.ts';
import type { DrawingOverlayMediaEntry } from '../../../shared/drawing/overlayMedia.ts';
import type { LooseRecord } from '../../../shared/records/looseValues.ts';
import type { PreviewSource } from './drawingPreviews.ts';
import type { DrawingStorage } from './drawingStorageContract.ts';

/** Requests come from windows: every operation checks its own fields. Failures carry a snake_case code. */
type Operation<Result = PublicDrawingDocument> = (input: LooseRecord) => Promise<Result>;

export interface DrawingRepository {
  readonly rootDir: string;

  create: Operation;
  /** Copies the document `cloneDocumentFromId` of the same account and space. */
  cloneDocument: Operation;
  load(documentId: unknown, options?: { pageId?: unknown }): Promise<PublicDrawingDocument>;
  /** Both newest first. */
  list(): Promise<DrawingDocumentListEntry[]>;
  summaries(): Promise<DrawingDocumentSummaryRow[]>;
  /** `deleted` is false if there was no such document. */
  remove(documentId: unknown): Promise<{ id: string; deleted: boolean }>;

  save: Operation;
  savePage: Operation;
  saveMaster: Operation;
  updateDocument: Operation;
  changeDocumentBackground: Operation;
  changePageSetup: Operation;
  createPage: Operation;
  reorderPages: Operation;
  deletePage: Operation<{ document: PublicDrawingDocument; deletedPageId: string }>;
  restorePage: Operation;
  importRenderedPage: Operation;
  rollbackImportBatch: Operation<{
    document: PublicDrawingDocument;
    rolledBackPageIds: string[];
    cleanupError: string | null;
  }>;

  importOverlayMedia(
    input: LooseRecord,
    bytes: Uint8Array | null,
  ): Promise<{ document: PublicDrawingDocument; media: DrawingOverlayMediaEntry; buffer: Uint8Array }>;
  /** The picture of a page as a window has drawn it. */
  writePagePreview(documentId: string, pageId: string, picture: PreviewSource): Promise<void>;
  readOverlayMedia: Operation<{ media: DrawingOverlayMediaEntry; buffer: Uint8Array }>;

  /** False only if no version of the document can be read, older formats and backups included. */
  hasLocalCopy(documentId: string): Promise<boolean>;
  /**
   * Runs a task that reads or writes the files of a document, while nobody else does. A change of the page size that a
   * crash cut short is settled first, so that it cannot roll back what the task writes. Not re-entrant.
   */
  withDocument<Result>(documentId: string, task: (document: LockedDrawingDocument) => Promise<Result>): Promise<Result>;
}

export interface LockedDrawingDocument {
  storage: DrawingStorage;
  /**
   * As `DrawingRepository.cloneDocument`, for a source that this task has locked. `documentId`: the id of the copy, for
   * a caller that has to recognize it after a crash. A copy with a readable head is complete.
   */
  cloneDocument(input: LooseRecord, options?: { documentId?: string }): Promise<PublicDrawingDocument>;
}

/** The interface of the drawing documents of one account in one space. `drawingRepository.ts` implements it. */
import type { DeletedDrawingPage } from '../../../shared/channels/drawingDocument.ts';
import type {
  DrawingDocumentListEntry,
  DrawingDocumentSummaryRow,
  PublicDrawingDocument,
} from '../../../shared/drawing/drawingDocument.ts';
import type { DrawingOverlayMediaEntry } from '../../../shared/drawing/overlayMedia.ts';
import type { LooseRecord } from '../../../shared/records/looseValues.ts';
import type { PreviewSource } from './drawingPreviews.ts';
import type { DrawingStorage } from './drawingStorageContract.ts';

/** Requests come from windows, so every operation validates its own fields. Errors have a snake_case code. */
type Operation<Result = PublicDrawingDocument> = (input: LooseRecord) => Promise<Result>;

export interface DrawingRepository {
  readonly rootDir: string;

  create: Operation;
  /** Copies the document `cloneDocumentFromId` of the same account and space. */
  cloneDocument: Operation;
  load(documentId: unknown, options?: { pageId?: unknown }): Promise<PublicDrawingDocument>;
  /** Both lists are sorted by date, newest first. */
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
  listDeletedPages: Operation<DeletedDrawingPage[]>;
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
  /** Saves the image of a page that a window has rendered. */
  writePagePreview(documentId: string, pageId: string, picture: PreviewSource): Promise<void>;
  readOverlayMedia: Operation<{ media: DrawingOverlayMediaEntry; buffer: Uint8Array }>;

  /** Returns false only if no version of the document can be read, including older formats and backups. */
  hasLocalCopy(documentId: string): Promise<boolean>;
  /**
   * Runs a task that reads or writes the files of a document, with exclusive access. An interrupted change of the page
   * size is completed or undone first, so that it can't overwrite what the task writes. Not re-entrant.
   */
  withDocument<Result>(documentId: string, task: (document: LockedDrawingDocument) => Promise<Result>): Promise<Result>;
}

export interface LockedDrawingDocument {
  storage: DrawingStorage;
  /**
   * Like `DrawingRepository.cloneDocument`, for a source that this task has locked. A copy with a readable manifest is
   * complete. With `skipMissing`, it leaves out pages and images that were never downloaded, and with `skipMissingImages`
   * only the files of images.
   */
  cloneDocument(input: LooseRecord, options?: CopyOptions): Promise<PublicDrawingDocument>;
}

export interface CopyOptions {
  /** The id of the copy, for callers that must recognize it after a crash. */
  documentId?: string;
  /** The folder of another space of the same account. */
  targetRootDir?: string;
}

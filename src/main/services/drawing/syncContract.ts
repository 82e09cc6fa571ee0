/**
 * The contract between the server sync of drawing documents and the local repository. The coordinator calls
 * `DrawingServerSync` around every local change. The sync accesses local documents only through
 * `ScopedDrawingRepository` and `runExclusive`.
 * Locks of one document must always be taken in this order, and none of them twice: the sync's own queue,
 * `runExclusive` (the coordinator's queue), `repository.withDocument`.
 */

import type { DrawingDocumentCalls } from '../../../shared/channels/drawingDocument.ts';
import type { DrawingDocumentSummaryRow, ServerOnlyDrawingDocument } from '../../../shared/drawing/drawingDocument.ts';
import type { DrawingServerStatus } from '../../../shared/drawing/serverStatus.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import type { LocalFileStorage } from '../storage/localFileStorageService.ts';
import type { DrawingAccountScope } from './drawingAccountScope.ts';
import type { DrawingRepository } from './repositoryContract.ts';

/** The account and space of one request, as the coordinator captured them. */
export interface ScopedDrawingRepository {
  /** `repository.rootDir` contains the document folders of this account and space. */
  repository: DrawingRepository;
  /** Null only in tests that provide their own repository. */
  scope: DrawingAccountScope | null;
  operationPrefix: string;
}

export interface DrawingServerSyncOptions {
  localFiles: LocalFileStorage;
  /** Runs a task while no window saves, imports into or deletes the document. Not re-entrant. */
  runExclusive<Result>(
    scoped: ScopedDrawingRepository,
    documentId: string,
    task: () => Promise<Result>,
  ): Promise<Result>;
  /** Sends a status to every window. Never throws. */
  notify(status: DrawingServerStatus): void;
}

export type CreateDrawingServerSync = (options: DrawingServerSyncOptions) => DrawingServerSync;

export type SyncReply<Fields = unknown> = ({ ok: true } & Fields) | { ok: false; error?: string };

export interface OpenRequest {
  pageId: string | null;
  /**
   * True if the screen that edits the document asks, and will show the answer. All others, such as thumbnails, get the
   * version that this screen shows.
   */
  isEditor: boolean;
}

/** What lists show of a document, and the server may know better. */
export type ListedDocument = Pick<
  DrawingDocumentSummaryRow,
  'id' | 'title' | 'boardId' | 'updatedAt' | 'pageCount' | 'thumbnailUrl'
>;

export interface DrawingServerSync {
  /** Identifies this process as the holder of edit leases. */
  readonly sessionId: string;

  /**
   * Called inside `runExclusive`, before every local write. Resolves once the document is persisted as changed: if that
   * happened only after the reply, a crash would make saved edits look sent. Errors are ignored and never refuse the
   * save.
   */
  noteLocalWrite(scoped: ScopedDrawingRepository, documentId: string): Promise<void>;
  /** Called in the background after a save or a media import. */
  afterLocalSave(scoped: ScopedDrawingRepository, documentId: string): Promise<unknown>;
  /**
   * Called before the reply to a create. Resolves once the link is persisted. The push follows later. `sourceId` is the
   * document that was copied. The images that only the server has are then downloaded for the copy, too.
   */
  afterLocalCreate(
    scoped: ScopedDrawingRepository,
    documentId: string,
    boardId: ProjectId | null,
    sourceId?: string,
  ): Promise<unknown>;

  /** Called before a document is loaded. Throws only if there is no local copy and none could be downloaded. */
  prepareOpen(scoped: ScopedDrawingRepository, documentId: string, request: OpenRequest): Promise<unknown>;
  /** Called before a change that needs every page, because a document from the server is downloaded page by page. */
  fetchAllPages(scoped: ScopedDrawingRepository, documentId: string): Promise<unknown>;
  /** Called after a document could not be opened. Downloads the pages again that have no readable file. */
  restoreDamagedPages(scoped: ScopedDrawingRepository, documentId: string): Promise<unknown>;
  /** Starts downloading the images that are missing on this computer, unless that is already running. */
  fetchMissingMedia(scoped: ScopedDrawingRepository, documentId: string): Promise<unknown>;
  serverOnlyDocuments(
    scoped: ScopedDrawingRepository,
    localIds: ReadonlySet<string>,
    options: { boardId: ProjectId | null },
  ): Promise<ServerOnlyDrawingDocument[]>;
  /**
   * Call it after `serverOnlyDocuments`. Returns the rows of local documents with the titles that they have on the
   * server, and without those that somebody has deleted. Documents with a newer version on the server also get its date and
   * number of pages, and no preview.
   */
  withServerChanges<Row extends ListedDocument>(
    scoped: ScopedDrawingRepository,
    local: readonly Row[],
    options: { boardId: ProjectId | null },
  ): Promise<Row[]>;
  /** Returns false if the last `serverOnlyDocuments` may lack some, because the server didn't answer. */
  hasServerLists(scoped: ScopedDrawingRepository, boardId: ProjectId | null): boolean;
  /** Call it after the server has added documents to this space. The cached lists lack them. */
  forgetServerLists(scoped: ScopedDrawingRepository): void;

  /**
   * Called before a document is deleted. Throws "markup_edit_locked" if somebody edits it in another program: their edits
   * would end up in the trash.
   */
  assertNotEdited(scoped: ScopedDrawingRepository, documentId: string): Promise<void>;
  /** Called before a document is moved to the project trash. Sends the changes that the server lacks. */
  prepareTrash(scoped: ScopedDrawingRepository, documentId: string): Promise<unknown>;
  /**
   * Called inside `runExclusive`. Returns true if the deletion is recorded for the server, so that the local folder may
   * be removed.
   */
  beforeLocalDelete(
    scoped: ScopedDrawingRepository,
    documentId: string,
    options: { onlyIfRestorable: boolean },
  ): Promise<boolean>;
  /**
   * Called inside `runExclusive` if the local folder could not be removed after `beforeLocalDelete` returned true.
   * Withdraws the deletion. Otherwise the server copy of a document that still exists would be moved to the trash.
   */
  withdrawLocalDelete(scoped: ScopedDrawingRepository, documentId: string): Promise<unknown>;
  afterLocalDelete(scoped: ScopedDrawingRepository): Promise<unknown>;

  /** Called inside `runExclusive`. */
  restoreFromTrash(scoped: ScopedDrawingRepository, documentId: string): Promise<SyncReply>;
  /** Sends the changes that the server lacks, so that it can copy the newest version. */
  sendChanges(scoped: ScopedDrawingRepository, documentId: string): Promise<SyncReply>;
  copyDocument(
    scoped: ScopedDrawingRepository,
    documentId: string,
    options: { targetBoardId: unknown; title: unknown },
  ): Promise<SyncReply<{ item: unknown }>>;
  linkDocument(scoped: ScopedDrawingRepository, documentId: string): Promise<SyncReply>;
  serverStatus(scoped: ScopedDrawingRepository, documentId: string): Promise<DrawingServerStatus>;
  /** Returns the documents in a space's folder with edits or images that the server lacks. */
  unsentDocuments(rootDir: string): Promise<{ id: string; boardId: ProjectId }[]>;
  /** Returns the team board of the deletions in a space's folder that the server has not confirmed. */
  boardOfDeletions(rootDir: string): Promise<ProjectId | null>;
  /**
   * Sends deletions, and schedules the push of these documents, which is retried after errors. Returns false if some
   * deletions could be sent later.
   */
  sendUnsent(scoped: ScopedDrawingRepository, documentIds: ReadonlySet<string>): Promise<boolean>;

  /** Called when a window opens the document for editing. Its first edit takes the lease. */
  holdLease(scoped: ScopedDrawingRepository, documentId: string): Promise<unknown>;
  /** Called when no window on this computer edits the document any more. Unsent edits are sent first. */
  dropLease(documentId: string): Promise<unknown>;
  /** Called before the program ends. Sends saved edits that are still waiting. */
  flush(): Promise<unknown>;
}

type DraftOperation<Name extends 'list' | 'claim' | 'release' | 'finish' | 'discard'> = (
  payload: unknown,
) => Promise<DrawingDocumentCalls[`drawing-document:ai-draft-${Name}`]['answer']>;

/** The AI slide drafts on the server. Every operation returns an answer for its channel and never throws. */
export interface MarkupAiDrafts {
  list: DraftOperation<'list'>;
  claim: DraftOperation<'claim'>;
  release: DraftOperation<'release'>;
  finish: DraftOperation<'finish'>;
  discard: DraftOperation<'discard'>;
}

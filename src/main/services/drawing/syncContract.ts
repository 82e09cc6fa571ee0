/**
 * How the server sync of drawing documents and the store work together. The coordinator calls `DrawingServerSync`
 * around every local change; the sync reaches local documents only through `ScopedDrawingRepository` and
 * `runExclusive`.  Locks of one document are always taken in this order, and none of them twice: the sync's own queue,
 * `runExclusive` (the coordinator's queue), `repository.withDocument`.
 */
import type { DrawingDocumentCalls } from '../../../shared/channels/drawingDocument.ts';
import type { ServerOnlyDrawingDocument } from '../../../shared/drawing/drawingDocument.ts';
import type { DrawingServerStatus } from '../../../shared/drawing/serverStatus.ts';
import type { LocalFileStorage } from '../storage/localFileStorageService.ts';
import type { DrawingAccountScope } from './drawingAccountScope.ts';
import type { DrawingRepository } from './repositoryContract.ts';

/** The account and space of one request, as the coordinator captured them. */
export interface ScopedDrawingRepository {
  /** `repository.rootDir` holds the document folders of this account and space. */
  repository: DrawingRepository;
  /** Null only in tests that bring a repository of their own. */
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
  /** Sends a status to every window. Never fails. */
  notify(status: DrawingServerStatus): void;
}

export type CreateDrawingServerSync = (options: DrawingServerSyncOptions) => DrawingServerSync;

export type SyncReply<Fields = unknown> = ({ ok: true } & Fields) | { ok: false; error?: string };

export interface DrawingServerSync {
  /** Names this process as the holder of edit leases. */
  readonly sessionId: string;

  /**
   * Inside `runExclusive`, before every local write. Resolves once the document is durably marked as changed: marked
   * after the reply, a crash would leave saved edits looking sent. A failure is ignored and never refuses the save.
   */
  noteLocalWrite(scoped: ScopedDrawingRepository, documentId: string): Promise<void>;
  /** After a save or a media import, in the background. */
  afterLocalSave(scoped: ScopedDrawingRepository, documentId: string): Promise<unknown>;
  /** Before the reply of a create: resolves once the document is durably linked. The push comes later. */
  afterLocalCreate(scoped: ScopedDrawingRepository, documentId: string, boardId: string | null): Promise<unknown>;

  /** Before a document is loaded. Fails only if there is no local copy and none could be fetched. */
  prepareOpen(scoped: ScopedDrawingRepository, documentId: string, pageId: string | null): Promise<unknown>;
  /** Before a change that needs every page: a document from the server arrives page by page. */
  fetchAllPages(scoped: ScopedDrawingRepository, documentId: string): Promise<unknown>;
  /** After an opening that failed: fetches the pages again of which no file can be read. */
  restoreDamagedPages(scoped: ScopedDrawingRepository, documentId: string): Promise<unknown>;
  /** Begins to download the pictures that this computer lacks, unless that is happening already. */
  fetchMissingMedia(scoped: ScopedDrawingRepository, documentId: string): Promise<unknown>;
  serverOnlyDocuments(
    scoped: ScopedDrawingRepository,
    localIds: ReadonlySet<string>,
    options: { boardId: string | null },
  ): Promise<ServerOnlyDrawingDocument[]>;

  /** Before a delete into the project trash: sends what the server lacks. */
  prepareTrash(scoped: ScopedDrawingRepository, documentId: string): Promise<unknown>;
  /** Inside `runExclusive`. True: the deletion is recorded for the server, and the local folder may go. */
  beforeLocalDelete(
    scoped: ScopedDrawingRepository,
    documentId: string,
    options: { onlyIfRestorable: boolean },
  ): Promise<boolean>;
  /**
   * Inside `runExclusive`, when the local folder could not be removed although `beforeLocalDelete` answered true: takes
   * the deletion back, or the server copy of a document that still exists would go to the trash.
   */
  withdrawLocalDelete(scoped: ScopedDrawingRepository, documentId: string): Promise<unknown>;
  afterLocalDelete(scoped: ScopedDrawingRepository): Promise<unknown>;

  /** Inside `runExclusive`. */
  restoreFromTrash(scoped: ScopedDrawingRepository, documentId: string): Promise<SyncReply>;
  copyDocument(
    scoped: ScopedDrawingRepository,
    documentId: string,
    options: { targetBoardId: unknown; title: unknown },
  ): Promise<SyncReply<{ item: unknown }>>;
  linkDocument(scoped: ScopedDrawingRepository, documentId: string): Promise<SyncReply>;
  serverStatus(scoped: ScopedDrawingRepository, documentId: string): Promise<DrawingServerStatus>;

  /** A window edits the document. */
  holdLease(scoped: ScopedDrawingRepository, documentId: string): Promise<unknown>;
  /** No window on this computer edits the document any more. Unsent edits are sent first. */
  dropLease(documentId: string): Promise<unknown>;
  /** The program is about to end: sends saved edits that are still waiting for others. */
  flush(): Promise<unknown>;
}

type DraftOperation<Name extends 'list' | 'claim' | 'release' | 'finish' | 'discard'> = (
  payload: unknown,
) => Promise<DrawingDocumentCalls[`drawing-document:ai-draft-${Name}`]['answer']>;

/** The AI slide drafts that wait on the server. Every operation answers its channel and never fails. */
export interface MarkupAiDrafts {
  list: DraftOperation<'list'>;
  claim: DraftOperation<'claim'>;
  release: DraftOperation<'release'>;
  finish: DraftOperation<'finish'>;
  discard: DraftOperation<'discard'>;
}

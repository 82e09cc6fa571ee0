/**
 * The only entry point to the drawing documents. It determines the account and space of a request, runs the changes of
 * one document one after another, notifies the server sync, and returns every error as a code.
 */

import { createKeyedQueue } from '../../../shared/async/keyedQueue.ts';
import type { DrawingDocumentReply } from '../../../shared/channels/drawingDocument.ts';
import type {
  DrawingDocumentListEntry,
  DrawingDocumentSummaryRow,
  ServerOnlyDrawingDocument,
  UnsentDrawingDocument,
} from '../../../shared/drawing/drawingDocument.ts';
import { assertDrawingDocumentId } from '../../../shared/drawing/drawingIds.ts';
import type { DrawingServerStatus } from '../../../shared/drawing/serverStatus.ts';
import { codedError, codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { type LooseRecord, listOf, textOf } from '../../../shared/records/looseValues.ts';
import { errorTextForPage } from '../../bridge/channelFailures.ts';
import { authSessionProvider } from '../../supabase/auth/authSessionProvider.ts';
import { forEachIndependently } from '../../utils/independentItems.ts';
import { type LocalFileStorage, localFileStorageService } from '../storage/localFileStorageService.ts';
import {
  type AccountScopeProvider,
  DRAWING_TEAM_ACCOUNTS_DIR,
  type DrawingAccountScope,
  drawingAccountRoot,
  drawingDocumentRoot,
  isDrawingAccountScopeCurrent,
  normalizeDrawingAccountScope,
} from './drawingAccountScope.ts';
import { createDrawingMultiPageRepository } from './drawingRepository.ts';
import { createEditClaims } from './editClaims.ts';
import type { DrawingRepository } from './repositoryContract.ts';
import { attachPreview, needsAllPages, saveRequested, savesOnlyPreview } from './saveRequest.ts';
import type {
  CreateDrawingServerSync,
  DrawingServerSync,
  ListedDocument,
  ScopedDrawingRepository,
  SyncReply,
} from './syncContract.ts';

export interface DrawingCoordinatorOptions {
  accounts?: AccountScopeProvider;
  /** The folder that contains the folders of all accounts. */
  rootDir?: string;
  localFiles?: LocalFileStorage;
  /** Returns the address from which a window can load a preview. */
  fileAddress?: (file: string) => string;
  createServerSync?: CreateDrawingServerSync | null;
  notify?: (status: DrawingServerStatus) => void;
}

export type DrawingCoordinator = ReturnType<typeof createDrawingDocumentCoordinator>;

/** The id of the window that sent the request; null if it is unknown. */
type Holder = number | null;

const MAX_BOARD_ID_LENGTH = 256;
const PERSONAL_SPACE = { kind: 'personal' } as const;

export function createDrawingDocumentCoordinator({
  accounts = authSessionProvider,
  rootDir = drawingDocumentRoot(),
  localFiles = localFileStorageService,
  fileAddress = localFiles.toFileUrl,
  createServerSync = null,
  notify = () => {},
}: DrawingCoordinatorOptions = {}) {
  /** One repository for each account and space, shared by all windows. */
  const repositories = new Map<string, DrawingRepository>();
  const operations = createKeyedQueue();
  const sync: DrawingServerSync | null =
    createServerSync?.({ localFiles, notify, runExclusive: (scoped, id, task) => inQueue(scoped, id, task) }) ?? null;
  const claims = createEditClaims({
    onFree: (key) => inBackground(() => sync?.dropLease(key.slice(key.lastIndexOf(':') + 1))),
  });

  /**
   * Determines the account and space again for every request, because a window may still show the documents of a user
   * who has signed out.
   */
  function capture({ documentSpace, expectedAccountUserId }: LooseRecord): ScopedDrawingRepository {
    const scope = normalizeDrawingAccountScope({ ...accounts.captureAccountScope(), space: documentSpace });
    const expected = textOf(expectedAccountUserId);
    if (expected && expected !== scope.userId) throw codedError('drawing_document_account_changed');
    const key = scope.repositoryKey;
    const repository =
      repositories.get(key) ??
      createDrawingMultiPageRepository({ rootDir: drawingAccountRoot(scope, rootDir), localFiles, fileAddress });
    const scoped = { repository, scope, operationPrefix: key };
    assertCurrent(scoped);
    repositories.set(key, repository);
    return scoped;
  }

  function assertCurrent({ scope }: ScopedDrawingRepository): void {
    if (scope && !isDrawingAccountScopeCurrent(accounts, scope)) throw codedError('drawing_document_account_changed');
  }

  /** Not re-entrant: a task that waits for its own document never starts. */
  function inQueue<Result>(scoped: ScopedDrawingRepository, documentId: string, task: () => Promise<Result>) {
    return operations.run(operationKey(scoped, documentId), task);
  }

  /** Runs a change that is sent to the server afterwards. */
  async function changeDocument<Result>(
    payload: LooseRecord,
    holder: Holder,
    change: (repository: DrawingRepository) => Promise<Result>,
  ): Promise<Result> {
    const scoped = capture(payload);
    const documentId = assertDrawingDocumentId(payload.id);
    const result = await inQueue(scoped, documentId, async () => {
      claims.assertNotHeldElsewhere(operationKey(scoped, documentId), holder);
      // An error in the server sync must not prevent the local save.
      await sync?.noteLocalWrite(scoped, documentId).catch(logFailure);
      return change(scoped.repository);
    });
    assertCurrent(scoped);
    inBackground(() => sync?.afterLocalSave(scoped, documentId));
    return result;
  }

  /** Runs outside the queue. If it fails, the operation itself reports the missing page. */
  async function fetchAllPages(scoped: ScopedDrawingRepository, documentId: unknown): Promise<void> {
    await sync?.fetchAllPages(scoped, assertDrawingDocumentId(documentId)).catch(logFailure);
  }

  /** Returns the folders of all team boards whose documents this account has had on this computer. */
  async function teamFoldersOf(scope: DrawingAccountScope | null): Promise<string[]> {
    if (!scope) return [];
    const folder = localFiles.join(rootDir, DRAWING_TEAM_ACCOUNTS_DIR, scope.storageKey);
    if (!(await localFiles.exists(folder))) return [];
    const entries = await localFiles.readDir(folder, { withFileTypes: true });
    return entries.filter((entry) => entry.isDirectory()).map(({ name }) => localFiles.join(folder, name));
  }

  async function idsOnBoard({ repository, scope }: ScopedDrawingRepository, boardId: unknown): Promise<string[]> {
    // The space of a team board contains no other documents.
    const isOnBoard = (document: { boardId: ProjectId | null }) =>
      scope?.space.kind === 'team' || document.boardId === boardId;
    return (await repository.list()).filter((one) => !one.unsaved && isOnBoard(one)).map(({ id }) => id);
  }

  /** `others` are the documents that exist only on the server. */
  async function withServerRows<Row extends ListedDocument>(
    scoped: ScopedDrawingRepository,
    documents: readonly Row[],
    payload: LooseRecord,
  ): Promise<{ local: readonly Row[]; others: ServerOnlyDrawingDocument[] }> {
    const localIds = new Set(documents.map(({ id }) => id));
    const boardId = openBoardOf(payload);
    const others = (await sync?.serverOnlyDocuments(scoped, localIds, { boardId }).catch(logFailure)) ?? [];
    const local = (await sync?.withServerChanges(scoped, documents, { boardId }).catch(logFailure)) ?? documents;
    return { local, others };
  }

  return {
    createDocument: (payload: LooseRecord) =>
      answered('drawing_document_create_failed', async () => {
        const scoped = capture(payload);
        const { repository, scope } = scoped;
        // Documents of a team belong to its board, not to a folder.
        const input = scope?.space.kind === 'team' ? { ...payload, boardId: null } : payload;
        const create = async () => {
          const made = await (payload.cloneDocumentFromId
            ? // On a new computer, downloading all images takes minutes, and the file of one may be lost.
              repository.cloneDocument({ ...input, skipMissingImages: true })
            : repository.create(input));
          return inQueue(scoped, made.id, () => attachPreview(repository, made, payload.previewDataUrl));
        };
        if (payload.cloneDocumentFromId) await fetchAllPages(scoped, payload.cloneDocumentFromId);
        const source = textOf(payload.cloneDocumentFromId) || textOf(payload.cloneOverlayMediaFromDocumentId);
        const answer = source ? await inQueue(scoped, source, create) : await create();
        assertCurrent(scoped);
        const { id, boardId } = answer.document;
        const copiedId = textOf(payload.cloneDocumentFromId) || undefined;
        await sync?.afterLocalCreate(scoped, id, boardId, copiedId).catch(logFailure);
        return answer;
      }),

    saveDocument: (payload: LooseRecord, holder: Holder) =>
      answered('drawing_document_save_failed', async () => {
        if (savesOnlyPreview(payload)) {
          const { repository } = capture(payload);
          return saveRequested(repository, payload);
        }
        if (needsAllPages(payload)) await fetchAllPages(capture(payload), payload.id);
        return changeDocument(payload, holder, (repository) => saveRequested(repository, payload));
      }),

    loadDocument: (payload: LooseRecord, holder: Holder = null) =>
      answered('drawing_document_load_failed', async () => {
        const scoped = capture(payload);
        const documentId = assertDrawingDocumentId(payload.id);
        const key = operationKey(scoped, documentId);
        const isEditor = holder !== null && claims.isHeldBy({ holderId: holder, token: tokenOf(payload) }, key);
        await sync?.prepareOpen(scoped, documentId, { pageId: textOf(payload.pageId) || null, isEditor });
        const load = () => scoped.repository.load(documentId, { pageId: payload.pageId });
        const document = await load().catch(async (error) => {
          if (codeOf(error) !== 'drawing_document_page_not_found') throw error;
          await sync?.restoreDamagedPages(scoped, documentId).catch(logFailure);
          return load();
        });
        assertCurrent(scoped);
        return { document };
      }),

    importOverlayMedia: (payload: LooseRecord, bytes: Uint8Array | null, holder: Holder) =>
      answered('drawing_document_media_import_failed', () =>
        changeDocument(payload, holder, (repository) => repository.importOverlayMedia(payload, bytes)),
      ),

    readOverlayMedia: (payload: LooseRecord) =>
      answered('drawing_document_media_read_failed', async () => {
        const scoped = capture(payload);
        const documentId = assertDrawingDocumentId(payload.id);
        const read = () => scoped.repository.readOverlayMedia(payload);
        const answer = await inQueue(scoped, documentId, read).catch((error) => {
          // Windows ask again later.
          inBackground(() => sync?.fetchMissingMedia(scoped, documentId));
          throw error;
        });
        assertCurrent(scoped);
        return answer;
      }),

    listDocuments: (payload: LooseRecord) =>
      answered('drawing_document_list_failed', async () => {
        const scoped = capture(payload);
        const { local, others } = await withServerRows(scoped, await scoped.repository.list(), payload);
        const documents = [...local, ...others.map(listEntryOf)];
        assertCurrent(scoped);
        return { documents, isComplete: sync?.hasServerLists(scoped, openBoardOf(payload)) ?? true };
      }),

    listSummaries: (payload: LooseRecord) =>
      answered('drawing_document_list_failed', async () => {
        const scoped = capture(payload);
        const { local, others } = await withServerRows(scoped, await scoped.repository.summaries(), payload);
        assertCurrent(scoped);
        const documents: DrawingDocumentSummaryRow[] = [...local, ...others];
        if (others.length > 0) documents.sort((first, second) => newestFirst(first.updatedAt, second.updatedAt));
        return { documents, isComplete: sync?.hasServerLists(scoped, openBoardOf(payload)) ?? true };
      }),

    listDeletedPages: (payload: LooseRecord) =>
      answered('drawing_document_list_failed', async () => {
        const scoped = capture(payload);
        const documentId = assertDrawingDocumentId(payload.id);
        const pages = await inQueue(scoped, documentId, () => scoped.repository.listDeletedPages(payload));
        assertCurrent(scoped);
        return { pages };
      }),

    deleteDocument: (payload: LooseRecord, holder: Holder) =>
      answered('drawing_document_delete_failed', async () => {
        const scoped = capture(payload);
        const documentId = assertDrawingDocumentId(payload.id);
        const onlyIfRestorable = payload.trash === true;
        await sync?.assertNotEdited(scoped, documentId);
        // The trash restores the server's version, so unsent edits have to be sent first.
        if (onlyIfRestorable) await sync?.prepareTrash(scoped, documentId).catch(logFailure);
        const answer = await inQueue(scoped, documentId, async () => {
          claims.assertNotHeldElsewhere(operationKey(scoped, documentId), holder);
          const trashed = (await sync?.beforeLocalDelete(scoped, documentId, { onlyIfRestorable })) === true;
          if (onlyIfRestorable && !trashed) throw codedError('drawing_document_not_restorable');
          try {
            return { ...(await scoped.repository.remove(documentId)), trashed };
          } catch (error) {
            // The document still exists, so its server copy must not be moved to the trash later.
            if (trashed) await sync?.withdrawLocalDelete(scoped, documentId);
            throw error;
          }
        });
        assertCurrent(scoped);
        inBackground(() => sync?.afterLocalDelete(scoped));
        return answer;
      }),

    /** Used by the trash for board items. The document is downloaded when a user opens it. */
    restoreFromTrash: (payload: LooseRecord) =>
      answered('item_restore_failed', async () => {
        const scoped = capture(payload);
        const server = requireServer();
        const documentId = textOf(payload.id);
        const reply = await inQueue(scoped, documentId, () => server.restoreFromTrash(scoped, documentId));
        assertCurrent(scoped);
        assertDone(reply, 'item_restore_failed');
        return {};
      }),

    /**
     * Used before the server copies board items or a whole board. Without `ids`, it sends the changes of all documents of the
     * board, including those that an earlier run of the program could not send.
     */
    sendChanges: (payload: LooseRecord) =>
      answered('item_copy_failed', async () => {
        const scoped = capture(payload);
        for (const id of listOf(payload.ids ?? (await idsOnBoard(scoped, payload.boardId)))) {
          const reply = await requireServer().sendChanges(scoped, textOf(id));
          assertCurrent(scoped);
          assertDone(reply, 'item_copy_failed');
        }
        return {};
      }),

    /** Used after the server has copied documents to a space by itself. */
    forgetServerLists: (payload: LooseRecord): void => sync?.forgetServerLists(capture(payload)),

    /** Used for copies of board items. The local edits are sent first, and then the server makes the copy. */
    copyDocument: (payload: LooseRecord) =>
      answered('item_copy_failed', async () => {
        const scoped = capture(payload);
        const { targetBoardId, title = null } = payload;
        const reply = await requireServer().copyDocument(scoped, textOf(payload.id), { targetBoardId, title });
        assertCurrent(scoped);
        assertDone(reply, 'item_copy_failed');
        return { item: reply.item };
      }),

    /** Lists the documents of all spaces with edits that the server lacks, also of boards that the account has lost. */
    listUnsent: (payload: LooseRecord) =>
      answered('drawing_document_list_failed', async () => {
        const { scope, repository } = capture({ ...payload, documentSpace: PERSONAL_SPACE });
        const documents: UnsentDrawingDocument[] = [];
        for (const folder of [repository.rootDir, ...(await teamFoldersOf(scope))]) {
          const unsent = (await sync?.unsentDocuments(folder)) ?? [];
          const [first] = unsent;
          if (!first) continue;
          const isPersonal = folder === repository.rootDir;
          const documentSpace = isPersonal ? PERSONAL_SPACE : { kind: 'team' as const, boardId: first.boardId };
          const rows = await capture({ ...payload, documentSpace }).repository.summaries();
          const boards = new Map(unsent.map(({ id, boardId }) => [id, boardId]));
          for (const { id, title } of rows) {
            const boardId = boards.get(id);
            if (boardId) documents.push({ id, title, boardId, documentSpace });
          }
        }
        return { documents };
      }),

    /**
     * Sends the edits and deletions of all spaces that an earlier run of the program could not send. Returns false if some
     * could be sent later.
     */
    async sendUnsent(): Promise<boolean> {
      const server = requireServer();
      const personal = capture({ documentSpace: PERSONAL_SPACE });
      const { rootDir: personalFolder } = personal.repository;
      const folders = [personalFolder, ...(await teamFoldersOf(personal.scope))];
      // A folder that can't be read now, for example because another program has locked a file, is tried again later.
      const left = new Set(folders);
      await forEachIndependently(folders, '[drawing] unsent edits of a space wait:', async (folder) => {
        const unsent = await server.unsentDocuments(folder);
        let scoped = personal;
        if (folder !== personalFolder) {
          const boardId = unsent[0]?.boardId ?? (await server.boardOfDeletions(folder));
          if (!boardId) return void left.delete(folder);
          const expectedAccountUserId = personal.scope?.userId;
          scoped = capture({ documentSpace: { kind: 'team', boardId }, expectedAccountUserId });
        }
        if (await server.sendUnsent(scoped, new Set(unsent.map(({ id }) => id)))) left.delete(folder);
      });
      return left.size === 0;
    },

    /**
     * Removes a document of a lost board from this computer, but never from the server, where others may still use it.
     * With `targetBoardId`, a copy is first added to that project.
     */
    removeUnsent: (payload: LooseRecord, holder: Holder) =>
      answered('drawing_document_delete_failed', async () => {
        const scoped = capture(payload);
        const documentId = assertDrawingDocumentId(payload.id);
        const boardId = textOf(payload.targetBoardId);
        const target = capture({ ...payload, documentSpace: PERSONAL_SPACE });
        const copyId = await inQueue(scoped, documentId, async () => {
          claims.assertNotHeldElsewhere(operationKey(scoped, documentId), holder);
          let id: string | null = null;
          if (boardId) {
            ({ id } = await scoped.repository.withDocument(documentId, ({ cloneDocument }) =>
              cloneDocument({ boardId, skipMissing: true }, { targetRootDir: target.repository.rootDir }),
            ));
            await sync?.afterLocalCreate(target, id, boardId).catch(logFailure);
          }
          assertCurrent(scoped);
          await scoped.repository.remove(documentId);
          return id;
        });
        return { copyId };
      }),

    serverStatus: (payload: LooseRecord) =>
      answered('drawing_document_server_status_failed', async () => {
        const scoped = capture(payload);
        return { status: await statusOf(scoped, textOf(payload.id)) };
      }),

    linkToServer: (payload: LooseRecord, holder: Holder) =>
      answered('drawing_document_server_link_failed', async () => {
        const scoped = capture(payload);
        const server = requireServer();
        const documentId = assertDrawingDocumentId(payload.id);
        claims.assertNotHeldElsewhere(operationKey(scoped, documentId), holder);
        const reply = await server.linkDocument(scoped, documentId);
        assertCurrent(scoped);
        assertDone(reply, 'drawing_document_server_link_failed');
        return { status: await statusOf(scoped, documentId) };
      }),

    claimEdit: (payload: LooseRecord, holder: Holder) =>
      answered('drawing_document_claim_failed', async () => {
        if (holder === null) throw codedError('drawing_document_holder_required');
        const documentId = assertDrawingDocumentId(payload.id);
        const scoped = capture(payload);
        const claim = { holderId: holder, token: tokenOf(payload) };
        const options = { keep: payload.keep === true, onlyIfFree: payload.onlyIfFree === true };
        claims.claim(operationKey(scoped, documentId), claim, options);
        inBackground(() => sync?.holdLease(scoped, documentId));
        return {};
      }),

    /**
     * Works without an account if no id is given, because a screen must be able to release its documents after a
     * sign-out.
     */
    releaseEdit: (payload: LooseRecord, holder: Holder) =>
      answered('drawing_document_release_failed', async () => {
        const key = payload.id ? operationKey(capture(payload), assertDrawingDocumentId(payload.id)) : undefined;
        if (holder !== null) claims.release({ holderId: holder, token: tokenOf(payload) }, key);
        return {};
      }),

    releaseHolder: (holder: number) => claims.releaseHolder(holder),

    /** Called before the program ends. */
    flush: async () => void (await sync?.flush()),

    /** Returns the window that edits the document, so that it can be brought to the front. */
    editHolderOf(payload: LooseRecord): Holder {
      try {
        return claims.holderOf(operationKey(capture(payload), assertDrawingDocumentId(payload.id)));
      } catch {
        return null; // The request names no valid document, so no window edits it.
      }
    },
  };

  function requireServer(): DrawingServerSync {
    if (!sync) throw codedError('markup_server_scope_unsupported');
    return sync;
  }

  async function statusOf(scoped: ScopedDrawingRepository, documentId: string): Promise<DrawingServerStatus> {
    return sync ? sync.serverStatus(scoped, documentId) : { documentId, state: 'unsupported' };
  }
}

function openBoardOf({ boardId }: LooseRecord): string | null {
  return typeof boardId === 'string' && boardId && boardId.length <= MAX_BOARD_ID_LENGTH ? boardId : null;
}

function listEntryOf(row: ServerOnlyDrawingDocument): DrawingDocumentListEntry {
  return { ...row, kind: 'blank-canvas', thumbnailUrl: null, recovered: false, unsaved: false };
}

async function answered<Fields extends object>(
  fallback: string,
  operation: () => Promise<Fields>,
): Promise<DrawingDocumentReply<Fields>> {
  try {
    return { ok: true, ...(await operation()) };
  } catch (error) {
    return { ok: false, error: errorTextForPage(error, fallback) };
  }
}

function assertDone<Fields>(reply: SyncReply<Fields>, fallback: string): asserts reply is { ok: true } & Fields {
  if (!reply.ok) throw codedError(reply.error || fallback);
}

/** Runs the task after the reply, which must not wait for the server. */
function inBackground(hook: () => unknown): void {
  setImmediate(() => void Promise.try(hook).catch(logFailure));
}

function logFailure(error: unknown): void {
  console.warn('[drawing] The server sync failed:', messageOf(error));
}

function newestFirst(first: string | null, second: string | null): number {
  if (first === second) return 0;
  return (first ?? '') < (second ?? '') ? 1 : -1;
}

function tokenOf({ editToken }: LooseRecord): string {
  return typeof editToken === 'string' ? editToken : '';
}

function operationKey({ operationPrefix }: ScopedDrawingRepository, documentId: string): string {
  return `${operationPrefix}:${documentId}`;
}

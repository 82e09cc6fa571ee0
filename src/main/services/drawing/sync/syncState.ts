/** What this computer knows of the server copy of each document, in a file beside the document. */
import { z } from 'zod';
import { createKeyedQueue } from '../../../../shared/async/keyedQueue.ts';
import { sha256Hex, wholeNumber } from '../../../../shared/records/shapes.ts';
import { createDurableFiles } from '../../../utils/durableFiles.ts';
import type { LocalFileStorage } from '../../storage/localFileStorageService.ts';
import { drawingDocumentDir } from '../drawingPaths.ts';

const SYNC_FILE = 'server-sync.json';

const revision = wholeNumber();
const pageHashes = z.record(z.string(), sha256Hex);

const syncedPage = z.union([
  z.object({ revision, hash: sha256Hex }),
  /** The server has deleted the page. */
  z.object({ revision, deleted: z.literal(true) }),
  /** The server has the page, and this computer has not fetched it yet. */
  z.object({ revision, hash: z.null(), pending: z.literal(true) }),
]);

const syncState = z.object({
  schemaVersion: z.literal(1),
  documentId: z.string(),
  /** The board that the server copy belongs to. */
  boardId: z.string().nullable(),
  /** True: the server copy counts, and local saves are sent. False: the server refused the document. */
  linked: z.boolean(),
  /** The revision that the local copy last agreed with; null until the server copy exists. */
  serverRevision: revision.nullable(),
  /** What the server holds of each page; the master page under "master". */
  pages: z.record(z.string(), syncedPage),
  manifestHash: sha256Hex.nullable(),
  /** Asset ids by the name of the picture file, so that a file is hashed only once. */
  mediaHashes: z.record(z.string(), sha256Hex),
  /** The pictures that the server keeps for the document, sorted. */
  syncedMedia: z.array(z.string()).nullable(),
  /** Local changes exist that the server lacks. */
  dirty: z.boolean(),
  mediaIssue: z.string().nullish(),
  /** When the team refused a picture, by asset id. */
  refusedMedia: z.record(z.string(), z.number()).nullish(),
  /** Why the document was unlinked. */
  refusedError: z.string().optional(),
  /**
   * Content hashes of saves that were sent and not answered. If the server turns out to have one of them, it has moved on by
   * our own hand, and edits made since then are no conflict.
   */
  unanswered: z.array(sha256Hex).optional(),
  /**
   * Written before server content replaces local files. After a crash in the middle, the pages that came from the server
   * and those that are safe in the conflict copy are not taken for local edits.
   */
  replacing: z
    .object({
      incoming: pageHashes,
      copy: z.object({ id: z.string(), title: z.string(), manifestHash: sha256Hex, pages: pageHashes }).nullable(),
    })
    .optional(),
});

export type SyncedPage = z.output<typeof syncedPage>;
export type DrawingServerSyncState = z.output<typeof syncState>;

/** Whether the document has a server copy that this computer has agreed with. */
export function isSynced(state: DrawingServerSyncState | null): state is DrawingServerSyncState {
  return state?.linked === true && state.serverRevision !== null;
}

export function freshState(documentId: string, boardId: string | null): DrawingServerSyncState {
  return {
    schemaVersion: 1,
    documentId,
    boardId,
    linked: true,
    serverRevision: null,
    pages: {},
    manifestHash: null,
    mediaHashes: {},
    syncedMedia: null,
    dirty: true,
  };
}

export function isPending(page: SyncedPage | undefined): boolean {
  return page !== undefined && 'pending' in page;
}

/** The hash of the content that both sides last agreed on; null for a page that one of them lacks. */
export function syncedHash(page: SyncedPage | undefined): string | null {
  return page && 'hash' in page ? page.hash : null;
}

export function createSyncStates(files: LocalFileStorage) {
  const durable = createDurableFiles(files);
  const changes = createKeyedQueue();

  function pathOf(rootDir: string, documentId: string): string {
    return files.join(drawingDocumentDir(documentId, rootDir), SYNC_FILE);
  }

  /** Null when there is none, and for one that cannot be read: the document then counts as never linked. */
  async function read(rootDir: string, documentId: string): Promise<DrawingServerSyncState | null> {
    const { data } = syncState.safeParse(await files.readJson(pathOf(rootDir, documentId)));
    return data?.documentId === documentId ? data : null;
  }

  /**
   * Writes what the change answers. Changes of one document run one after another. The folder is never created: a late
   * change would bring back the folder of a deleted document.
   */
  function update(
    rootDir: string,
    documentId: string,
    change: (state: DrawingServerSyncState | null) => DrawingServerSyncState | null,
  ): Promise<DrawingServerSyncState | null> {
    return changes.run(`${rootDir}:${documentId}`, async () => {
      const state = await read(rootDir, documentId);
      const changed = change(state);
      if (!changed || changed === state) return state;
      await durable.replace(pathOf(rootDir, documentId), JSON.stringify(changed));
      return changed;
    });
  }

  /** Leaves a document alone that was unlinked or deleted meanwhile. */
  function updateLinked(
    rootDir: string,
    documentId: string,
    change: (state: DrawingServerSyncState) => Partial<DrawingServerSyncState>,
  ): Promise<DrawingServerSyncState | null> {
    return update(rootDir, documentId, (state) => (state?.linked ? { ...state, ...change(state) } : null));
  }

  return { read, update, updateLinked };
}

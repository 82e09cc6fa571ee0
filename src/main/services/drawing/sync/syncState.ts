/** Stores what this computer knows about the server copy of each document, in a file next to the document. */

import { z } from 'zod';
import { createKeyedQueue } from '../../../../shared/async/keyedQueue.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { sha256Hex, wholeNumber } from '../../../../shared/records/shapes.ts';
import { readJsonIfSound } from '../../../utils/damagedFiles.ts';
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
  /** The server has the page, but this computer has not downloaded it yet. */
  z.object({ revision, hash: z.null(), pending: z.literal(true) }),
]);

const syncState = z.object({
  schemaVersion: z.literal(1),
  documentId: z.string(),
  /** The board to which the server copy belongs. */
  boardId: z.string().nullable(),
  /** True if the document is synchronized, false if the server refused it. */
  linked: z.boolean(),
  /** The last synchronized revision; null until the server copy exists. */
  serverRevision: revision.nullable(),
  /** What the server has of each page. The master page is stored as "master". */
  pages: z.record(z.string(), syncedPage),
  manifestHash: sha256Hex.nullable(),
  /** Asset ids by the name of the image file, so that a file is hashed only once. */
  mediaHashes: z.record(z.string(), sha256Hex),
  /** The images that the server keeps for the document, sorted. */
  syncedMedia: z.array(z.string()).nullable(),
  /** True if there are local changes that the server lacks. */
  dirty: z.boolean(),
  mediaIssue: z.string().nullish(),
  /** The times at which the team refused images, by asset id. */
  refusedMedia: z.record(z.string(), z.number()).nullish(),
  /** Why the document was unlinked. */
  refusedError: z.string().optional(),
  /**
   * True if somebody has deleted the server copy, and this computer has had no edits of its own since. Lists don't show
   * the document then. States of earlier versions lack this, so their documents are still listed.
   */
  unchangedSinceDeletion: z.boolean().optional(),
  /**
   * Content hashes of saves that were sent but not answered. If the server has one of them, its new version is our own,
   * and later edits are no conflict.
   */
  unanswered: z.array(sha256Hex).optional(),
  /**
   * Written before server content replaces local files. After a crash, pages from the server and pages that are saved
   * in the conflict copy are then not mistaken for local edits.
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

/** Returns whether the document has a server copy with which this computer has synchronized. */
export function isSynced(state: DrawingServerSyncState | null): state is DrawingServerSyncState {
  return state?.linked === true && state.serverRevision !== null;
}

export function freshState(documentId: string, boardId: ProjectId | null): DrawingServerSyncState {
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

/** Returns the hash of the last synchronized content, or null if the page is missing on one side. */
export function syncedHash(page: SyncedPage | undefined): string | null {
  return page && 'hash' in page ? page.hash : null;
}

export function createSyncStates(files: LocalFileStorage) {
  const durable = createDurableFiles(files);
  const changes = createKeyedQueue();

  function pathOf(rootDir: string, documentId: string): string {
    return files.join(drawingDocumentDir(documentId, rootDir), SYNC_FILE);
  }

  /**
   * Returns null if the state is missing or damaged. The document then counts as never linked. Throws if the file can't be
   * read at the moment, because local changes would not be sent, or the state would be replaced with a new one.
   */
  async function read(rootDir: string, documentId: string): Promise<DrawingServerSyncState | null> {
    const { data } = syncState.safeParse(await readJsonIfSound(pathOf(rootDir, documentId), files));
    return data?.documentId === documentId ? data : null;
  }

  /**
   * Writes the fields that the change returns. Changes of one document run one after another. The folder is never
   * created, because a late change would create the folder of a deleted document again.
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

  /** Does nothing if the document was unlinked or deleted meanwhile. */
  function updateLinked(
    rootDir: string,
    documentId: string,
    change: (state: DrawingServerSyncState) => Partial<DrawingServerSyncState>,
  ): Promise<DrawingServerSyncState | null> {
    return update(rootDir, documentId, (state) => (state?.linked ? { ...state, ...change(state) } : null));
  }

  return { read, update, updateLinked };
}

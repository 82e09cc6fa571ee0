/**
 * Saves unsynced edits of shared boards on this computer, and the last known document of each board. After a crash or an
 * offline session, the edits are merged with those of others when the board is opened again.
 */

import type { BoardContent } from '../../../shared/board/model.ts';
import type { CollaborationScope } from '../../../shared/channels/boardCollaboration.ts';
import type { BoardId, ProjectId } from '../../../shared/ids.ts';
import { answerOf, cleanUpWhenFull, createLocalDatabase } from '../../platform/localDatabase.ts';

export interface LivePlace {
  userId: string;
  boardId: ProjectId;
  canvasId: BoardId;
}

export interface UnsentEdit {
  operationId: string;
  /** The edit can only be applied to this document. */
  documentId: string;
  update: Uint8Array;
  isAcknowledged?: true;
}

type StagedEdit = UnsentEdit & { stagedAt: number };

export interface LiveDocument {
  state: Uint8Array;
  /** The last known access rights. */
  scope: CollaborationScope;
  /** The server's last known content, if `state` has unsynced edits; otherwise null. */
  stored: BoardContent | null;
  /** For messages after the project is gone from the list. Missing in documents of earlier releases. */
  projectName?: string | undefined;
  /** When it was saved. Missing in documents of earlier releases. */
  keptAt?: number;
}

export interface UnsentEdits {
  /** Resolves when the edit is on the disk. */
  stage(edit: UnsentEdit): Promise<void>;
  /** In the order in which they were made. */
  pending(): Promise<UnsentEdit[]>;
  /** Marks edits that the server has received. They stay until `confirm`, because it may not have stored them yet. */
  acknowledge(operationIds: readonly string[]): Promise<void>;
  confirm(operationIds: readonly string[]): Promise<void>;
  keepDocument(document: LiveDocument): Promise<void>;
  readDocument(): Promise<LiveDocument | null>;
  removeDocument(): Promise<void>;
}

const database = createLocalDatabase('tarvexbrd-shared-boards', (created) => {
  created.createObjectStore('edits');
  created.createObjectStore('documents');
});

/** Edits stay here for some seconds after they were sent. */
const SENT_WITHIN_MS = 30_000;
/** Beyond the first number, the documents that were saved first are deleted until the second one is reached. */
const [MOST_DOCUMENTS, KEPT_DOCUMENTS] = [50, 40];

/** Lists the boards of the account that have edits on this computer. The server may already have received some of them. */
export async function listEditedBoards(userId: string): Promise<LivePlace[]> {
  const account = IDBKeyRange.bound([userId], [userId, []]);
  const keys = await database.read(['edits'], (edits) => answerOf(edits.getAllKeys(account)));
  const canvases = new Map((keys as [string, string, string][]).map(([, boardId, canvasId]) => [canvasId, boardId]));
  return [...canvases].map(([canvasId, boardId]) => ({ userId, boardId, canvasId }));
}

/**
 * Deletes the edits of an account, of a project, or of one of its boards, after the user has saved them elsewhere or
 * discarded them.
 */
export function removeUnsentEdits(
  userId: string,
  boardId: ProjectId | null = null,
  canvasId: BoardId | null = null,
): Promise<void> {
  const place = [userId, boardId, canvasId].filter((id) => id !== null);
  return database.write(['edits', 'documents'], (edits, documents) => {
    edits.delete(IDBKeyRange.bound(place, [...place, []]));
    documents.delete(IDBKeyRange.bound(place, [...place, []]));
  });
}

/** Deletes the documents of all boards without edits. They can be read from the server again. */
export function removeSyncedDocuments(): Promise<void> {
  return database.writeOnce(['edits', 'documents'], (edits, documents) => removeOldest(edits, documents, 0));
}

cleanUpWhenFull(removeSyncedDocuments);

/** Keeps this many documents, and those of boards with edits: such edits can only be applied to their document. */
function removeOldest(edits: IDBObjectStore, documents: IDBObjectStore, kept: number): void {
  edits.getAllKeys().onsuccess = ({ target: keysRequest }) => {
    const keys = (keysRequest as IDBRequest<string[][]>).result;
    const edited = new Set(keys.map((key) => String(key.slice(0, 3))));
    const synced: { key: IDBValidKey; keptAt: number }[] = [];
    documents.openCursor().onsuccess = ({ target }) => {
      const cursor = (target as IDBRequest<IDBCursorWithValue | null>).result;
      if (cursor) {
        // Earlier releases didn't store the time.
        if (!edited.has(String(cursor.key))) synced.push({ key: cursor.key, keptAt: cursor.value.keptAt ?? 0 });
        cursor.continue();
        return;
      }
      for (const { key } of synced.sort((a, b) => b.keptAt - a.keptAt).slice(kept)) documents.delete(key);
    };
  };
}

export type ListedEdit = LivePlace & Pick<UnsentEdit, 'operationId' | 'isAcknowledged'>;

/** Lists the edits of all boards of the account, without the newest ones, which may be on their way to the server. */
export async function listUnsentEdits(userId: string): Promise<ListedEdit[]> {
  const account = IDBKeyRange.bound([userId], [userId, []]);
  const [keys, edits] = await database.read(['edits'], (store) =>
    Promise.all([answerOf(store.getAllKeys(account)), answerOf<StagedEdit[]>(store.getAll(account))]),
  );
  return (keys as [string, string, string, string][])
    .map(([, boardId, canvasId, operationId], index) => ({ userId, boardId, canvasId, operationId, ...edits[index] }))
    .filter(({ stagedAt = 0 }) => Math.abs(Date.now() - stagedAt) > SENT_WITHIN_MS);
}

export function createUnsentEdits({ userId, boardId, canvasId }: LivePlace, projectName?: () => string): UnsentEdits {
  const place = [userId, boardId, canvasId];
  return {
    stage: (edit) =>
      database.write(['edits'], (edits) => edits.put({ ...edit, stagedAt: Date.now() }, [...place, edit.operationId])),
    async pending() {
      const held = await database.read(['edits'], (edits) =>
        answerOf<StagedEdit[]>(edits.getAll(IDBKeyRange.bound(place, [...place, []]))),
      );
      return held.sort((a, b) => a.stagedAt - b.stagedAt);
    },
    acknowledge: (operationIds) =>
      database.write(['edits'], (edits) => {
        for (const operationId of operationIds) {
          const key = [...place, operationId];
          edits.get(key).onsuccess = ({ target }) => {
            const edit = (target as IDBRequest<UnsentEdit | undefined>).result;
            if (edit) edits.put({ ...edit, isAcknowledged: true }, key);
          };
        }
      }),
    confirm: (operationIds) =>
      database.write(['edits'], (edits) => {
        for (const operationId of operationIds) edits.delete([...place, operationId]);
      }),
    keepDocument: (document) =>
      database.write(['edits', 'documents'], (edits, documents) => {
        documents.put({ ...document, projectName: projectName?.(), keptAt: Date.now() }, place);
        documents.count().onsuccess = ({ target }) => {
          if ((target as IDBRequest<number>).result > MOST_DOCUMENTS) removeOldest(edits, documents, KEPT_DOCUMENTS);
        };
      }),
    readDocument: () =>
      database.read(
        ['documents'],
        async (documents) => (await answerOf<LiveDocument | undefined>(documents.get(place))) ?? null,
      ),
    removeDocument: () => database.write(['documents'], (documents) => documents.delete(place)),
  };
}

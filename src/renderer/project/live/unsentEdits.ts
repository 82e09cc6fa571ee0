/**
 * Edits of shared boards that the server has not stored yet, and the last document of each board. They outlive the window
 * and the program; edits meet what others did meanwhile when the board is opened again.
 */
import type { BoardContent } from '../../../shared/board/model.ts';
import type { CollaborationScope } from '../../../shared/channels/boardCollaboration.ts';

export interface LivePlace {
  userId: string;
  boardId: string;
  canvasId: string;
}

export interface UnsentEdit {
  operationId: string;
  /** Another document than the one of today can't take it. */
  documentId: string;
  update: Uint8Array;
}

export interface LiveDocument {
  state: Uint8Array;
  /** As the server let the account in last. */
  scope: CollaborationScope;
  /** As the server had it, while it lacks edits that are in the state; null when it had them all. */
  stored: BoardContent | null;
}

export interface UnsentEdits {
  /** Resolves when the edit has reached the disk. */
  stage(edit: UnsentEdit): Promise<void>;
  /** In the order in which they were made. */
  pending(): Promise<UnsentEdit[]>;
  confirm(operationIds: readonly string[]): Promise<void>;
  keepDocument(document: LiveDocument): Promise<void>;
  readDocument(): Promise<LiveDocument | null>;
}

const DATABASE = 'tarvexbrd-shared-boards';

export function createUnsentEdits({ userId, boardId, canvasId }: LivePlace): UnsentEdits {
  const place = [userId, boardId, canvasId];

  async function write(store: 'edits' | 'documents', work: (store: IDBObjectStore) => void): Promise<void> {
    const transaction = (await openOnce()).transaction(store, 'readwrite', { durability: 'strict' });
    work(transaction.objectStore(store));
    await new Promise<void>((resolve, reject) => {
      transaction.oncomplete = () => resolve();
      transaction.onabort = () => reject(transaction.error);
    });
  }

  return {
    stage: (edit) =>
      write('edits', (edits) => edits.put({ ...edit, stagedAt: Date.now() }, [...place, edit.operationId])),
    async pending() {
      const edits = (await openOnce()).transaction('edits').objectStore('edits');
      const held = await answerOf<(UnsentEdit & { stagedAt: number })[]>(
        edits.getAll(IDBKeyRange.bound(place, [...place, []])),
      );
      return held.sort((a, b) => a.stagedAt - b.stagedAt);
    },
    confirm: (operationIds) =>
      write('edits', (edits) => {
        for (const operationId of operationIds) edits.delete([...place, operationId]);
      }),
    keepDocument: (document) => write('documents', (documents) => documents.put(document, place)),
    async readDocument() {
      const documents = (await openOnce()).transaction('documents').objectStore('documents');
      return (await answerOf<LiveDocument | undefined>(documents.get(place))) ?? null;
    },
  };
}

let opening: Promise<IDBDatabase> | null = null;

function openOnce(): Promise<IDBDatabase> {
  const request = () => {
    const asked = indexedDB.open(DATABASE, 1);
    asked.onupgradeneeded = () => {
      asked.result.createObjectStore('edits');
      asked.result.createObjectStore('documents');
    };
    return answerOf(asked);
  };
  opening ??= request().catch((error) => {
    opening = null;
    throw error;
  });
  return opening;
}

function answerOf<Answer>(request: IDBRequest<Answer>): Promise<Answer> {
  return new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });
}

/**
 * Edits of shared boards that the server has not stored yet, and the last document of each board. They outlive the window
 * and the program; edits meet what others did meanwhile when the board is opened again.
 */
import type { BoardContent } from '../../../shared/board/model.ts';
import type { CollaborationScope } from '../../../shared/channels/boardCollaboration.ts';
import { answerOf, createLocalDatabase } from '../../platform/localDatabase.ts';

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

const database = createLocalDatabase('tarvexbrd-shared-boards', (created) => {
  created.createObjectStore('edits');
  created.createObjectStore('documents');
});

export function createUnsentEdits({ userId, boardId, canvasId }: LivePlace): UnsentEdits {
  const place = [userId, boardId, canvasId];
  return {
    stage: (edit) =>
      database.write(['edits'], (edits) => edits.put({ ...edit, stagedAt: Date.now() }, [...place, edit.operationId])),
    async pending() {
      const held = await database.read(['edits'], (edits) =>
        answerOf<(UnsentEdit & { stagedAt: number })[]>(edits.getAll(IDBKeyRange.bound(place, [...place, []]))),
      );
      return held.sort((a, b) => a.stagedAt - b.stagedAt);
    },
    confirm: (operationIds) =>
      database.write(['edits'], (edits) => {
        for (const operationId of operationIds) edits.delete([...place, operationId]);
      }),
    keepDocument: (document) => database.write(['documents'], (documents) => documents.put(document, place)),
    readDocument: () =>
      database.read(
        ['documents'],
        async (documents) => (await answerOf<LiveDocument | undefined>(documents.get(place))) ?? null,
      ),
  };
}

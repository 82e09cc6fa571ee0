/**
 * Saves unsynced edits of shared boards on this computer, and the last known document of each board. After a crash or an
 * offline session, the edits are merged with those of others when the board is opened again.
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
  /** The edit can only be applied to this document. */
  documentId: string;
  update: Uint8Array;
}

export interface LiveDocument {
  state: Uint8Array;
  /** The last known access rights. */
  scope: CollaborationScope;
  /** The server's last known content, if `state` has unsynced edits; otherwise null. */
  stored: BoardContent | null;
}

export interface UnsentEdits {
  /** Resolves when the edit is on the disk. */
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

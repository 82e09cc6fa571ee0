/**
 * Saves unsynced edits of shared boards on this computer, and the last known document of each board. After a crash or an
 * offline session, the edits are merged with those of others when the board is opened again.
 */

import type { BoardContent } from '../../../shared/board/model.ts';
import type { CollaborationScope } from '../../../shared/channels/boardCollaboration.ts';
import type { BoardId, ProjectId } from '../../../shared/ids.ts';
import { answerOf, createLocalDatabase } from '../../platform/localDatabase.ts';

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
}

export interface LiveDocument {
  state: Uint8Array;
  /** The last known access rights. */
  scope: CollaborationScope;
  /** The server's last known content, if `state` has unsynced edits; otherwise null. */
  stored: BoardContent | null;
  /** For messages after the project is gone from the list. Missing in documents of earlier releases. */
  projectName?: string | undefined;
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

/** Edits stay here for some seconds after they were sent. */
const SENT_WITHIN_MS = 30_000;

/** Lists the boards of the account that have edits on this computer. The server may already have received some of them. */
export async function listEditedBoards(userId: string): Promise<LivePlace[]> {
  const account = IDBKeyRange.bound([userId], [userId, []]);
  const keys = await database.read(['edits'], (edits) => answerOf(edits.getAllKeys(account)));
  const canvases = new Map((keys as [string, string, string][]).map(([, boardId, canvasId]) => [canvasId, boardId]));
  return [...canvases].map(([canvasId, boardId]) => ({ userId, boardId, canvasId }));
}

/** Deletes the edits of a project, or of one of its boards, after the user has saved them elsewhere or discarded them. */
export function removeUnsentEdits(userId: string, boardId: ProjectId, canvasId: BoardId | null = null): Promise<void> {
  const place = [userId, boardId, ...(canvasId ? [canvasId] : [])];
  return database.write(['edits', 'documents'], (edits, documents) => {
    edits.delete(IDBKeyRange.bound(place, [...place, []]));
    documents.delete(IDBKeyRange.bound(place, [...place, []]));
  });
}

/** Lists the edits of all boards of the account that the server does not have. */
export async function listUnsentEdits(userId: string): Promise<(LivePlace & { operationId: string })[]> {
  const account = IDBKeyRange.bound([userId], [userId, []]);
  const [keys, edits] = await database.read(['edits'], (store) =>
    Promise.all([answerOf(store.getAllKeys(account)), answerOf<{ stagedAt: number }[]>(store.getAll(account))]),
  );
  return (keys as [string, string, string, string][])
    .filter((_, index) => Math.abs(Date.now() - (edits[index]?.stagedAt ?? 0)) > SENT_WITHIN_MS)
    .map(([, boardId, canvasId, operationId]) => ({ userId, boardId, canvasId, operationId }));
}

export function createUnsentEdits({ userId, boardId, canvasId }: LivePlace, projectName?: () => string): UnsentEdits {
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
    keepDocument: (document) =>
      database.write(['documents'], (documents) => documents.put({ ...document, projectName: projectName?.() }, place)),
    readDocument: () =>
      database.read(
        ['documents'],
        async (documents) => (await answerOf<LiveDocument | undefined>(documents.get(place))) ?? null,
      ),
  };
}

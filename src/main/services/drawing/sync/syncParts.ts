/** What all parts of the server sync share: local files under the right locks, the server, the states of documents. */
import { createKeyedQueue } from '../../../../shared/async/keyedQueue.ts';
import type { LockedDrawingDocument } from '../repositoryContract.ts';
import type { DrawingServerSyncOptions, ScopedDrawingRepository } from '../syncContract.ts';
import { createDocumentStatuses } from './documentStatuses.ts';
import { createLocalContentReader } from './localContent.ts';
import { createServerCalls, type ServerCallOptions } from './serverCalls.ts';
import { createSyncStates } from './syncState.ts';

export type SyncParts = ReturnType<typeof createSyncParts>;

export interface SyncPartsOptions extends DrawingServerSyncOptions, ServerCallOptions {
  sessionId: string;
}

export function createSyncParts({ localFiles, runExclusive, notify, sessionId, ...server }: SyncPartsOptions) {
  const serverTasks = createKeyedQueue();
  const writeCounts = new Map<string, number>();
  /** Rises with every local write: what was read before one is not the newest content. */
  const writesOf = (documentId: string) => writeCounts.get(documentId) ?? 0;

  return {
    sessionId,
    files: localFiles,
    states: createSyncStates(localFiles),
    statuses: createDocumentStatuses(notify),
    calls: createServerCalls(server),
    readLocalContent: createLocalContentReader(localFiles, writesOf),

    /** Whatever talks to the server about one document goes one after another. */
    queued<Result>(scoped: ScopedDrawingRepository, documentId: string, task: () => Promise<Result>): Promise<Result> {
      return serverTasks.run(`${scoped.operationPrefix}:${documentId}`, task);
    },

    /** For local files: inside `queued`, or outside of both. */
    locked<Result>(
      scoped: ScopedDrawingRepository,
      documentId: string,
      task: (document: LockedDrawingDocument) => Promise<Result>,
    ): Promise<Result> {
      return runExclusive(scoped, documentId, () => scoped.repository.withDocument(documentId, task));
    },

    writesOf,
    countWrite: (documentId: string) => void writeCounts.set(documentId, writesOf(documentId) + 1),
  };
}

/** Documents of any other record stay on this computer. */
export function isEligible({ repository, scope }: ScopedDrawingRepository): boolean {
  return Boolean(repository.rootDir && scope && (scope.space.kind === 'personal' || scope.space.boardId));
}

export function isTeam({ scope }: ScopedDrawingRepository): boolean {
  return scope?.space.kind === 'team';
}

/** The board that a document belongs to on the server. A personal document that was made outside of a board has none. */
export function boardOf({ scope }: ScopedDrawingRepository, manifestBoardId: string | null): string | null {
  return (scope?.space.kind === 'team' ? scope.space.boardId : manifestBoardId) || null;
}

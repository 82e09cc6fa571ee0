/**
 * Shared by all modules of the server sync: access to local files with the right locks, the server calls, and the sync
 * states.
 */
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
  /** Increases with every local write. Content that was read at a lower count is outdated. */
  const writesOf = (documentId: string) => writeCounts.get(documentId) ?? 0;

  return {
    sessionId,
    files: localFiles,
    states: createSyncStates(localFiles),
    statuses: createDocumentStatuses(notify),
    calls: createServerCalls(server),
    readLocalContent: createLocalContentReader(localFiles, writesOf),

    /** Runs all server operations of one document one after another. */
    queued<Result>(scoped: ScopedDrawingRepository, documentId: string, task: () => Promise<Result>): Promise<Result> {
      return serverTasks.run(`${scoped.operationPrefix}:${documentId}`, task);
    },

    /**
     * Runs a task with exclusive access to the local files. Call it inside `queued` or outside of both, never the other
     * way round.
     */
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

/** Returns whether documents of this account and space can be synchronized. */
export function isEligible({ repository, scope }: ScopedDrawingRepository): boolean {
  return Boolean(repository.rootDir && scope && (scope.space.kind === 'personal' || scope.space.boardId));
}

export function isTeam({ scope }: ScopedDrawingRepository): boolean {
  return scope?.space.kind === 'team';
}

/**
 * Returns the board to which a document belongs on the server, or null for a personal document that was created outside
 * a board.
 */
export function boardOf({ scope }: ScopedDrawingRepository, manifestBoardId: string | null): string | null {
  return (scope?.space.kind === 'team' ? scope.space.boardId : manifestBoardId) || null;
}

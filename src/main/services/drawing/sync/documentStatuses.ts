/** Remembers the last known server state of each document, and sends every change to all windows. */
import type { DrawingServerState, DrawingServerStatus } from '../../../../shared/drawing/serverStatus.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { errorCode } from './syncCodes.ts';
import type { DrawingServerSyncState } from './syncState.ts';

type StatusFields = Omit<DrawingServerStatus, 'documentId'>;
/**
 * The three fields are set together, so a window that learns of a copy also gets its title. The
 * board can still be null.
 */
type ConflictFields = Required<
  Pick<DrawingServerStatus, 'conflictCopyId' | 'conflictCopyTitle' | 'conflictCopyBoardId'>
>;

/**
 * Keeps two maps: the last status of a document, and the fields of its conflict copy. `set` merges
 * them, stores the result and then notifies, so a listener that calls `get` sees the new status
 * already.
 */
export function createDocumentStatuses(notify: (status: DrawingServerStatus) => void) {
  const statuses = new Map<string, DrawingServerStatus>();
  const conflicts = new Map<string, ConflictFields>();

  function set(documentId: string, fields: StatusFields): void {
    // The status fields come last, so they win over remembered conflict fields of the same name.
    const status = { documentId, ...conflicts.get(documentId), ...fields };
    statuses.set(documentId, status);
    notify(status);
  }

  return {
    set,
    setOffline: (documentId: string, failure: unknown) =>
      set(documentId, { state: 'offline', error: errorCode(failure) }),
    setSynced: (documentId: string, state: DrawingServerSyncState | null) => set(documentId, syncedStatus(state)),
    get: (documentId: string) => statuses.get(documentId),
    // A document without a status matches no state, so the answer is false.
    isShown: (documentId: string, ...states: DrawingServerState[]) =>
      states.some((state) => state === statuses.get(documentId)?.state),
    // Forgets the status but not the conflict fields; the next status of this document contains
    // them again.
    forget: (documentId: string) => void statuses.delete(documentId),
    /** These fields are added to every later status of the document, until `forgetConflict`. */
    setConflict: (documentId: string, copy: { id: string; title: string }, boardId: ProjectId | null) =>
      void conflicts.set(documentId, {
        conflictCopyId: copy.id,
        conflictCopyTitle: copy.title,
        conflictCopyBoardId: boardId,
      }),
    conflictOf: (documentId: string) => conflicts.get(documentId),
    forgetConflict: (documentId: string) => void conflicts.delete(documentId),
  };
}

/**
 * Omits `mediaIssue` entirely when there is none, or when there is no sync state.
 */
export function syncedStatus(state: DrawingServerSyncState | null): StatusFields {
  return { state: 'synced', ...(state?.mediaIssue && { mediaIssue: state.mediaIssue }) };
}

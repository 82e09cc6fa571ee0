/** The sync state of a drawing document that is shown in the windows. */
import type { ProjectId } from '../ids.ts';

export type DrawingServerState =
  /** The document can't be stored on the server. */
  | 'unsupported'
  /** The document exists only on this computer. */
  | 'local'
  | 'pending'
  | 'syncing'
  | 'synced'
  | 'offline'
  /** Somebody else is editing the document. */
  | 'locked'
  | 'readonly'
  | 'error';

export interface DrawingLockHolder {
  displayName: string | null;
  email: string | null;
}

export interface DrawingServerStatus {
  documentId: string;
  state: DrawingServerState;
  /** The error code that caused "offline", "error" or "local". */
  error?: string;
  /** Set for "locked". Null if the server didn't return the person. */
  holder?: DrawingLockHolder | null;
  /** The server has a newer version, so the window has to reload the document. */
  reload?: true;
  /** Set if the document was synced but one of its images wasn't. */
  mediaIssue?: string;
  /** The id of a copy with the local changes, which was created because of a conflict with the server. */
  conflictCopyId?: string;
  conflictCopyTitle?: string;
  conflictCopyBoardId?: ProjectId | null;
}

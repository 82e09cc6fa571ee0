/** What the windows learn of the server copy of a drawing document. */

export type DrawingServerState =
  /** The document can have no server copy. */
  | 'unsupported'
  /** The document is on this computer only. */
  | 'local'
  | 'pending'
  | 'syncing'
  | 'synced'
  | 'offline'
  /** Somebody else edits the document. */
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
  /** The code that caused "offline", "error", or "local" after a refusal. */
  error?: string;
  /** With "locked"; null when the server named nobody. */
  holder?: DrawingLockHolder | null;
  /** The server copy moved on: the window that shows the document must open it again. */
  reload?: true;
  /** A picture did not reach the server, although the document did. */
  mediaIssue?: string;
  /** The document that now holds the local edits that lost against the server's. */
  conflictCopyId?: string;
  conflictCopyTitle?: string;
}

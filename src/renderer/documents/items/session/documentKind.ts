/**
 * The contract between the editing session and the kinds of documents (pages, sheets and slides), and the state that
 * their screens show.
 */
import type { PageEditorProfile } from '../../../../shared/channels/pages.ts';

export type Refusal = { success: false; error: string };

export interface StoredDocument<Content> {
  /** Increases with every save of the content. */
  revision: number;
  title: string;
  content: Content;
}

export interface LeaseStatus {
  locked: boolean;
  /** The lease belongs to this account, on another computer or in a program that was killed. */
  heldByCurrentUser: boolean;
  holderProfile?: PageEditorProfile | null;
}

/** The calls to the server. None of them throws. */
export interface DocumentKind<Content> {
  read(id: string): Promise<{ success: true; document: StoredDocument<Content> } | Refusal>;
  /** `revision` in a refusal is the one that the server has now. */
  save(
    id: string,
    content: Content,
    revision: number,
  ): Promise<{ success: true; revision: number } | (Refusal & { revision?: number })>;
  rename(id: string, title: string): Promise<{ success: true } | Refusal>;
  renewLease(id: string): Promise<{ success: boolean; error: string | null }>;
  readLease(id: string): Promise<({ success: true } & LeaseStatus) | Refusal>;
  /** A cheap request, sent every few seconds while the user only reads the document. */
  hasNewerRevision(id: string, revision: number): Promise<boolean>;
  /** Completes the content of a closed document, for example with results that its editor had not calculated yet. */
  completeContent?(content: Content): Promise<Content>;
  fingerprint(content: Content): string;
  /** Returns null if a draft of this computer cannot be used. */
  parseContent(value: unknown): Content | null;
  errors: {
    leaseLost: string;
    locked: string;
    conflict: string;
    /** The document was deleted, or the account has lost access. */
    notFound: string;
    /** Errors for which a retry does not help. */
    final: readonly string[];
    /** The content can only be saved after the user has removed a part of it. */
    tooLarge?: string;
  };
}

/**
 * "idle": the first edit takes the lease. "locked": somebody else has it, or this account elsewhere. "view-only": the user
 * has finished editing, or may not edit.
 */
export type EditLeaseStatus = 'idle' | 'acquiring' | 'editing' | 'locked' | 'view-only';

/** "waiting": the changes are on this computer and will be sent again. "conflict": the user has to choose. */
export type ContentSaveStatus = 'idle' | 'saving' | 'saved' | 'waiting' | 'conflict';

export interface EditLeaseHolder extends PageEditorProfile {
  heldByCurrentUser: boolean;
}

export interface SessionState {
  detailLoading: boolean;
  /** Why the document could not be read. */
  detailError: string | null;
  saving: boolean;
  contentSaveStatus: ContentSaveStatus;
  contentSaveError: string | null;
  /** Neither the server nor the storage of this computer has the last changes. */
  isUnkept: boolean;
  /** A title that the server does not have yet. */
  unsentTitle: string | null;
  editLeaseStatus: EditLeaseStatus;
  editLeaseError: string | null;
  editLeaseHolder: EditLeaseHolder | null;
  /** The lease was released because nothing had changed for a while; the next edit takes it again. */
  idleCloseNotice: string | null;
}

/**
 * Returns whether the user can edit the document. If somebody else has started first, the server's answer can take seconds, and
 * everything that the user types until they notice would be lost. So a document with unsent changes stays editable, and the
 * user can save their own version as a copy.
 */
export function isDocumentEditable({ editLeaseStatus, editLeaseError, contentSaveStatus }: SessionState): boolean {
  // The first edit takes the lease.
  if (['idle', 'acquiring', 'editing'].includes(editLeaseStatus)) return true;
  const isRefused = editLeaseStatus === 'locked' || editLeaseError !== null;
  return isRefused && ['saving', 'waiting', 'conflict'].includes(contentSaveStatus);
}

export const CLOSED_SESSION: SessionState = {
  detailLoading: false,
  detailError: null,
  saving: false,
  contentSaveStatus: 'idle',
  contentSaveError: null,
  isUnkept: false,
  unsentTitle: null,
  editLeaseStatus: 'idle',
  editLeaseError: null,
  editLeaseHolder: null,
  idleCloseNotice: null,
};

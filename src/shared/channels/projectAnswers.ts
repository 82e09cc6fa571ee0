/** The responses of the project service: either the result or an error code. */

import type { FolderId, ProjectId } from '../ids.ts';

/** The source of the data, or what prevented the request. */
export type ProjectAnswerSource =
  | 'account-mismatch'
  | 'auth-unavailable'
  | 'remote-unavailable'
  | 'remote-error'
  | 'remote'
  | 'supabase'
  | 'supabase-error'
  | 'supabase-receipt-error'
  /** The server couldn't be reached, so only the copy on this computer was changed. The next list reverts that. */
  | 'sqlite-fallback'
  | 'sqlite-local'
  /** The server has no such row, and the copy on this computer was deleted. */
  | 'sqlite-local-only'
  | 'personal-trash'
  | 'validation';

export interface ProjectRefusal {
  success: false;
  /** A code, or the message of the back end. */
  error: string;
  source?: ProjectAnswerSource;
  /** The error code of the back end. */
  code?: string | null;
}

export interface ProjectSuccess {
  success: true;
  source?: ProjectAnswerSource;
  /** The reason why the server wasn't involved. */
  reason?: string | null;
}

export type ProjectOperationResult<Done extends object = object> = (ProjectSuccess & Done) | ProjectRefusal;

/** The operation succeeded, but something else failed. */
export interface ProjectWarning {
  code: string;
  error?: string;
  projectId?: FolderId;
  boardId?: ProjectId | null;
  expected?: number;
  received?: number;
}

/** The account for which the page was opened. The request is rejected if another one is signed in. */
export interface OfAccount {
  expectedUserId?: string | null;
}

export interface OfKnownAccount {
  expectedUserId: string;
}

/** The page's own account scope. Only the user is compared, because the main process has its own generation numbers. */
export interface OfAccountScope extends OfKnownAccount {
  expectedAccountScope: { userId: string | null; generation: number };
}

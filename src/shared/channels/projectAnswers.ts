/** How the project store answers: what was asked for, or a refusal with its code. */

/** Where an answer comes from, or what stood in its way. */
export type ProjectAnswerSource =
  | 'account-mismatch'
  | 'auth-unavailable'
  | 'remote-unavailable'
  | 'remote-error'
  | 'remote'
  | 'supabase'
  | 'supabase-error'
  | 'supabase-receipt-error'
  /** Nobody could be asked: this computer's copy alone was changed, and the next list undoes it. */
  | 'sqlite-fallback'
  | 'sqlite-local'
  /** The server holds no such row; the copy on this computer was removed. */
  | 'sqlite-local-only'
  | 'personal-trash'
  | 'validation';

export interface ProjectRefusal {
  success: false;
  /** A code, or the message of a failure of the back end. */
  error: string;
  source?: ProjectAnswerSource;
  /** The back end's own code. */
  code?: string | null;
}

export interface ProjectSuccess {
  success: true;
  source?: ProjectAnswerSource;
  /** Why the server had no part in it. */
  reason?: string | null;
}

export type ProjectOperationResult<Done extends object = object> = (ProjectSuccess & Done) | ProjectRefusal;

/** Something beside the matter itself went wrong; the operation stands. */
export interface ProjectWarning {
  code: string;
  error?: string;
  projectId?: string;
  boardId?: string | null;
  expected?: number;
  received?: number;
}

/** The page names the account it believes in; another one is refused. */
export interface OfAccount {
  expectedUserId?: string | null;
}

export interface OfKnownAccount {
  expectedUserId: string;
}

/** The page's own account scope. The main process counts its generations separately and compares only the user. */
export interface OfAccountScope extends OfKnownAccount {
  expectedAccountScope: { userId: string | null; generation: number };
}

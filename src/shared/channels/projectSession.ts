import type { Call } from './form.ts';
import type { OfAccount, ProjectOperationResult } from './projectAnswers.ts';

export interface OpenTab {
  boardId: string;
  projId: string;
}

/** Which boards a user had open, and which one was in front. */
export interface TabSession {
  /** Always that of the front tab. */
  currentProjectId: string | null;
  currentBoardId: string | null;
  openTabs: OpenTab[];
  sequence: number;
  saved_at: string;
  source: string;
}

export interface TabSessionInput {
  currentBoardId?: string | null;
  openTabs?: readonly Partial<OpenTab>[];
  sequence?: number;
  savedAt?: string | number | null;
  saved_at?: string | number | null;
  source?: string;
  [field: string]: unknown;
}

type Read = Call<OfAccount | undefined, ProjectOperationResult<{ source: 'sqlite-local'; session: TabSession | null }>>;
type Write = Call<
  (OfAccount & { session: TabSessionInput }) | (OfAccount & TabSessionInput),
  ProjectOperationResult<{ source: 'sqlite-local'; session: TabSession }>
>;

export interface ProjectSessionCalls {
  'project-session:get': Read;
  'project-session:upsert': Write;
}

/** For a window that closes or has just opened: it cannot wait. */
export interface ProjectSessionSyncCalls {
  'project-session:get-local-sync': Read;
  'project-session:upsert-local-sync': Write;
}

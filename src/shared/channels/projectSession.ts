import type { ProjectId } from '../ids.ts';
import type { Call } from './form.ts';
import type { OfAccount, ProjectOperationResult } from './projectAnswers.ts';

export interface OpenTab {
  boardId: ProjectId;
  projId: string;
}

/** The boards that the user had open, and the active one. */
export interface TabSession {
  /** Always belongs to the active tab. */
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

/** Synchronous calls for windows that are closing or opening and can't wait. */
export interface ProjectSessionSyncCalls {
  'project-session:get-local-sync': Read;
  'project-session:upsert-local-sync': Write;
}

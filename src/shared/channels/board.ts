import type { BoardRecord } from '../board/records.ts';
import type { FolderId, ProjectId, WorkspaceId } from '../ids.ts';
import type { Call } from './form.ts';
import type { FolderStats, StaleBoardFacts } from './project.ts';
import type { OfAccount, ProjectRefusal, ProjectWarning } from './projectAnswers.ts';

export interface ReferenceClaimSet {
  boardId: ProjectId;
  claims: readonly object[];
}

export interface BoardCreation extends OfAccount {
  projectId: FolderId;
  /** Must contain the id and the content. */
  board: BoardRecord;
  /** The stored assets that the board uses, or null if there are none. */
  assetReferenceClaims?: ReferenceClaimSet | null;
  /** True if the board contains changes from a save that failed because of a conflict. */
  recoveryCopy?: boolean;
  /** The AI result from which this board was created. */
  materializationCandidate?: { jobId: string; nodeId: string; assetId: string; boardId: ProjectId } | null;
}

export interface CreatedBoard {
  source: 'supabase';
  durable: true;
  boardId: ProjectId;
  projectId: FolderId;
  boardFolderId: FolderId;
  realProjectId: WorkspaceId;
  revision: number | null;
  updatedAt: string | null;
  referencesSyncedRevision: number | null;
  assetReferenceSync: object | null;
  stats: FolderStats | null;
  warnings: ProjectWarning[];
}

export interface BoardCalls {
  /** If the response is lost, a retry fails with "board_already_exists". Load the board before you report an error. */
  'board:create': Call<
    BoardCreation,
    | ({ success: true } & CreatedBoard)
    | (ProjectRefusal & StaleBoardFacts & { durable?: true; recoverable?: false; diagnosticCode?: string })
  >;
}

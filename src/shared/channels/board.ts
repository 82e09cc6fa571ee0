import type { BoardRecord } from '../board/records.ts';
import type { Call } from './form.ts';
import type { FolderStats, StaleBoardFacts } from './project.ts';
import type { OfAccount, ProjectRefusal, ProjectWarning } from './projectAnswers.ts';

export interface ReferenceClaimSet {
  boardId: string;
  claims: readonly object[];
}

export interface BoardCreation extends OfAccount {
  projectId: string;
  /** With its id and its body. */
  board: BoardRecord;
  /** Which stored objects the board shows; null when it shows none. */
  assetReferenceClaims?: ReferenceClaimSet | null;
  /** The board keeps the work of a save that lost a conflict. */
  recoveryCopy?: boolean;
  /** The result of an AI job that this board was made from. */
  materializationCandidate?: { jobId: string; nodeId: string; assetId: string; boardId: string } | null;
}

export interface CreatedBoard {
  source: 'supabase';
  durable: true;
  boardId: string;
  projectId: string;
  boardFolderId: string;
  realProjectId: string;
  revision: number | null;
  updatedAt: string | null;
  referencesSyncedRevision: number | null;
  assetReferenceSync: object | null;
  stats: FolderStats | null;
  warnings: ProjectWarning[];
}

export interface BoardCalls {
  /** An answer that was lost ends in "board_already_exists" on the next try: read the board before reporting a failure. */
  'board:create': Call<
    BoardCreation,
    | ({ success: true } & CreatedBoard)
    | (ProjectRefusal & StaleBoardFacts & { durable?: true; recoverable?: false; diagnosticCode?: string })
  >;
}

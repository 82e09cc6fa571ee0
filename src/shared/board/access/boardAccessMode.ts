/** Which records are the account's own and which are views of other people's boards. */
import { isRecord, type LooseRecord } from '../../records/looseValues.ts';

export const SHARED_BOARD_ACCESS_MODE = 'shared-read-only';
export const TEAM_BOARD_ACCESS_MODE = 'team-collaboration';
/** Access mode, and authority kind, of a team board reached as an external editor. */
export const TEAM_EXTERNAL_BOARD_ACCESS_MODE = 'team-external-collaboration';
/** The folder that lists every board shared with the account. */
export const SHARED_PROJECT_ID = '__shared_with_me__';
export const SHARED_PROJECT_NAME = '__shared_with_me__';
/** The folder that lists the team boards edited as an external editor. */
export const TEAM_EXTERNAL_PROJECT_ID = '__team_external_boards__';

const SHARED_PROVENANCE_FIELDS = [
  'sharedOwnerUserId',
  'projectShareRole',
  'shareRole',
  'membershipStateVersion',
  'membershipAcceptedAt',
  'membershipUpdatedAt',
  'ownerProjectId',
  'ownerBoardFolderId',
  'ownerRealProjectId',
];
const NAVIGATION_FIELDS = ['projectId', 'project_id', 'boardFolderId', 'board_folder_id'];

export type AccessRecord = LooseRecord | null | undefined;

export function isTeamBoardAccess(board: AccessRecord): boolean {
  return (
    board?.accessMode === TEAM_BOARD_ACCESS_MODE ||
    board?.accessMode === TEAM_EXTERNAL_BOARD_ACCESS_MODE ||
    board?.scopeType === 'team'
  );
}

export function isTeamProjectAccess(project: AccessRecord): boolean {
  return isTeamBoardAccess(project);
}

/** Any value but null counts, also false, 0 and an empty text. */
export function hasSharedBoardProvenance(board: AccessRecord): boolean {
  return isRecord(board) && SHARED_PROVENANCE_FIELDS.some((field) => (board[field] ?? null) !== null);
}

export function isOnSharedNavigation(board: AccessRecord): boolean {
  return isRecord(board) && NAVIGATION_FIELDS.some((field) => board[field] === SHARED_PROJECT_ID);
}

/**
 * Not the account's own board as far as local storage and row writes go. Who may edit is another question, answered by
 * `resolveBoardAuthority` alone.
 */
export function isBoardReadOnly(board: AccessRecord): boolean {
  return (
    isRecord(board) &&
    (board.readOnly === true ||
      isTeamBoardAccess(board) ||
      board.accessMode === SHARED_BOARD_ACCESS_MODE ||
      hasSharedBoardProvenance(board) ||
      isOnSharedNavigation(board))
  );
}

export function isProjectReadOnly(project: AccessRecord): boolean {
  return project?.readOnly === true || project?.accessMode === SHARED_BOARD_ACCESS_MODE || isTeamProjectAccess(project);
}

export function canRenameTeamBoard(board: AccessRecord): boolean {
  return (
    board?.scopeType === 'team' &&
    board.authorityKind === 'team-member' &&
    board.accessMode === TEAM_BOARD_ACCESS_MODE &&
    ['owner', 'admin', 'editor'].includes(board.accessRole as string) &&
    Boolean(board.organizationId) &&
    Boolean(board.realProjectId)
  );
}

export function canDeleteTeamBoard(board: AccessRecord): boolean {
  return canRenameTeamBoard(board) && board?.accessRole !== 'editor';
}

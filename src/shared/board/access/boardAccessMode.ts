/** Distinguishes the account's own boards from boards that others share with it. */
import { isRecord, type LooseRecord } from '../../records/looseValues.ts';

export const SHARED_BOARD_ACCESS_MODE = 'shared-read-only';
export const TEAM_BOARD_ACCESS_MODE = 'team-collaboration';
/** The access mode of a team board on which the user is an external editor. */
export const TEAM_EXTERNAL_BOARD_ACCESS_MODE = 'team-external-collaboration';
/** The folder that lists all boards shared with the account. */
export const SHARED_PROJECT_ID = '__shared_with_me__';
export const SHARED_PROJECT_NAME = '__shared_with_me__';
/** The folder that lists the team boards on which the user is an external editor. */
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

/**
 * Returns whether a field shows that the board is shared. Every value except null and undefined counts, even false or
 * an empty string.
 */
export function hasSharedBoardProvenance(board: AccessRecord): boolean {
  return isRecord(board) && SHARED_PROVENANCE_FIELDS.some((field) => (board[field] ?? null) !== null);
}

export function isOnSharedNavigation(board: AccessRecord): boolean {
  return isRecord(board) && NAVIGATION_FIELDS.some((field) => board[field] === SHARED_PROJECT_ID);
}

/**
 * Returns whether the board belongs to somebody else, so that it must not be cached or saved as a row. This says
 * nothing about who may edit it; for that, use `resolveBoardAuthority`.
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

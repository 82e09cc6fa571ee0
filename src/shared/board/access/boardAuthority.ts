/**
 * Determines who owns a board, the user's role on it, where its content is stored, and what the user may currently do.
 */
import { isRecord, type LooseRecord } from '../../records/looseValues.ts';
import {
  type AccessRecord,
  hasSharedBoardProvenance,
  isOnSharedNavigation,
  isProjectReadOnly,
  isTeamBoardAccess,
  isTeamProjectAccess,
  SHARED_BOARD_ACCESS_MODE,
  SHARED_PROJECT_ID,
  TEAM_EXTERNAL_BOARD_ACCESS_MODE,
} from './boardAccessMode.ts';

export type BoardRole = 'owner' | 'editor' | 'viewer' | 'admin' | 'external_editor';

export interface BoardAuthority {
  ownership: 'owned' | 'shared' | 'team';
  role: BoardRole | null;
  /** "snapshot": the content is in the database row. "collaboration": it is in the shared document. */
  bodyAuthority: 'snapshot' | 'collaboration';
  canEdit: boolean;
  canManageMembers: boolean;
  /** Whether the content may be saved through the database row. */
  canUseLegacySave: boolean;
  /** True if closing the board wouldn't lose unconfirmed changes. */
  canClose: boolean;
}

/** The state of a board as reported by the collaboration client. */
export interface CollaborationFacts {
  boardId?: unknown;
  active?: unknown;
  legacyBlocked?: unknown;
  status?: unknown;
  scope?: unknown;
  writable?: unknown;
}

export interface CollaborationControllerFacts {
  boardId?: unknown;
  scope?: unknown;
  blocked?: unknown;
  writable?: unknown;
  synced?: unknown;
}

interface AuthorityInput {
  board?: AccessRecord;
  project?: AccessRecord;
  collaborationState?: CollaborationFacts | null;
  collaborationController?: CollaborationControllerFacts | null;
}

const TEAM_ROLES: readonly unknown[] = ['owner', 'admin', 'editor'];
const WRITABLE_STATUSES: readonly unknown[] = ['connected', 'saved', 'saving'];
const PENDING_STATUSES: readonly unknown[] = ['checking', 'connecting'];

export function resolveBoardAuthority(input: AuthorityInput = {}): BoardAuthority {
  const board = input.board ?? null;
  const project = input.project ?? null;
  const boardId = board?.id || null;
  const ownership = ownershipOf(board, project);
  const role = roleOf(ownership, board, project);

  // Ignore states that belong to another board.
  const state = boardId && input.collaborationState?.boardId === boardId ? input.collaborationState : null;
  const controller =
    boardId && input.collaborationController?.boardId === boardId ? input.collaborationController : null;
  const claimed = ownership !== 'owned' || controller !== null || isHeldByCollaboration(state);

  const ownRowWritable = ownership === 'owned' && board?.readOnly !== true;
  const mayEditBody = claimed ? collaborationMayWrite(state, controller) : ownRowWritable;
  return {
    ownership,
    role,
    bodyAuthority: claimed ? 'collaboration' : 'snapshot',
    canEdit: boardId !== null && role !== null && role !== 'viewer' && mayEditBody,
    canManageMembers: role === 'owner' || role === 'admin',
    canUseLegacySave: boardId !== null && !claimed && ownRowWritable,
    canClose: canClose(state, controller),
  };
}

export function hasRecognizedSharedBoardRole(board: AccessRecord, project?: AccessRecord): boolean {
  return sharedRole(board, project).recognized;
}

export function hasRecognizedTeamBoardRole(board: AccessRecord, project?: AccessRecord): boolean {
  return teamRole(board, project).recognized;
}

/** Returns the user's role on a team board in the terms of the asset store, or null. */
export function resolveTeamAssetAuthorityKind(
  authority: Pick<BoardAuthority, 'ownership' | 'role'> | null | undefined,
): 'team_member' | 'external_editor' | null {
  if (authority?.ownership !== 'team') return null;
  if (authority.role === 'external_editor') return 'external_editor';
  return TEAM_ROLES.includes(authority.role) ? 'team_member' : null;
}

/** Treats invalid values as a configuration error instead of turning the feature off. */
export function parseTeamAssetProtocolV2Flag(flag?: {
  present?: unknown;
  value?: unknown;
}): 'ON' | 'OFF' | 'configuration-invalid' {
  if (flag?.present === false && (flag.value ?? null) === null) return 'OFF';
  if (flag?.present === true && flag.value === '1') return 'ON';
  if (flag?.present === true && flag.value === '0') return 'OFF';
  return 'configuration-invalid';
}

function ownershipOf(board: AccessRecord, project: AccessRecord): BoardAuthority['ownership'] {
  if (isTeamBoardAccess(board) || isTeamProjectAccess(project)) return 'team';
  const shared =
    hasSharedBoardProvenance(board) ||
    board?.accessMode === SHARED_BOARD_ACCESS_MODE ||
    board?.readOnly === true ||
    isProjectReadOnly(project) ||
    (project?.shareRole ?? project?.sharedOwnerUserId ?? null) !== null ||
    isOnSharedNavigation(board) ||
    project?.id === SHARED_PROJECT_ID;
  return shared ? 'shared' : 'owned';
}

function roleOf(ownership: BoardAuthority['ownership'], board: AccessRecord, project: AccessRecord) {
  if (ownership === 'owned') return 'owner';
  return ownership === 'team' ? teamRole(board, project).role : sharedRole(board, project).role;
}

interface RoleEvidence<Role> {
  recognized: boolean;
  role: Role;
}

/** The server stores an editor of a single board as "reviewer". Unknown roles may only view. */
function sharedRole(board: AccessRecord, project?: AccessRecord): RoleEvidence<'editor' | 'viewer'> {
  const evidence = [
    [board?.projectShareRole, 'editor'],
    [board?.shareRole, 'reviewer'],
    [project?.shareRole, 'editor'],
  ].filter(([value]) => (value ?? null) !== null);
  const recognized = evidence.length > 0 && evidence.every(([value, editor]) => value === editor);
  return { recognized, role: recognized ? 'editor' : 'viewer' };
}

/** All records must contain the same role. If they contradict each other, the user has no role. */
function teamRole(board: AccessRecord, project?: AccessRecord): RoleEvidence<BoardRole | null> {
  const records = [board, project].filter(isRecord);
  const accessRoles = presentValues(records, 'accessRole');
  const orgRoles = presentValues(records, 'orgRole');
  const external = records.some(
    ({ authorityKind, accessMode }) =>
      authorityKind === TEAM_EXTERNAL_BOARD_ACCESS_MODE || accessMode === TEAM_EXTERNAL_BOARD_ACCESS_MODE,
  );
  const roles = external ? accessRoles : [...orgRoles, ...accessRoles];
  const [role] = roles;
  const agreed = roles.length > 0 && roles.every((value) => value === role);
  const recognized = agreed && (external ? role === 'external_editor' && !orgRoles.length : TEAM_ROLES.includes(role));
  return { recognized, role: recognized ? (role as BoardRole) : null };
}

function presentValues(records: readonly LooseRecord[], field: string): unknown[] {
  return records.map((record) => record[field] ?? null).filter((value) => value !== null);
}

function isHeldByCollaboration(state: CollaborationFacts | null): boolean {
  return (
    state !== null && (state.active === true || state.legacyBlocked === true || PENDING_STATUSES.includes(state.status))
  );
}

/** The state alone isn't enough to allow editing, because it may be older than the controller. */
function collaborationMayWrite(
  state: CollaborationFacts | null,
  controller: CollaborationControllerFacts | null,
): boolean {
  const controllerWritable =
    controller?.scope === 'read-write' && controller.blocked !== true && controller.writable === true;
  const stateWritable =
    state === null ||
    (state.active === true &&
      state.scope === 'read-write' &&
      WRITABLE_STATUSES.includes(state.status) &&
      state.writable === true);
  return controllerWritable && stateWritable;
}

function canClose(state: CollaborationFacts | null, controller: CollaborationControllerFacts | null): boolean {
  if (!controller) return !isHeldByCollaboration(state);
  const settled = state === null || (state.scope === controller.scope && !PENDING_STATUSES.includes(state.status));
  const synced = controller.scope === 'readonly' || (controller.scope === 'read-write' && controller.synced === true);
  return controller.blocked !== true && settled && synced;
}

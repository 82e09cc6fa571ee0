/**
 * Validates the team fields of requests. A request on a team board must name its board exactly, and no other request
 * may contain these fields.
 */
import type { WorkspaceId } from '../../../../shared/ids.ts';
import { type LooseRecord, recordOf, textOf } from '../../../../shared/records/looseValues.ts';
import { namesTeamBoard } from '../../../../shared/teams/teamValues.ts';

export interface TeamFields {
  ownerScope: 'organization';
  organizationId: string;
  projectId: WorkspaceId;
  /** Allows repeating the request safely. */
  operationId: string;
}

export interface ScopedRequest {
  jobId?: unknown;
  boardId?: unknown;
  teamScope?: object | null;
}

export const TEAM_SCOPE_REFUSAL = { success: false, error: 'team_ai_scope_invalid', notAccepted: true } as const;

export function isTeamRequest({ teamScope }: ScopedRequest): boolean {
  return recordOf(teamScope).ownerScope === 'organization';
}

export function hasValidScope(request: ScopedRequest, userId: string): boolean {
  if (!request.teamScope) return !namesTeamBoard(request.boardId);
  const { accountUserId, boardId, organizationId, projectId } = recordOf(request.teamScope);
  const isOwn = accountUserId === userId && textOf(boardId) === textOf(request.boardId);
  return isTeamRequest(request) && isOwn && Boolean(organizationId && projectId);
}

/** Returns an empty object for a personal request. */
export function teamFieldsOf(request: ScopedRequest): TeamFields | Partial<TeamFields> {
  if (!isTeamRequest(request)) return {};
  const { organizationId, projectId }: LooseRecord = recordOf(request.teamScope);
  return {
    ownerScope: 'organization',
    organizationId: textOf(organizationId),
    projectId: textOf(projectId),
    operationId: textOf(request.jobId),
  };
}

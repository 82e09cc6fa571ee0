/**
 * Determines the team of an AI run. Results on a team board belong to the team, and the main process refuses requests
 * for a team board without the team's id.
 */

import { useStore } from 'zustand';
import type { AiSubmitRequest, TeamAiScope } from '../../../shared/channels/ai.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { namesTeamBoard } from '../../../shared/teams/teamValues.ts';
import { currentExpectedUserId } from '../../bridge/index.ts';
import { projects } from '../../project/index.ts';
import { findBoard } from '../../project/state/projectsState.ts';

/** Returns null for personal boards, and for guests who edit a team's board. */
export function teamScopeOf(boardId: ProjectId): TeamAiScope | null {
  const accountUserId = currentExpectedUserId();
  const folder = namesTeamBoard(boardId) ? findBoard(projects.store.getState().projects, boardId)?.project : null;
  if (!accountUserId || !folder?.organizationId || !folder.realProjectId) return null;
  const { organizationId, realProjectId: workspaceId } = folder;
  return { ownerScope: 'organization', organizationId, projectId: workspaceId, boardId, accountUserId };
}

/** Guests can't generate results on a team's boards, because the team pays for them. */
export function canGenerateOn(boardId: ProjectId): boolean {
  return !namesTeamBoard(boardId) || teamScopeOf(boardId) !== null;
}

/** Also updates when the projects of teams are listed, which can take some seconds after the start. */
export function useCanGenerateOn(boardId: ProjectId | null): boolean {
  return useStore(projects.store, () => boardId === null || canGenerateOn(boardId));
}

/** For "text-to-image:submit", which expects the team in separate fields. */
export function withTeamFields({ teamScope, ...request }: AiSubmitRequest) {
  if (!teamScope) return request;
  const { ownerScope, organizationId, projectId: workspaceId } = teamScope;
  return { ...request, ownerScope, organizationId, projectId: workspaceId, operationId: request.jobId };
}

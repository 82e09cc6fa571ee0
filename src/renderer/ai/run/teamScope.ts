/**
 * The team that an AI run belongs to. Results of a team board are the team's own, and the main process refuses requests on
 * a team board that don't name the team.
 */
import type { AiSubmitRequest, TeamAiScope } from '../../../shared/channels/ai.ts';
import type { AssetSaveRequest } from '../../../shared/channels/asset.ts';
import { namesTeamBoard } from '../../../shared/teams/teamValues.ts';
import { currentExpectedUserId } from '../../bridge/index.ts';
import { projects } from '../../project/index.ts';
import { findBoard } from '../../project/state/projectsState.ts';

/** Null on a personal board, and for people who edit a team's board from outside the team. */
export function teamScopeOf(boardId: string): TeamAiScope | null {
  const accountUserId = currentExpectedUserId();
  const folder = namesTeamBoard(boardId) ? findBoard(projects.store.getState().projects, boardId)?.project : null;
  if (!accountUserId || !folder?.organizationId || !folder.realProjectId) return null;
  const { organizationId, realProjectId: projectId } = folder;
  return { ownerScope: 'organization', organizationId, projectId, boardId, accountUserId };
}

/** People outside the team can't generate on its boards, because the team pays for the results. */
export function canGenerateOn(boardId: string): boolean {
  return !namesTeamBoard(boardId) || teamScopeOf(boardId) !== null;
}

/** For "text-to-image:submit", which names the team in fields of its own. */
export function withTeamFields({ teamScope, ...request }: AiSubmitRequest) {
  if (!teamScope) return request;
  const { ownerScope, organizationId, projectId } = teamScope;
  return { ...request, ownerScope, organizationId, projectId, operationId: request.jobId };
}

/**
 * For pictures that are saved before the run that needs them, such as a mask. On a team board they go to the team's store,
 * the only place where the server looks for them.
 */
export function draftMarkerOf(
  boardId: string | null | undefined,
  feature: string,
  draftId: string = crypto.randomUUID(),
): AssetSaveRequest['draftReferenceMarker'] {
  return namesTeamBoard(boardId) ? { ownerScope: 'organization', boardId, draftId, feature } : null;
}

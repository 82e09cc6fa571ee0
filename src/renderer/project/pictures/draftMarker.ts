import type { AssetSaveRequest } from '../../../shared/channels/asset.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { namesTeamBoard } from '../../../shared/teams/teamValues.ts';

/**
 * For files that are stored before anything refers to them, such as a mask for an AI run. On a team board, they are
 * stored in the team's storage, because only from there the server and the colleagues can read them.
 */
export function draftMarkerOf(
  boardId: ProjectId | null | undefined,
  feature: string,
  draftId: string = crypto.randomUUID(),
): AssetSaveRequest['draftReferenceMarker'] {
  return namesTeamBoard(boardId) ? { ownerScope: 'organization', boardId, draftId, feature } : null;
}

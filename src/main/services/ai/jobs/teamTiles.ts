/**
 * Jobs that ran on this computer and that the server does not know. Personal ones end with their row; a team's tile
 * pattern is stored in the team's history.
 */
import { codedError } from '../../../../shared/errors/codedError.ts';
import type { TeamHistoryDetailItem } from '../../../../shared/history/teamHistory.ts';
import { textOf } from '../../../../shared/records/looseValues.ts';
import { getUserScopedDataContext } from '../../../supabase/userDataClient.ts';
import type { PaidAiRequestScope } from './paidAiRequestAccountScope.ts';
import type { JobRow } from './rendererJob.ts';

export const TEAM_TILE_TYPE = 'team_tile_manager';
export const LOCAL_JOB_TYPES: readonly unknown[] = ['tile_manager', 'seamless', 'bg_remove_local'];

export async function readTeamTile(
  { id, board_id: boardId }: JobRow,
  account: PaidAiRequestScope,
): Promise<TeamHistoryDetailItem | null> {
  const context = await getUserScopedDataContext();
  if (context.error || !account.isCurrent()) throw codedError('auth_account_changed');
  const { createTeamHistoryRepository } = await import('../../history/team/teamHistoryRepository.ts');
  const history = createTeamHistoryRepository(context.client);
  const actorUserId = context.userId;
  return history.readCommittedTileManagerResult({ boardId: textOf(boardId), operationId: textOf(id), actorUserId });
}

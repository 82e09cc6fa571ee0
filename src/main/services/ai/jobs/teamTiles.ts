/** Tile patterns on team boards. This computer draws them, and the team's history stores them. */
import { codedError } from '../../../../shared/errors/codedError.ts';
import type { TeamHistoryDetailItem } from '../../../../shared/history/teamHistory.ts';
import { textOf } from '../../../../shared/records/looseValues.ts';
import { getUserScopedDataContext } from '../../../supabase/userDataClient.ts';
import type { PaidAiRequestScope } from './paidAiRequestAccountScope.ts';
import type { JobRow } from './rendererJob.ts';

/**
 * The id of the job is also the operation id under which the history stores the tile. The lookup
 * is limited to the board of the row and to the signed-in user.
 */
export async function readTeamTile(
  { id, board_id: boardId }: JobRow,
  account: PaidAiRequestScope,
): Promise<TeamHistoryDetailItem | null> {
  const context = await getUserScopedDataContext();
  // The account can change while the context loads. This check comes before the query, so that a
  // request made for one account isn't answered with the data of the next.
  if (context.error || !account.isCurrent()) throw codedError('auth_account_changed');
  const { createTeamHistoryRepository } = await import('../../history/team/teamHistoryRepository.ts');
  const history = createTeamHistoryRepository(context.client);
  const actorUserId = context.userId;
  return history.readCommittedTileManagerResult({ boardId: textOf(boardId), operationId: textOf(id), actorUserId });
}

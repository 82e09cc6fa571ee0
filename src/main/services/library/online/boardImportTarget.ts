/** Checks whether an online item may be placed on the board that a window names. */

import { codedError } from '../../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { textOf } from '../../../../shared/records/looseValues.ts';
import { isSameAccount } from '../../../supabase/auth/accountGuard.ts';
import { accountClient, getUserScopedDataContext } from '../../../supabase/userDataClient.ts';
import { listInternalTeamBoardCatalog } from '../../project/team/teamWorkspaceReads.ts';

export interface BoardImportTarget {
  boardId: ProjectId;
  userId: string;
}

/**
 * Decides which way a board is checked: `teamboard_1` is looked up in the team catalog, while any
 * id that doesn't match is looked up in the `boards` table.
 */
const TEAM_BOARD = /^teamboard_[\w-]{1,140}$/;

export interface BoardImportParts {
  getContext?: typeof getUserScopedDataContext;
  /** Does not retry failed reads, because the user is waiting. */
  clientOf?: typeof accountClient;
  isCurrent?: typeof isSameAccount;
  listTeamBoards?: typeof listInternalTeamBoardCatalog;
  env?: Readonly<Record<string, string | undefined>>;
}

export async function requireBoardImportTarget(
  request: { expectedBoardId?: unknown; expectedUserId?: unknown },
  signedInUserId: string | null,
  {
    getContext = getUserScopedDataContext,
    clientOf = accountClient,
    isCurrent = isSameAccount,
    listTeamBoards = listInternalTeamBoardCatalog,
    env = process.env,
  }: BoardImportParts = {},
): Promise<BoardImportTarget> {
  const [boardId, userId] = [textOf(request.expectedBoardId), textOf(request.expectedUserId)];
  if (!boardId || !userId || !signedInUserId) throw codedError('board_import_scope_required');
  // The window may still show the previous account, so its claim must match the account that is
  // signed in now.
  if (userId !== signedInUserId) throw codedError('board_import_account_changed');
  const context = await getContext();
  // An expired session can't be refreshed without a connection. The window then places the image itself.
  if (context.error === 'auth_unavailable') throw codedError('board_import_target_unconfirmed');
  if (context.error) throw codedError('board_import_account_changed');
  const { expectedAccountScope: scope } = context;
  // The account can change during any wait. This runs again after each read, so that an answer
  // fetched for one account is not used for another.
  const requireCurrent = () => {
    if (context.userId !== userId || !isCurrent(userId, scope)) throw codedError('board_import_account_changed');
  };
  requireCurrent();
  if (TEAM_BOARD.test(boardId)) {
    // Without the team plan, the request is refused before the catalog is read.
    if (env.TEAM_PLAN_ENABLED !== '1') throw codedError('board_import_board_read_only');
    const projects = await listTeamBoards(context.client);
    requireCurrent();
    // The catalog is a list of projects that each hold boards, so one match in any project is
    // enough.
    if (!projects.some(({ boards }) => boards.some(({ id }) => id === boardId))) {
      throw codedError('board_import_board_read_only');
    }
    return { boardId, userId };
  }
  // A board of another user and a deleted board both yield no row, so the two are refused with the
  // same code.
  const { data, error } = await clientOf(scope, { retry: false })
    .from('boards')
    .select('id')
    .eq('id', boardId)
    .eq('user_id', userId)
    .is('deleted_at', null)
    .maybeSingle();
  // The error must be checked before the data. A failed read also comes without data and would
  // otherwise be reported as a read-only board.
  if (error) throw codedError('board_import_target_unconfirmed', { cause: error });
  if (!data) throw codedError('board_import_board_read_only');
  requireCurrent();
  return { boardId, userId };
}

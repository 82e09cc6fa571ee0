/** The nodes of all canvases of a board row, as the server has saved them. */
import { codedError } from '../../../../shared/errors/codedError.ts';
import { type LooseRecord, listOf, recordOf } from '../../../../shared/records/looseValues.ts';
import { namesTeamBoard } from '../../../../shared/teams/teamValues.ts';
import type { AccountScope } from '../../../supabase/auth/authSessionProvider.ts';
import { accountClient } from '../../../supabase/userDataClient.ts';
import { COUNTED, rowsOf } from '../../project/remote/remoteRows.ts';
import { readInternalTeamBoardCanvasDetail } from '../../project/team/teamWorkspaceReads.ts';

export async function readStoredNodes(scope: AccountScope, boardId: string): Promise<unknown[]> {
  if (namesTeamBoard(boardId)) return readTeamNodes(scope, boardId);
  const boards = accountClient(scope).from('board_canvases').select('nodes_json', COUNTED);
  const rows = await rowsOf(boards.eq('board_id', boardId).is('deleted_at', null));
  return rows.flatMap(({ nodes_json: nodes }: LooseRecord) => nodes);
}

async function readTeamNodes(scope: AccountScope, boardId: string): Promise<unknown[]> {
  const read = async (canvasId: string | null) => {
    const options = { canvasId, externalEnabled: false };
    const canvas = await readInternalTeamBoardCanvasDetail(accountClient(scope), boardId, options);
    // An empty list would mean that no result is on the board any more.
    if (!canvas) throw codedError('team_board_unavailable');
    return canvas;
  };
  const first = await read(null);
  const others = listOf(first.canvases).flatMap((canvas) => {
    const { id } = recordOf(canvas);
    return typeof id === 'string' && id !== first.canvasId ? [id] : [];
  });
  const canvases = [first, ...(await Promise.all(others.map(read)))];
  return canvases.flatMap(({ nodes }) => listOf(nodes));
}

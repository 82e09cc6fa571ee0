/** Nodes of a board row, as the server has saved them. */
import { codedError } from '../../../../shared/errors/codedError.ts';
import { listOf, recordOf } from '../../../../shared/records/looseValues.ts';
import { namesTeamBoard } from '../../../../shared/teams/teamValues.ts';
import type { AccountScope } from '../../../supabase/auth/authSessionProvider.ts';
import { accountClient } from '../../../supabase/userDataClient.ts';
import { readInternalTeamBoardCanvasDetail } from '../../project/team/teamWorkspaceReads.ts';

/** All nodes that name the id, on all canvases of the row. There may be others among them. */
export async function readStoredNodes(scope: AccountScope, boardId: string, namedId: string): Promise<unknown[]> {
  if (namesTeamBoard(boardId)) return readTeamNodes(scope, boardId);
  const request = { p_board_id: boardId, p_id: namedId };
  const { data, error } = await accountClient(scope).rpc('read_board_nodes_naming', request);
  const { nodes } = recordOf(data);
  // The empty page of a proxy must not mean that no result is on the board any more.
  if (error || !Array.isArray(nodes)) throw codedError('stored_board_unavailable', { cause: error });
  return nodes;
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

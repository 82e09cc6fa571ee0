/** Nodes of a board row, as the server has saved them. */
import type { SupabaseClient } from '@supabase/supabase-js';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { recordOf } from '../../../../shared/records/looseValues.ts';
import { namesTeamBoard } from '../../../../shared/teams/teamValues.ts';
import type { AccountScope } from '../../../supabase/auth/authSessionProvider.ts';
import { accountClient } from '../../../supabase/userDataClient.ts';

/** All nodes that name the id, on all canvases of the row. There may be others among them. */
export async function readStoredNodes(scope: AccountScope, boardId: string, namedId: string): Promise<unknown[]> {
  const client = accountClient(scope);
  const request = { p_board_id: boardId, p_id: namedId };
  const { data, error } = await client.rpc('read_board_nodes_naming', request);
  const { nodes } = recordOf(data);
  // The empty page of a proxy must not mean that no result is on the board any more.
  if (error || !Array.isArray(nodes)) throw codedError('stored_board_unavailable', { cause: error });
  if (nodes.length === 0 && namesTeamBoard(boardId)) await requireReadable(client, boardId);
  return nodes;
}

/** Members don't see the nodes of a board that is in the trash of their team. It gets its results when it is restored. */
async function requireReadable(client: SupabaseClient, boardId: string): Promise<void> {
  const { data, error } = await client.from('boards').select('id').eq('id', boardId);
  if (error || !data?.length) throw codedError('team_board_unavailable', { cause: error });
}

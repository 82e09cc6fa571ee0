/** Reads nodes of a board as they are stored on the server. */

import type { SupabaseClient } from '@supabase/supabase-js';
import { codedError } from '../../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { recordOf } from '../../../../shared/records/looseValues.ts';
import { namesTeamBoard } from '../../../../shared/teams/teamValues.ts';
import type { AccountScope } from '../../../supabase/auth/authSessionProvider.ts';
import { accountClient } from '../../../supabase/userDataClient.ts';

/** Returns all nodes that mention the id, on all canvases of the row. The result may include unrelated nodes. */
export async function readStoredNodes(scope: AccountScope, boardId: ProjectId, namedId: string): Promise<unknown[]> {
  const client = accountClient(scope);
  const request = { p_board_id: boardId, p_id: namedId };
  const { data, error } = await client.rpc('read_board_nodes_naming', request);
  const { nodes } = recordOf(data);
  // A proxy may answer with an empty page. That must not be taken as "the result is no longer on the board".
  if (error || !Array.isArray(nodes)) throw codedError('stored_board_unavailable', { cause: error });
  if (nodes.length === 0 && namesTeamBoard(boardId)) await requireReadable(client, boardId);
  return nodes;
}

/**
 * Throws if the board is in the team's trash, where members can't read its nodes. It gets its results when it is
 * restored.
 */
async function requireReadable(client: SupabaseClient, boardId: ProjectId): Promise<void> {
  const { data, error } = await client.from('boards').select('id').eq('id', boardId);
  if (error || !data?.length) throw codedError('team_board_unavailable', { cause: error });
}

/*
 * Puts a board on the server and prepares it for sharing, with requests sent in the user's name.
 * The order matters: the board names the folder that the first request creates, and the sharing
 * request names the board. Each request is awaited, and a refused one stops the sequence. The last
 * step can also be used alone for a board that already exists.
 */
import { randomUUID } from 'node:crypto';
import type { CloudControl } from '../../cloud/contract.ts';
import type { AuthSession } from '../../src/main/supabase/auth/authSessionProvider.ts';

type Cloud = Pick<CloudControl, 'environment'>;

/** Creates a board and shares it through the server, without the user interface. */
export async function shareNewBoard(
  cloud: Cloud,
  { user, access_token: token }: AuthSession,
  boardId: string,
  nodes: readonly object[],
): Promise<void> {
  const projectId = 'proj_default';
  const folder = { p_expected_user_id: user.id, p_project_id: projectId, p_name: '__default__' };
  await post(cloud, token, '/rest/v1/rpc/create_default_project_catalog_entry', folder);
  const row = { id: boardId, name: 'House', canvas_id: `cv1_${boardId}`, nodes_json: nodes };
  const board = { p_user_id: user.id, p_project_id: projectId, p_row: row };
  await post(cloud, token, '/rest/v1/rpc/create_private_board_snapshot', board);
  await shareUnchangedBoard(cloud, token, { boardId, projectId });
}

/** Shares a board that has not been edited since it was created. */
export function shareUnchangedBoard(
  cloud: Cloud,
  token: string | undefined,
  board: { boardId: string; projectId: string },
): Promise<void> {
  // Revision 0 fits only a board without edits. Each call is a new operation, because it gets its
  // own id.
  const request = { operationId: randomUUID(), boardRevision: 0, ...board };
  return post(cloud, token, '/api/collaboration/share/prepare', request);
}

async function post({ environment }: Cloud, token: string | undefined, route: string, body: object): Promise<void> {
  const headers = {
    apikey: environment.SUPABASE_ANON_KEY,
    authorization: `Bearer ${token}`,
    'content-type': 'application/json',
  };
  const answer = await fetch(environment.SUPABASE_URL + route, {
    method: 'POST',
    headers,
    body: JSON.stringify(body),
  });
  // Shows the server's own explanation in the failed test.
  if (!answer.ok) throw new Error(await answer.text());
}

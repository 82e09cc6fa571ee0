import { randomUUID } from 'node:crypto';
import type { CloudControl } from '../../cloud/contract.ts';
import type { AuthSession } from '../../src/main/supabase/auth/authSessionProvider.ts';

/** Creates a board and shares it through the server, without the user interface. */
export async function shareNewBoard(
  { environment }: Pick<CloudControl, 'environment'>,
  { user, access_token: token }: AuthSession,
  boardId: string,
  nodes: readonly object[],
): Promise<void> {
  const call = async (route: string, body: object) => {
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
    if (!answer.ok) throw new Error(await answer.text());
  };
  const projectId = 'proj_default';
  const folder = { p_expected_user_id: user.id, p_project_id: projectId, p_name: '__default__' };
  await call('/rest/v1/rpc/create_default_project_catalog_entry', folder);
  const row = { id: boardId, name: 'House', canvas_id: `cv1_${boardId}`, nodes_json: nodes };
  await call('/rest/v1/rpc/create_private_board_snapshot', { p_user_id: user.id, p_project_id: projectId, p_row: row });
  await call('/api/collaboration/share/prepare', {
    operationId: randomUUID(),
    boardId,
    projectId,
    boardRevision: 0,
  });
}

/** Stores which AI programs are signed in to an account. */
import type { ApiRequest, Cloud, CloudUser } from '../../contract.ts';
import { sessionOf } from '../../http/request.ts';

/**
 * Stands for one program name, which can cover several sessions. Both times are ISO strings.
 */
export interface AiConnection {
  name: string;
  connectedAt: string;
  lastUsedAt: string;
}

type SignedIn = Pick<ApiRequest, 'headers'> & { user: CloudUser };

/** Called for every request that only AI programs send. */
export async function recordConnection(cloud: Cloud, { user, headers }: SignedIn, name: string): Promise<void> {
  // Selecting from auth.sessions means that a session of another user adds no row. A repeated call
  // changes the name and last_used_at but keeps connected_at.
  await cloud.database.sql(
    `insert into api.ai_connections (session_id, user_id, name) select id, user_id, $3 from auth.sessions
       where id = $1 and user_id = $2
       on conflict (session_id) do update set name = excluded.name, last_used_at = now()`,
    [sessionOf(headers), user.id, name],
  );
}

export async function listConnections(cloud: Cloud, user: CloudUser): Promise<AiConnection[]> {
  // Sessions with the same name are merged into one entry, with the earliest connection and the
  // latest use.
  const rows = await cloud.database.sql<{ name: string; connected_at: Date; last_used_at: Date }>(
    `select name, min(connected_at) as connected_at, max(last_used_at) as last_used_at
       from api.ai_connections where user_id = $1 group by name order by max(last_used_at) desc`,
    [user.id],
  );
  return rows.map(({ name, connected_at, last_used_at }) => ({
    name,
    connectedAt: connected_at.toISOString(),
    lastUsedAt: last_used_at.toISOString(),
  }));
}

/** Ends all sessions of the program, except the session that sends this request. */
export async function endConnection(cloud: Cloud, { user, headers }: SignedIn, name: string): Promise<void> {
  // The connection rows of all sessions with this name go, even that of the current session, which
  // only keeps its sign-in. With a null session id, "is distinct from" still matches every ended
  // session, where "<>" would match none.
  await cloud.database.sql(
    `with ended as (delete from api.ai_connections where user_id = $1 and name = $2 returning session_id)
       delete from auth.sessions using ended where id = ended.session_id and id is distinct from $3`,
    [user.id, name, sessionOf(headers)],
  );
}

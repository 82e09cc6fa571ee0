import type { Caller, HostedDatabase, Queries } from '../database/database.ts';

const EXTENSIONS = ['broadcast', 'presence'] as const;
export type Extension = (typeof EXTENSIONS)[number];

export interface TopicRights {
  listen: Extension[];
  send: Extension[];
}

export const ALL_RIGHTS: TopicRights = { listen: [...EXTENSIONS], send: [...EXTENSIONS] };

interface Asking {
  caller: Caller;
  topic: string;
}

export async function readTopicRights(database: HostedDatabase, caller: Caller, topic: string): Promise<TopicRights> {
  return database.transaction((open) => ask(open, { caller, topic }));
}

/** Reads the rights of all callers in one transaction. `version` identifies the state of the database. */
export function readRightsOfCallers(database: HostedDatabase, asking: readonly Asking[]) {
  return database.transaction(async (open) => {
    const rights: TopicRights[] = [];
    for (const question of asking) rights.push(await ask(open, question));
    return { rights, version: await readVersion(open) };
  });
}

/** Returns a version that changes after every transaction that has written something. */
export async function readVersion(database: Queries): Promise<string | undefined> {
  const [row] = await database.sql<{ version: string }>(
    'select pg_snapshot_xmax(pg_current_snapshot())::text as version',
  );
  return row?.version;
}

/**
 * Reads from the policies on `realtime.messages` what a caller may do on a private topic: a caller who can see a row of
 * the topic may listen, and one who can add a row may send. The test rows are rolled back.
 */
async function ask(open: Queries, { caller, topic }: Asking): Promise<TopicRights> {
  // Nothing is stored, so don't wait for the disk.
  await open.sql('set local synchronous_commit to off');
  await open.sql('savepoint question');
  await open.sql('insert into realtime.messages (topic, extension) select $1, unnest($2::text[])', [topic, EXTENSIONS]);
  await open.sql(
    `select set_config('request.jwt.claims', $1, true), set_config('realtime.topic', $2, true), set_config('role', $3, true)`,
    [JSON.stringify(caller.claims), topic, caller.role],
  );
  const seen = await open.sql<{ extension: Extension }>('select extension from realtime.messages where topic = $1', [
    topic,
  ]);
  const send: Extension[] = [];
  for (const extension of EXTENSIONS) if (await mayAdd(open, topic, extension)) send.push(extension);
  await open.sql('rollback to savepoint question');
  return { listen: EXTENSIONS.filter((wanted) => seen.some(({ extension }) => extension === wanted)), send };
}

async function mayAdd(open: Queries, topic: string, extension: Extension): Promise<boolean> {
  await open.sql('savepoint attempt');
  try {
    await open.sql('insert into realtime.messages (topic, extension) values ($1, $2)', [topic, extension]);
    return true;
  } catch (error) {
    if ((error as { code?: string }).code !== '42501') throw error;
    return false;
  } finally {
    await open.sql('rollback to savepoint attempt');
  }
}

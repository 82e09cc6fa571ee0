import { createHash } from 'node:crypto';
import postgres from 'postgres';
import { createHostedDatabase, type HostedDatabase, quote, type Sql } from './database.ts';

/** Type conversions that give the same values as the embedded Postgres. */
const TYPES = {
  bigint: { to: 20, from: [20], serialize: String, parse: parseInteger },
  json: {
    to: 114,
    from: [114, 3802],
    serialize: (value: unknown) => (typeof value === 'string' ? value : JSON.stringify(value)),
    parse: (text: string): unknown => JSON.parse(text),
  },
  time: {
    to: 1184,
    from: [1082, 1114, 1184],
    // Pass texts unchanged, because `Date` would lose their microseconds.
    serialize: (value: unknown) => (value instanceof Date ? value.toISOString() : String(value)),
    parse: (text: string) => new Date(text),
  },
};

/**
 * Connects to a Postgres server. An address without a database name gets one database for each data folder, so that
 * several clouds can share a server.
 */
export async function openServerPostgres(address: string, dataFolder: string): Promise<HostedDatabase> {
  const url = new URL(address);
  if (url.pathname.length < 2) {
    const name = `tarvexbrd_${createHash('sha256').update(dataFolder).digest('hex').slice(0, 16)}`;
    await createDatabase(url, name);
    url.pathname = name;
  }
  const server = postgres(url.href, { onnotice: false, types: TYPES });
  return createHostedDatabase({
    sql: queriesOf(server),
    // Don't use the library's `begin`: it rolls back after any failed statement, even if the error was handled.
    async transaction(work) {
      const connection = await server.reserve();
      const run = async (statements: string) => {
        await connection.unsafe(statements);
      };
      try {
        await run('begin');
        const answer = await work({ sql: queriesOf(connection), run });
        await run('commit');
        return answer;
      } catch (error) {
        await run('rollback');
        throw error;
      } finally {
        connection.release();
      }
    },
    async listen(channel, heard) {
      // Also called after each lost connection is restored, because notifications may have been missed meanwhile.
      await server.listen(channel, heard, heard);
    },
    close: () => server.end({ timeout: 5 }),
  });
}

async function createDatabase(server: URL, name: string): Promise<void> {
  const connection = postgres(new URL('/postgres', server).href, { max: 1, onnotice: false });
  try {
    const [existing] = await connection`select from pg_database where datname = ${name}`;
    if (!existing) await connection.unsafe(`create database ${quote(name)}`);
  } finally {
    await connection.end();
  }
}

function queriesOf(connection: Pick<postgres.ISql<Record<string, unknown>>, 'unsafe'>): Sql {
  return async <Row>(text: string, values: readonly unknown[] = []) => {
    // Prepared statements let the server determine the parameter types only once.
    const rows = await connection.unsafe<Row[]>(text, [...values] as postgres.ParameterOrJSON<unknown>[], {
      prepare: true,
    });
    return [...rows];
  };
}

function parseInteger(text: string): number | bigint {
  const number = Number(text);
  return Number.isSafeInteger(number) ? number : BigInt(text);
}

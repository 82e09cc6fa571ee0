import { AsyncLocalStorage } from 'node:async_hooks';
import { PGlite, type Transaction, types } from '@electric-sql/pglite';
import type { Database } from '../../contract.ts';
import { ensureDataFolder } from './dataFolder.ts';
import { DURABLE_SETTINGS, durableFiles } from './durableFiles.ts';

export type Sql = Database['sql'];
export type Queries = Pick<Database, 'sql'>;

/** Who a request speaks for: the role that Postgres runs it under and the claims that policies and procedures read. */
export interface Caller {
  role: 'anon' | 'authenticated' | 'service_role';
  claims: Record<string, unknown>;
}

export interface HostedDatabase extends Database {
  asCaller<Result>(caller: Caller, work: (database: Queries) => Promise<Result>): Promise<Result>;
  /** Several statements at once, without values. */
  run(statements: string): Promise<void>;
  /** Calls back after each transaction that notified the channel. */
  listen(channel: string, heard: () => void): Promise<void>;
  close(): Promise<void>;
}

/** Postgres walks through its whole cache when it starts; with the usual 128 MB that is most of the wait. */
const SETTINGS = ['-c', 'shared_buffers=16MB', ...DURABLE_SETTINGS];

/** PGlite's own way through bytes goes number by number and takes a second for each megabyte. */
const BYTES = {
  serializers: { [types.BYTEA]: (bytes: Uint8Array) => `\\x${Buffer.from(bytes).toString('hex')}` },
  parsers: { [types.BYTEA]: (text: string) => new Uint8Array(Buffer.from(text.slice(2), 'hex')) },
};

export async function openPostgres(dataFolder: string): Promise<HostedDatabase> {
  await ensureDataFolder(dataFolder);
  const postgres = await PGlite.create({
    ...BYTES,
    fs: durableFiles(dataFolder),
    startParams: [...PGlite.defaultStartParams, ...SETTINGS],
  });
  const transactionHere = new AsyncLocalStorage<{ open: boolean }>();

  /** There is one connection. Work that holds it and asks for it again would wait for itself for ever. */
  function refuseWithinTransaction() {
    if (transactionHere.getStore()?.open)
      throw new Error('A transaction is open here; use the database that it was handed.');
  }

  async function transaction<Result>(work: (database: Queries) => Promise<Result>, opening = ''): Promise<Result> {
    refuseWithinTransaction();
    return postgres.transaction(async (open) => {
      const state = { open: true };
      try {
        // A statement without values takes one trip into Postgres where one with values takes five.
        if (opening) await open.exec(opening);
        return await transactionHere.run(state, () => work({ sql: queriesOf(open) }));
      } finally {
        state.open = false;
      }
    });
  }

  /** Role and claims are set for the transaction alone, so the next request finds nothing of this one. */
  function asCaller<Result>(caller: Caller, work: (database: Queries) => Promise<Result>): Promise<Result> {
    const claims = quoteText(JSON.stringify(caller.claims));
    return transaction(
      work,
      `select set_config('request.jwt.claims', ${claims}, true), set_config('role', '${caller.role}', true)`,
    );
  }

  return {
    async sql(text, values) {
      refuseWithinTransaction();
      return queriesOf(postgres)(text, values);
    },
    transaction: (work) => transaction(work),
    asCaller,
    asUser: (userId, work) => asCaller({ role: 'authenticated', claims: { sub: userId, role: 'authenticated' } }, work),
    async run(statements) {
      await postgres.exec(statements);
    },
    async listen(channel, heard) {
      await postgres.listen(channel, heard);
    },
    close: () => postgres.close(),
  };
}

function queriesOf(connection: Pick<PGlite | Transaction, 'query'>): Sql {
  return async <Row>(text: string, values: readonly unknown[] = []) =>
    (await connection.query<Row>(text, [...values])).rows;
}

/** A text as it may stand in a statement, whatever it holds. */
function quoteText(text: string): string {
  return `'${text.replaceAll("'", "''")}'`;
}

/** A name as it may stand in a statement, whatever it holds. */
export function quote(name: string): string {
  return `"${name.replaceAll('"', '""')}"`;
}

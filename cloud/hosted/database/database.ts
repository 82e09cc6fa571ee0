import { AsyncLocalStorage } from 'node:async_hooks';
import type { Database } from '../../contract.ts';

export type Sql = Database['sql'];
export type Queries = Pick<Database, 'sql'>;

/** The user of a request: the Postgres role that runs it, and the claims that policies and procedures read. */
export interface Caller {
  role: 'anon' | 'authenticated' | 'service_role';
  claims: Record<string, unknown>;
}

export interface OpenTransaction extends Queries {
  /** Runs several statements without parameters. */
  run(statements: string): Promise<void>;
}

export interface HostedDatabase extends Database {
  transaction<Result>(work: (database: OpenTransaction) => Promise<Result>): Promise<Result>;
  asCaller<Result>(caller: Caller, work: (database: Queries) => Promise<Result>): Promise<Result>;
  /** Calls `heard` after each transaction that has notified the channel, and after an outage in which some may have. */
  listen(channel: string, heard: () => void): Promise<void>;
  close(): Promise<void>;
}

/** Common interface of the embedded Postgres and of a Postgres server. */
export interface PostgresConnection extends Queries {
  transaction<Result>(work: (open: OpenTransaction) => Promise<Result>): Promise<Result>;
  listen(channel: string, heard: () => void): Promise<void>;
  close(): Promise<void>;
}

export function createHostedDatabase(postgres: PostgresConnection): HostedDatabase {
  const currentTransaction = new AsyncLocalStorage<{ isOpen: boolean }>();

  /**
   * Prevents a deadlock: the embedded Postgres has a single connection, so a query outside of the open transaction
   * would wait forever. On a server it would not see the transaction's changes.
   */
  function refuseWithinTransaction() {
    if (currentTransaction.getStore()?.isOpen)
      throw new Error('A transaction is open here; use the database that was passed to it.');
  }

  async function transaction<Result>(work: (open: OpenTransaction) => Promise<Result>): Promise<Result> {
    refuseWithinTransaction();
    return postgres.transaction(async (open) => {
      const state = { isOpen: true };
      try {
        return await currentTransaction.run(state, () => work(open));
      } finally {
        state.isOpen = false;
      }
    });
  }

  /** Role and claims are set only for this transaction, so they can't affect the next request. */
  function asCaller<Result>(caller: Caller, work: (database: Queries) => Promise<Result>): Promise<Result> {
    const claims = quoteText(JSON.stringify(caller.claims));
    return transaction(async (open) => {
      // Don't use parameters: the embedded Postgres needs one round trip for this statement, and five with parameters.
      await open.run(
        `select set_config('request.jwt.claims', ${claims}, true), set_config('role', '${caller.role}', true)`,
      );
      return work(open);
    });
  }

  return {
    async sql(text, values) {
      refuseWithinTransaction();
      return postgres.sql(text, values);
    },
    transaction,
    asCaller,
    asUser: (userId, work) => asCaller({ role: 'authenticated', claims: { sub: userId, role: 'authenticated' } }, work),
    listen: postgres.listen,
    close: postgres.close,
  };
}

/** Returns an escaped text literal. */
function quoteText(text: string): string {
  return `'${text.replaceAll("'", "''")}'`;
}

/** Returns an escaped identifier. */
export function quote(name: string): string {
  return `"${name.replaceAll('"', '""')}"`;
}

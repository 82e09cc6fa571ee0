import { AsyncLocalStorage } from 'node:async_hooks';
import type { Database } from '../../contract.ts';

export type Sql = Database['sql'];
export type Queries = Pick<Database, 'sql'>;

/** Who a request speaks for: the role that Postgres runs it under and the claims that policies and procedures read. */
export interface Caller {
  role: 'anon' | 'authenticated' | 'service_role';
  claims: Record<string, unknown>;
}

export interface OpenTransaction extends Queries {
  /** Several statements at once, without values. */
  run(statements: string): Promise<void>;
}

export interface HostedDatabase extends Database {
  transaction<Result>(work: (database: OpenTransaction) => Promise<Result>): Promise<Result>;
  asCaller<Result>(caller: Caller, work: (database: Queries) => Promise<Result>): Promise<Result>;
  /** Calls back after each transaction that notified the channel. */
  listen(channel: string, heard: () => void): Promise<void>;
  close(): Promise<void>;
}

/** What the embedded Postgres and a Postgres server have in common. */
export interface PostgresConnection extends Queries {
  transaction<Result>(work: (open: OpenTransaction) => Promise<Result>): Promise<Result>;
  listen(channel: string, heard: () => void): Promise<void>;
  close(): Promise<void>;
}

export function createHostedDatabase(postgres: PostgresConnection): HostedDatabase {
  const currentTransaction = new AsyncLocalStorage<{ isOpen: boolean }>();

  /**
   * A query beside the transaction that is open here would not see its changes, and with the single connection of the
   * embedded Postgres it would wait forever.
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

  /** Role and claims are set for this transaction only, so they can't leak into the next request. */
  function asCaller<Result>(caller: Caller, work: (database: Queries) => Promise<Result>): Promise<Result> {
    const claims = quoteText(JSON.stringify(caller.claims));
    return transaction(async (open) => {
      // Without values, because the embedded Postgres needs one round trip for such a statement instead of five.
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

/** A text literal, safe for any content. */
function quoteText(text: string): string {
  return `'${text.replaceAll("'", "''")}'`;
}

/** An identifier, safe for any content. */
export function quote(name: string): string {
  return `"${name.replaceAll('"', '""')}"`;
}

import { PGlite, type Transaction, types } from '@electric-sql/pglite';
import { createHostedDatabase, type HostedDatabase, type Sql } from './database.ts';
import { ensureDataFolder } from './dataFolder.ts';
import { DURABLE_SETTINGS, durableFiles } from './durableFiles.ts';
import { startMaintenance } from './maintenance.ts';

/**
 * Use a small cache: Postgres initializes all of it at the start, and the usual 128 MB would take most of that time.
 */
const SETTINGS = ['-c', 'shared_buffers=16MB', ...DURABLE_SETTINGS];

/** Faster conversion of binary data. PGlite's own needs a second per megabyte. */
const BYTES = {
  serializers: { [types.BYTEA]: (bytes: Uint8Array) => `\\x${Buffer.from(bytes).toString('hex')}` },
  parsers: { [types.BYTEA]: (text: string) => new Uint8Array(Buffer.from(text.slice(2), 'hex')) },
};

/** Runs Postgres in this process, with its data in the given folder. */
export async function openEmbeddedPostgres(dataFolder: string): Promise<HostedDatabase> {
  await ensureDataFolder(dataFolder);
  const postgres = await PGlite.create({
    ...BYTES,
    fs: durableFiles(dataFolder),
    startParams: [...PGlite.defaultStartParams, ...SETTINGS],
  });
  recoverFromStackOverflows(postgres);
  const stopMaintenance = startMaintenance({ sql: queriesOf(postgres) });
  return createHostedDatabase({
    sql: queriesOf(postgres),
    transaction: (work) =>
      postgres.transaction((open) =>
        work({
          sql: queriesOf(open),
          async run(statements) {
            await open.exec(statements);
          },
        }),
      ),
    async listen(channel, heard) {
      await postgres.listen(channel, heard);
    },
    async close() {
      await stopMaintenance();
      await postgres.close();
    },
  });
}

/**
 * PGlite ignores JavaScript errors of Postgres. If a query with very deep JSON or a complex pattern used up the stack, it
 * would seem to succeed, and all later queries of everybody would fail until the next start.
 */
function recoverFromStackOverflows({ Module: postgres }: PGlite): void {
  const runNextMessage = postgres._PostgresMainLoopOnce;
  postgres._PostgresMainLoopOnce = () => {
    const stack = postgres.stackSave();
    try {
      runNextMessage();
    } catch (error) {
      if (!(error instanceof RangeError)) throw error;
      postgres.stackRestore(stack);
      // This aborts the transaction. The client gets the error "errstart was not called".
      postgres._PostgresMainLongJmp();
    }
  };
}

function queriesOf(connection: Pick<PGlite | Transaction, 'query'>): Sql {
  return async <Row>(text: string, values: readonly unknown[] = []) =>
    (await connection.query<Row>(text, [...values])).rows;
}

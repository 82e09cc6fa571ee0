import { PGlite, type Transaction, types } from '@electric-sql/pglite';
import { createHostedDatabase, type HostedDatabase, type Sql } from './database.ts';
import { ensureDataFolder } from './dataFolder.ts';
import { DURABLE_SETTINGS, durableFiles } from './durableFiles.ts';

/** Postgres walks through its whole cache when it starts; with the usual 128 MB that is most of the wait. */
const SETTINGS = ['-c', 'shared_buffers=16MB', ...DURABLE_SETTINGS];

/** PGlite converts bytes number by number, which takes a second for each megabyte. */
const BYTES = {
  serializers: { [types.BYTEA]: (bytes: Uint8Array) => `\\x${Buffer.from(bytes).toString('hex')}` },
  parsers: { [types.BYTEA]: (text: string) => new Uint8Array(Buffer.from(text.slice(2), 'hex')) },
};

/** Runs Postgres inside this process, with its data in the folder. */
export async function openEmbeddedPostgres(dataFolder: string): Promise<HostedDatabase> {
  await ensureDataFolder(dataFolder);
  const postgres = await PGlite.create({
    ...BYTES,
    fs: durableFiles(dataFolder),
    startParams: [...PGlite.defaultStartParams, ...SETTINGS],
  });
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
    close: () => postgres.close(),
  });
}

function queriesOf(connection: Pick<PGlite | Transaction, 'query'>): Sql {
  return async <Row>(text: string, values: readonly unknown[] = []) =>
    (await connection.query<Row>(text, [...values])).rows;
}

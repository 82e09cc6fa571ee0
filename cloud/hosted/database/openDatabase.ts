import { join } from 'node:path';
import type { HostedDatabase } from './database.ts';
import { ensureDataFolder } from './dataFolder.ts';
import { openEmbeddedPostgres } from './embeddedPostgres.ts';
import { applySchema, readSchema, type Schema } from './schema.ts';

const SCHEMA_FOLDER = join(import.meta.dirname, '../../schema');

/** Opens the database, on a server if there is an address for one, with everything that the schema files create. */
export async function openDatabase(
  dataFolder: string,
  serverAddress = process.env.TARVEXBRD_DATABASE_URL,
): Promise<HostedDatabase> {
  const schema = await readSchema(SCHEMA_FOLDER);
  if (serverAddress) {
    const { openServerPostgres } = await import('./serverPostgres.ts');
    return withSchema(await openServerPostgres(serverAddress, dataFolder), schema);
  }
  // A new data folder is a copy of one that has the schema already.
  await ensureDataFolder(dataFolder, {
    name: `data-folder-${schema.fingerprint}`,
    make: async (folder) => (await withSchema(await openEmbeddedPostgres(folder), schema)).close(),
  });
  return withSchema(await openEmbeddedPostgres(dataFolder), schema);
}

async function withSchema(database: HostedDatabase, schema: Schema): Promise<HostedDatabase> {
  await applySchema(database, schema);
  return database;
}

import { join } from 'node:path';
import type { HostedDatabase } from './database.ts';
import { ensureDataFolder } from './dataFolder.ts';
import { openEmbeddedPostgres } from './embeddedPostgres.ts';
import { applySchema, readSchema, type Schema } from './schema.ts';

const SCHEMA_FOLDER = join(import.meta.dirname, '../../schema');

/**
 * Opens the database and applies the schema. Uses a Postgres server if an address is given, otherwise the embedded one.
 */
export async function openDatabase(
  dataFolder: string,
  serverAddress = process.env.TARVEXBRD_DATABASE_URL,
): Promise<HostedDatabase> {
  const schema = await readSchema(SCHEMA_FOLDER);
  if (serverAddress) {
    const { openServerPostgres } = await import('./serverPostgres.ts');
    return withSchema(await openServerPostgres(serverAddress, dataFolder), schema);
  }
  // New data folders are copied from a template that already contains the schema.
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

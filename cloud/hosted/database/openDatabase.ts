import { join } from 'node:path';
import { ensureDataFolder } from './dataFolder.ts';
import { type HostedDatabase, openPostgres } from './postgres.ts';
import { applySchema, readSchema, type Schema } from './schema.ts';

const SCHEMA_FOLDER = join(import.meta.dirname, '../../schema');

/** The database with everything that the schema files make. A new one starts from a copy that has them already. */
export async function openDatabase(dataFolder: string, schemaFolder = SCHEMA_FOLDER): Promise<HostedDatabase> {
  const schema = await readSchema(schemaFolder);
  await ensureDataFolder(dataFolder, {
    name: `data-folder-${schema.fingerprint}`,
    make: async (folder) => (await openWithSchema(folder, schema)).close(),
  });
  return openWithSchema(dataFolder, schema);
}

async function openWithSchema(dataFolder: string, schema: Schema): Promise<HostedDatabase> {
  const database = await openPostgres(dataFolder);
  await applySchema(database, schema);
  return database;
}

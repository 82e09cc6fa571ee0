import { createHash } from 'node:crypto';
import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { ensureDataFolder } from './dataFolder.ts';
import { type HostedDatabase, openPostgres } from './postgres.ts';
import { applySchemaFiles } from './schemaFiles.ts';

/** The database with everything that the schema files make. A new one starts from a copy that has them already. */
export async function openDatabase(dataFolder: string, schemaFolder: string): Promise<HostedDatabase> {
  await ensureDataFolder(dataFolder, {
    name: `data-folder-${await fingerprint(schemaFolder)}`,
    make: async (folder) => (await openWithSchema(folder, schemaFolder)).close(),
  });
  return openWithSchema(dataFolder, schemaFolder);
}

async function openWithSchema(dataFolder: string, schemaFolder: string): Promise<HostedDatabase> {
  const database = await openPostgres(dataFolder);
  await applySchemaFiles(database, schemaFolder);
  return database;
}

async function fingerprint(folder: string): Promise<string> {
  const hash = createHash('sha256');
  for (const name of (await readdir(folder)).sort())
    hash.update(`${name}\n`).update(await readFile(join(folder, name)));
  return hash.digest('hex').slice(0, 12);
}

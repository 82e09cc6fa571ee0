import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { HostedDatabase } from './postgres.ts';

/** Applies the SQL files that this database has not seen, in the order of their names, each whole or not at all. */
export async function applySchemaFiles(database: HostedDatabase, folder: string): Promise<void> {
  await database.run(`
    create schema if not exists schema_files;
    create table if not exists schema_files.applied (name text primary key, applied_at timestamptz not null default now());
  `);
  const applied = new Set(
    (await database.sql<{ name: string }>('select name from schema_files.applied')).map(({ name }) => name),
  );
  const names = (await readdir(folder)).filter((name) => name.endsWith('.sql') && !applied.has(name)).sort();
  for (const name of names) {
    const statements = await readFile(join(folder, name), 'utf8');
    try {
      await database.run(
        `begin;\n${statements}\n;insert into schema_files.applied (name) values ('${name}');\ncommit;`,
      );
    } catch (error) {
      await database.run('rollback');
      // Without its cause, which would print the whole file.
      throw new Error(`The schema file ${name} cannot be applied: ${error instanceof Error ? error.message : error}`);
    }
  }
  if (names.length) await database.sql('select realtime.watch_published_tables()');
}

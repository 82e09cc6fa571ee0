/**
 * Applies the SQL files to the database. Files in `tables` are applied once each, in alphabetical order. Files in
 * `procedures` are all applied again after any change.
 */
import { createHash } from 'node:crypto';
import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { HostedDatabase, OpenTransaction } from './database.ts';

export interface Schema {
  tables: SqlFile[];
  procedures: SqlFile[];
  /** Changes whenever a file changes. */
  fingerprint: string;
}

interface SqlFile {
  name: string;
  statements: string;
}

export async function readSchema(folder: string): Promise<Schema> {
  const [tables, procedures] = await Promise.all(['tables', 'procedures'].map((part) => readFiles(join(folder, part))));
  const fingerprint = createHash('sha256')
    .update(JSON.stringify([tables, procedures]))
    .digest('hex')
    .slice(0, 12);
  return { tables: tables ?? [], procedures: procedures ?? [], fingerprint };
}

/** Updates the database to the schema. Each file of `tables` has its own transaction; the procedures share one. */
export async function applySchema(
  database: HostedDatabase,
  { tables, procedures, fingerprint }: Schema,
): Promise<void> {
  await database.transaction(({ run }) =>
    run(`
      create schema if not exists schema_files;
      create table if not exists schema_files.applied (name text primary key, applied_at timestamptz not null default now());
    `),
  );
  const applied = await database.sql<{ name: string }>('select name from schema_files.applied');
  const isApplied = (wanted: string) => applied.some(({ name }) => name === wanted);
  const version = `procedures ${fingerprint}`;
  if (isApplied(version)) return;
  for (const file of tables) if (!isApplied(file.name)) await applyWhole(database, [file], file.name);
  await applyWhole(database, procedures, version);
  await database.sql('select realtime.watch_published_tables()');
}

function applyWhole(database: HostedDatabase, files: SqlFile[], name: string): Promise<void> {
  return database.transaction(async (open) => {
    for (const file of files) await applyFile(open, file);
    // After any change, the procedures no longer match the tables and must be applied again.
    await open.run(`
      delete from schema_files.applied where name like 'procedures %';
      insert into schema_files.applied (name) values ('${name}');
    `);
  });
}

async function applyFile(open: OpenTransaction, { name, statements }: SqlFile): Promise<void> {
  await open.run(statements).catch((error) => {
    // Don't pass the original error as the cause: it would print the whole file.
    throw new Error(`The schema file ${name} cannot be applied: ${error instanceof Error ? error.message : error}`);
  });
}

async function readFiles(folder: string): Promise<SqlFile[]> {
  const names = (await readdir(folder)).filter((name) => name.endsWith('.sql')).sort();
  return Promise.all(names.map(async (name) => ({ name, statements: await readFile(join(folder, name), 'utf8') })));
}

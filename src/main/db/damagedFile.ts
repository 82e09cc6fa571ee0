/** Finds damage in the database file, and replaces the file without ever deleting it. */
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { open } from 'node:fs/promises';
import { backup, DatabaseSync } from 'node:sqlite';
import { pathToFileURL } from 'node:url';
import { Worker } from 'node:worker_threads';
import { codedError, messageOf } from '../../shared/errors/codedError.ts';
import { localFileStorageService as files } from '../services/storage/localFileStorageService.ts';

export const DATABASE_DAMAGED = 'local_database_damaged';

/** Copied into the memory at a time. */
const PAGES_PER_STEP = 2_000;

/** The copy that every tenth save leaves beside the file. */
export function copyPathOf(filePath: string): string {
  return `${filePath}.bak`;
}

/**
 * Loads a saved image into a database in memory. It reads every page once, which takes milliseconds: a damaged page
 * that is found only later would by then have been saved again, into the copy, too.
 */
export function loadImage(database: DatabaseSync, image: Uint8Array): void {
  let finding: unknown;
  try {
    database.deserialize(image);
    finding = database.prepare('PRAGMA quick_check(1)').get()?.quick_check;
  } catch (error) {
    finding = messageOf(error);
  }
  if (finding !== 'ok') throw codedError(DATABASE_DAMAGED, { message: String(finding) });
}

/** The same for a large file: other threads read, copy and check it. */
export async function loadInBackground(filePath: string): Promise<DatabaseSync> {
  // A file that can't be opened at all isn't damaged.
  await (await open(filePath)).close();
  // All connections of this process that use the name share the memory.
  const memory = `file:/${randomUUID()}?vfs=memdb`;
  const database = new DatabaseSync(memory);
  let finding: unknown;
  try {
    // Without it, the engine would look for journals beside the file, and may write some.
    const file = new DatabaseSync(new URL('?immutable=1', pathToFileURL(filePath)), { readOnly: true });
    try {
      await backup(file, memory, { rate: PAGES_PER_STEP });
    } finally {
      file.close();
    }
    [finding] = await once(new Worker(CHECK, { eval: true, workerData: memory }), 'message');
  } catch (error) {
    finding = messageOf(error);
  }
  if (finding === 'ok') return database;
  database.close();
  throw codedError(DATABASE_DAMAGED, { message: String(finding) });
}

const CHECK = `
  const { parentPort, workerData } = require('node:worker_threads');
  const { DatabaseSync } = require('node:sqlite');
  const database = new DatabaseSync(workerData);
  parentPort.postMessage(database.prepare('PRAGMA quick_check(1)').get().quick_check);
  database.close();
`;

/** When the copy was made; null if there is none, or if it is damaged as well. */
export function timeOfUsableCopy(filePath: string): Date | null {
  const copy = copyPathOf(filePath);
  const database = new DatabaseSync(':memory:');
  try {
    loadImage(database, files.readFileSync(copy));
    return files.statSync(copy).mtime;
  } catch {
    return null;
  } finally {
    database.close();
  }
}

/** Moves the damaged file aside, and puts the copy, or nothing, into its place. Returns the new path of the damaged file. */
export function replaceDamagedFile(filePath: string, { withCopy }: { withCopy: boolean }): string {
  const copy = copyPathOf(filePath);
  const aside = `${filePath}.damaged-${new Date().toISOString().replace(/[:.]/g, '-')}`;
  files.renameSync(filePath, aside);
  if (withCopy) files.writeFileAtomicSync(filePath, files.readFileSync(copy));
  // The next saves would replace it, and it may hold what is missing in an empty database.
  else if (files.existsSync(copy)) files.renameSync(copy, copyPathOf(aside));
  return aside;
}

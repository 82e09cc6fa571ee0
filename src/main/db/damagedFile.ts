/** Detects a damaged database file and replaces it. The damaged file is renamed, never deleted. */
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { open } from 'node:fs/promises';
import { backup, DatabaseSync } from 'node:sqlite';
import { pathToFileURL } from 'node:url';
import { Worker } from 'node:worker_threads';
import { codedError, messageOf } from '../../shared/errors/codedError.ts';
import { localFileStorageService as files } from '../services/storage/localFileStorageService.ts';

export const DATABASE_DAMAGED = 'local_database_damaged';

/** Number of database pages that one backup step copies into memory. */
const PAGES_PER_STEP = 2_000;

/** Returns the path of the backup copy, which every tenth save writes beside the database file. */
export function backupPathOf(filePath: string): string {
  return `${filePath}.bak`;
}

/**
 * Loads a saved image into an in-memory database and checks every page, which takes milliseconds. Throws
 * `DATABASE_DAMAGED` if the image is damaged. Without this check, later saves would overwrite the intact backup copy
 * with the damaged data.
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

/** Does the same as `loadImage` for a large file, but reads, copies and checks it on other threads. */
export async function loadInBackground(filePath: string): Promise<DatabaseSync> {
  // If the file can't be opened at all, this throws the system error: such a file isn't damaged.
  await (await open(filePath)).close();
  // All connections in this process that open this name share one in-memory database.
  const memory = `file:/${randomUUID()}?vfs=memdb`;
  const database = new DatabaseSync(memory);
  let finding: unknown;
  try {
    // Without `immutable`, SQLite would look for journal files beside the database and might create some.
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

/** Returns when the backup copy was made, or null if there is no copy or it is damaged as well. */
export function usableBackupTime(filePath: string): Date | null {
  const copy = backupPathOf(filePath);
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

/**
 * Renames the damaged file, unless it is missing, and restores the backup copy if requested. Returns the new path of the
 * damaged file.
 */
export function replaceDamagedFile(filePath: string, { withCopy }: { withCopy: boolean }): string {
  const copy = backupPathOf(filePath);
  const restored = `${filePath}.restored`;
  const aside = `${filePath}.damaged-${new Date().toISOString().replace(/[:.]/g, '-')}`;
  // Write the copy before moving the damaged file: if the disk is full, the next start has to ask again. Without any
  // file, it would start with an empty database.
  if (withCopy) files.writeFileAtomicSync(restored, files.readFileSync(copy));
  if (files.existsSync(filePath)) files.renameSync(filePath, aside);
  if (withCopy) files.renameSync(restored, filePath);
  // Keep the backup copy under another name: it may contain data that the new, empty database lacks, and later saves
  // would overwrite it.
  else if (files.existsSync(copy)) files.renameSync(copy, backupPathOf(aside));
  return aside;
}

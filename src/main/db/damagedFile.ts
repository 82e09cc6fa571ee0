/** Finds damage in the database file, and replaces the file without ever deleting it. */
import { DatabaseSync } from 'node:sqlite';
import { codedError, messageOf } from '../../shared/errors/codedError.ts';
import { localFileStorageService as files } from '../services/storage/localFileStorageService.ts';

export const DATABASE_DAMAGED = 'local_database_damaged';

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

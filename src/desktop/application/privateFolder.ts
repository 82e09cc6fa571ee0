/**
 * Folders that other users of this computer can't access. All users share the temporary folder on Linux, so a fixed name
 * there may already belong to somebody else, who could then read or exchange our files.
 */
import { chmodSync, lstatSync, mkdirSync, mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

const PRIVATE = 0o700;
const WRITABLE_BY_OTHERS = 0o022;

/** Replacements for folders whose name is taken by another user. */
const replacements = new Map<string, string>();

/** Returns the program's own folder with this name in the temporary folder. Call it again before each use. */
export function privateTempFolder(name: string): string {
  const user = process.getuid?.();
  const usual = join(tmpdir(), user === undefined ? name : `${name}-${user}`);
  if (makePrivateFolder(usual)) return usual;
  const replacement = replacements.get(usual);
  if (replacement && makePrivateFolder(replacement)) return replacement;
  const created = mkdtempSync(`${usual}-`);
  replacements.set(usual, created);
  return created;
}

/** Protects a folder of the user's own, which is in a place where other users can't create anything. */
export function protectFolder(folder: string): void {
  mkdirSync(folder, { recursive: true, mode: PRIVATE });
  chmodSync(folder, PRIVATE);
}

/**
 * Creates the folder if necessary. Returns false if another user owns it or could have put something into it. Its name
 * must not be used then.
 */
export function makePrivateFolder(folder: string): boolean {
  try {
    mkdirSync(folder, { recursive: true, mode: PRIVATE });
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
  }
  const status = lstatSync(folder);
  const user = process.getuid?.();
  if (!status.isDirectory()) return false;
  if (user === undefined) return true;
  if (status.uid !== user || status.mode & WRITABLE_BY_OTHERS) return false;
  if ((status.mode & 0o777) !== PRIVATE) chmodSync(folder, PRIVATE);
  return true;
}

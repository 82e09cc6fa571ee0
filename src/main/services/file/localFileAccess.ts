/**
 * Decides which local files a window may name by path: those in the program's own folders, and those that the user has
 * selected in a dialog. This check is needed because windows also receive paths from boards and records of other users.
 */
import { realpath } from 'node:fs/promises';
import { codedError } from '../../../shared/errors/codedError.ts';
import { isLibraryFileType } from '../../../shared/fileLibrary/boardFileLibraryFilePolicy.ts';
import { PATHS } from '../../utils/appPaths.ts';
import { localFileStorageService as files } from '../storage/localFileStorageService.ts';

const OWN_FOLDERS = [
  ...[PATHS.ASSET_DIR, PATHS.TEMP_DIR, PATHS.MODEL_DIR, PATHS.LIBRARY_DIR, PATHS.HISTORY_DIR],
  PATHS.OFFICE_EDIT_DIR,
];
const chosen = new Set<string>();

export function rememberChosenFiles(...paths: readonly string[]): void {
  for (const path of paths) chosen.add(files.resolve(path));
}

/** Returns whether the user has selected or dropped the file since the program started. */
export function isChosenFile(path: string): boolean {
  return chosen.has(files.resolve(path));
}

/** Reads a file that a page names instead of sending its bytes. Throws unless the user has selected the file. */
export async function readChosenFile(path: string, maxBytes: number): Promise<Uint8Array> {
  if (!isChosenFile(path)) throw codedError('local_file_access_denied');
  const status = await files.stat(path);
  if (!status.isFile() || status.size > maxBytes) throw codedError('local_file_invalid');
  return files.readFile(path);
}

/** Returns the real path of the file, with all links resolved. */
export async function requireReadableFile(path: unknown): Promise<string> {
  const named = typeof path === 'string' && path.trim() ? files.resolve(path) : null;
  if (!named) throw codedError('local_file_path_required');
  // Give the same error for missing files, so that a window can't find out which files exist.
  const real = await realpath(named).catch(() => null);
  if (chosen.has(named) && real) return real;
  const folders = await Promise.all(OWN_FOLDERS.map((folder) => realpath(folder()).catch(() => null)));
  if (real && folders.some((folder) => folder && real.startsWith(folder + files.sep))) return real;
  throw codedError('local_file_access_denied');
}

/** Only known types may be opened in other programs: each system has many types that run code when they are opened. */
export async function requireOpenableFile(path: unknown): Promise<string> {
  const file = await requireReadableFile(path);
  if (!isLibraryFileType(files.basename(file))) throw codedError('local_file_type_refused');
  return file;
}

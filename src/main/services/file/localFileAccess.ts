/**
 * The local files that a window may name by path: those in the program's own folders, and those that the user chose in a
 * dialog. Paths also reach windows from boards and records that others wrote.
 */
import { realpath } from 'node:fs/promises';
import { codedError } from '../../../shared/errors/codedError.ts';
import { PATHS } from '../../utils/appPaths.ts';
import { localFileStorageService as files } from '../storage/localFileStorageService.ts';

const OWN_FOLDERS = [
  ...[PATHS.ASSET_DIR, PATHS.TEMP_DIR, PATHS.MODEL_DIR, PATHS.LIBRARY_DIR, PATHS.HISTORY_DIR],
  PATHS.OFFICE_EDIT_DIR,
];
/** Opening one of these starts it. */
const PROGRAM_EXTENSIONS = new Set(
  (
    'app appimage appref-ms bat chm cmd com command cpl desktop exe gadget hta inf ins jar jnlp jse lnk msc msi msp pif ' +
    'pl ps1 psc1 py rb reg run scf scpt scr sct sh shb terminal tool url vb vbe vbs vbscript workflow ws wsc wsf wsh'
  ).split(' '),
);

const chosen = new Set<string>();

export function noteChosenFiles(...paths: readonly string[]): void {
  for (const path of paths) chosen.add(files.resolve(path));
}

/** Whether the user picked or dropped it since the program started. */
export function isChosenFile(path: string): boolean {
  return chosen.has(files.resolve(path));
}

/** For files that a page names instead of sending their bytes. It can't have other files read than those of the user. */
export async function readChosenFile(path: string, maxBytes: number): Promise<Uint8Array> {
  if (!isChosenFile(path)) throw codedError('local_file_access_denied');
  const status = await files.stat(path);
  if (!status.isFile() || status.size > maxBytes) throw codedError('local_file_invalid');
  return files.readFile(path);
}

/** The file itself, without the links on the way to it. */
export async function requireReadableFile(path: unknown): Promise<string> {
  const named = typeof path === 'string' && path.trim() ? files.resolve(path) : null;
  if (!named) throw codedError('local_file_path_required');
  // The existence of other files is nobody's business either.
  const real = await realpath(named).catch(() => null);
  if (chosen.has(named) && real) return real;
  const folders = await Promise.all(OWN_FOLDERS.map((folder) => realpath(folder()).catch(() => null)));
  if (real && folders.some((folder) => folder && real.startsWith(folder + files.sep))) return real;
  throw codedError('local_file_access_denied');
}

export async function requireOpenableFile(path: unknown): Promise<string> {
  const file = await requireReadableFile(path);
  if (PROGRAM_EXTENSIONS.has(files.extname(file).slice(1).toLowerCase())) throw codedError('local_file_is_program');
  return file;
}

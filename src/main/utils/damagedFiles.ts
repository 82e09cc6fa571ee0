/**
 * Journals and outboxes store unfinished work in small files. One damaged file must never block the others, so it is
 * moved into a folder next to them: support or a newer release may still be able to read it.
 */
import { codeOf, messageOf } from '../../shared/errors/codedError.ts';
import { parsedJson } from '../../shared/records/looseValues.ts';
import { type LocalFileStorage, localFileStorageService } from '../services/storage/localFileStorageService.ts';

const DAMAGED_FOLDER = 'damaged';
/** Each entry can contain an image, so only the latest ones are kept. */
const MAX_KEPT = 32;
/** These errors are caused by the computer or its disk, not by the file. It may be readable a moment later. */
const TEMPORARY_CODES = [
  ...['EMFILE', 'ENFILE', 'ENOMEM', 'EAGAIN', 'EBUSY', 'EINTR', 'ETIMEDOUT'],
  ...['ENOSPC', 'EDQUOT', 'EROFS'],
  // The disk fails, or a network or USB drive was disconnected.
  ...['EIO', 'ENODEV', 'ENXIO', 'ESTALE', 'ENOTCONN', 'ECONNRESET', 'ECONNABORTED', 'ECONNREFUSED'],
  ...['EHOSTDOWN', 'EHOSTUNREACH', 'ENETDOWN', 'ENETUNREACH', 'EREMOTEIO', 'ESHUTDOWN'],
  // Node reports less common errors of Windows with this code, for example if a cloud drive isn't running.
  'UNKNOWN',
  // Virus scanners lock files for a moment.
  ...(process.platform === 'win32' ? ['EACCES', 'EPERM'] : []),
];

type Files = Pick<LocalFileStorage, 'basename' | 'dirname' | 'join' | 'makeDir' | 'readDir' | 'removeDir' | 'rename'>;

/**
 * Reads one entry. If it is damaged, its files are set aside, and null is returned. Throws if the entry can't be read
 * at the moment, because setting it aside would lose sound work.
 */
export async function readOrSetAside<Result>(
  paths: readonly string[],
  read: () => Promise<Result>,
  files?: Files,
): Promise<Result | null> {
  try {
    return await read();
  } catch (error) {
    if (!isDamage(error)) throw error;
    await setAsideDamaged(paths, error, files);
    return null;
  }
}

/**
 * Like `readOrSetAside`, but also returns null if the entry can't be read at the moment, so that one locked file
 * doesn't stop all other uploads. Only for callers that find the entry again later. A cleanup must not use it, because
 * it would delete what the entry needs.
 */
export async function readOrSkip<Result>(
  paths: readonly string[],
  read: () => Promise<Result>,
  files?: Files,
): Promise<Result | null> {
  try {
    return await readOrSetAside(paths, read, files);
  } catch (error) {
    if (codeOf(error) === null) throw error;
    console.warn('[files] unfinished work that is locked has to wait:', codeOf(error));
    return null;
  }
}

/**
 * Returns undefined if the file is missing or damaged. Throws if it can't be read at the moment: callers that write the
 * file again would lose its content.
 */
export async function readJsonIfSound(path: string, files: Pick<LocalFileStorage, 'readFile'>): Promise<unknown> {
  try {
    const bytes = await files.readFile(path);
    return parsedJson(bytes.toString('utf8'));
  } catch (error) {
    if (!isDamage(error)) throw error;
    return undefined;
  }
}

/** Returns whether an error that occurred while reading an entry means that the entry is damaged. */
export function isDamage(error: unknown): boolean {
  // Errors without a code are bugs of this program.
  return codeOf(error) !== null && !isTemporary(error);
}

function isTemporary(error: unknown): boolean {
  const code = codeOf(error) ?? '';
  const isAccountGone = /_account_(changed|signed_out)$/.test(code);
  return TEMPORARY_CODES.includes(code) || isAccountGone || (error instanceof Error && isTemporary(error.cause));
}

/** Never throws: callers skip the entry in any case, also if it can't be moved. Paths that don't exist are ignored. */
export async function setAsideDamaged(
  paths: readonly string[],
  reason: unknown,
  files: Files = localFileStorageService,
): Promise<void> {
  console.warn('[files] damaged unfinished work is set aside:', codeOf(reason) ?? messageOf(reason));
  for (const path of paths) {
    const name = files.basename(path);
    try {
      const folder = files.join(files.dirname(path), DAMAGED_FOLDER);
      await files.makeDir(folder, { recursive: true, mode: 0o700 });
      // All times have the same number of digits, so the names are sorted by time.
      await files.rename(path, files.join(folder, `${Date.now()}-${name}`));
      const kept = (await files.readDir(folder)).sort();
      for (const old of kept.slice(0, -MAX_KEPT)) await files.removeDir(files.join(folder, old));
    } catch (error) {
      if (codeOf(error) === 'ENOENT') continue;
      console.warn('[files] a damaged file could not be moved:', name, codeOf(error) ?? messageOf(error));
    }
  }
}

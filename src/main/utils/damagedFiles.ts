/**
 * Moves damaged files of unfinished work into a folder next to them. One damaged file must never block the others, and
 * support or a newer release may still be able to read it.
 */
import { codeOf, messageOf } from '../../shared/errors/codedError.ts';
import { type LocalFileStorage, localFileStorageService } from '../services/storage/localFileStorageService.ts';

const DAMAGED_FOLDER = 'damaged';
/** Each entry can contain an image, so only the latest ones are kept. */
const MAX_KEPT = 32;

type Files = Pick<LocalFileStorage, 'basename' | 'dirname' | 'join' | 'makeDir' | 'readDir' | 'removeDir' | 'rename'>;

/** Never throws: callers skip the entry in any case, also if it can't be moved. */
export async function setAsideDamaged(
  paths: readonly string[],
  reason: unknown,
  files: Files = localFileStorageService,
): Promise<void> {
  const code = codeOf(reason) ?? messageOf(reason);
  for (const path of paths) {
    const name = files.basename(path);
    console.warn('[files] damaged unfinished work is set aside:', code, files.basename(files.dirname(path)), name);
    try {
      const folder = files.join(files.dirname(path), DAMAGED_FOLDER);
      await files.makeDir(folder, { recursive: true, mode: 0o700 });
      // All times have the same number of digits, so the names are sorted by time.
      await files.rename(path, files.join(folder, `${Date.now()}-${name}`));
      const kept = (await files.readDir(folder)).sort();
      for (const old of kept.slice(0, -MAX_KEPT)) await files.removeDir(files.join(folder, old));
    } catch (error) {
      console.warn('[files] a damaged file could not be moved:', codeOf(error) ?? messageOf(error));
    }
  }
}

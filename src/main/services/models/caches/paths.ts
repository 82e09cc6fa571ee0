import type { Stats } from 'node:fs';
import { type LocalFileStorage, localFileStorageService } from '../../storage/localFileStorageService.ts';

export type CacheFiles = Pick<
  LocalFileStorage,
  | 'basename'
  | 'createReadStream'
  | 'dirname'
  | 'ensureDir'
  | 'isAbsolute'
  | 'join'
  | 'lstat'
  | 'makeDir'
  | 'readDir'
  | 'readFile'
  | 'realpath'
  | 'relative'
  | 'removeDir'
  | 'rename'
  | 'resolve'
  | 'sep'
  | 'updateTimesSync'
  | 'writeFile'
>;

/** Returns true for everything below the folder, and false for the folder itself. */
export function isBelow(folder: string, path: string, files: CacheFiles = localFileStorageService): boolean {
  const relative = files.relative(files.resolve(folder), files.resolve(path));
  return relative !== '' && relative !== '..' && !relative.startsWith(`..${files.sep}`) && !files.isAbsolute(relative);
}

/** Returns the status of the path itself, not of a link's target. Returns null if nothing exists there. */
export async function statusOf(path: string, files: CacheFiles = localFileStorageService): Promise<Stats | null> {
  return files.lstat(path).catch((error: NodeJS.ErrnoException) => {
    if (error.code === 'ENOENT') return null;
    throw error;
  });
}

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

/** True for everything below the folder, false for the folder itself. */
export function isBelow(folder: string, path: string, files: CacheFiles = localFileStorageService): boolean {
  const relative = files.relative(files.resolve(folder), files.resolve(path));
  return relative !== '' && relative !== '..' && !relative.startsWith(`..${files.sep}`) && !files.isAbsolute(relative);
}

/** Looks at the path itself, not at what a link points to. Returns null if nothing is there. */
export async function statusOf(path: string, files: CacheFiles = localFileStorageService): Promise<Stats | null> {
  return files.lstat(path).catch((error: NodeJS.ErrnoException) => {
    if (error.code === 'ENOENT') return null;
    throw error;
  });
}

/** Notices that a file was replaced or rewritten between a first look at it and its use. */
import { constants, type Stats } from 'node:fs';
import type { FileHandle } from 'node:fs/promises';
import { vrScopedLocalFileStorageService as files } from '../account/vrScopedLocalFileStorageService.ts';

/** Times in milliseconds, with fractions. */
export interface FileIdentity {
  readonly size: number;
  readonly mtimeMs: number;
  readonly ctimeMs: number;
  readonly dev: number;
  readonly ino: number;
}

export function fileIdentityOf({ size, mtimeMs, ctimeMs, dev, ino }: Stats): FileIdentity {
  return { size, mtimeMs, ctimeMs, dev, ino };
}

/** Pass the status of the path itself (`lstat`): a link is never the same file. */
export function sameFileIdentity(status: Stats, identity: FileIdentity): boolean {
  return (
    status.isFile() &&
    status.size === identity.size &&
    status.mtimeMs === identity.mtimeMs &&
    status.ctimeMs === identity.ctimeMs &&
    status.dev === identity.dev &&
    status.ino === identity.ino
  );
}

/** For reading. The handle keeps to this very file, whatever the path names later. */
export async function openSameFile(path: string, identity: FileIdentity, changed: () => Error): Promise<FileHandle> {
  const handle = await files.open(path, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0));
  try {
    if (!sameFileIdentity(await handle.stat(), identity)) throw changed();
    return handle;
  } catch (error) {
    await handle.close();
    throw error;
  }
}

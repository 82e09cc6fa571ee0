/** Detects whether a file was replaced or changed between checking it and using it. */
import { constants, type Stats } from 'node:fs';
import type { FileHandle } from 'node:fs/promises';
import { vrScopedLocalFileStorageService as files } from '../account/vrScopedLocalFileStorageService.ts';

/** Times are in milliseconds with fractions. */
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

/** Pass the result of `lstat`, so that a link never counts as the same file. */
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

/** Opens the file for reading. The handle keeps referring to this file, even if the path later leads to another one. */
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

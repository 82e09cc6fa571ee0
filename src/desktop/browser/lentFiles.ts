/**
 * Copies of the user's files that the browser can read. As root, the browser runs as another user, who may not enter the
 * folders of the first.
 */
import { randomUUID } from 'node:crypto';
import { chmodSync, constants, mkdtempSync, rmSync } from 'node:fs';
import { chmod, chown, copyFile, mkdir } from 'node:fs/promises';
import { basename, join } from 'node:path';
import type { User } from './browserProfile.ts';

export interface LentFiles {
  lend(path: string): Promise<string>;
  /** Also for paths that were never lent, which it returns unchanged. */
  originalOf(path: string): string;
}

const SHARED_FOLDER = '/var/tmp';
/** Others may go through the folder to a file that they know, but not list it. */
const PASSAGE = 0o711;

export function createLentFiles({ uid, gid }: User): LentFiles {
  const originals = new Map<string, string>();
  let folder: string | null = null;

  function folderForCopies(): string {
    if (folder) return folder;
    const created = mkdtempSync(join(SHARED_FOLDER, 'tarvexbrd-files-'));
    chmodSync(created, PASSAGE);
    process.once('exit', () => rmSync(created, { recursive: true, force: true }));
    folder = created;
    return created;
  }

  return {
    async lend(path) {
      // A folder for each, because pages see the name of the file.
      const place = join(folderForCopies(), randomUUID());
      await mkdir(place, { mode: PASSAGE });
      const copy = join(place, basename(path));
      await copyFile(path, copy, constants.COPYFILE_FICLONE);
      await chown(copy, uid, gid);
      await chmod(copy, 0o400);
      originals.set(copy, path);
      return copy;
    },
    originalOf: (path) => originals.get(path) ?? path,
  };
}

/**
 * Creates copies of the user's files that the browser can read. When the program runs as root, the browser runs as
 * another user, who can't read root's files.
 */
import { randomUUID } from 'node:crypto';
import { chmodSync, constants, lstatSync, mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { chmod, chown, copyFile, mkdir } from 'node:fs/promises';
import { basename, join } from 'node:path';
import type { User } from './browserProfile.ts';

export interface ReadableCopies {
  createCopy(path: string): Promise<string>;
  /** Returns the original path of a copy. Any other path is returned unchanged. */
  originalOf(path: string): string;
}

const SHARED_FOLDER = '/var/tmp';
/** Contains the id of the process, so that the copies of a killed program are recognized. */
const FOLDER_NAME = /^tarvexbrd-files-(\d+)-\w+$/;
/** A program in another container has process ids of its own and may seem to be dead. */
const LEFTOVER_LIFE_MS = 24 * 60 * 60_000;
/** Other users can open a file in the folder if they know its name, but can't list the folder. */
const PASSAGE = 0o711;

export function createReadableCopies({ uid, gid }: User): ReadableCopies {
  const originals = new Map<string, string>();
  let folder: string | null = null;

  function folderForCopies(): string {
    if (folder) return folder;
    removeLeftovers();
    const created = mkdtempSync(join(SHARED_FOLDER, `tarvexbrd-files-${process.pid}-`));
    chmodSync(created, PASSAGE);
    process.once('exit', () => rmSync(created, { recursive: true, force: true }));
    folder = created;
    return created;
  }

  return {
    async createCopy(path) {
      // Each copy gets its own folder, so that it can keep its file name, which pages can see.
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

/** Deletes the copies of killed programs. They would even survive a restart of the computer. */
function removeLeftovers(): void {
  for (const name of readdirSync(SHARED_FOLDER)) {
    const processId = Number(FOLDER_NAME.exec(name)?.[1]);
    if (!processId || isRunning(processId)) continue;
    const leftover = join(SHARED_FOLDER, name);
    try {
      const { uid, mtimeMs } = lstatSync(leftover);
      // Another user could make root delete other files through a folder of this name.
      const isOwn = uid === process.getuid?.();
      if (isOwn && mtimeMs < Date.now() - LEFTOVER_LIFE_MS) rmSync(leftover, { recursive: true, force: true });
    } catch {
      // Another start is deleting it.
    }
  }
}

function isRunning(processId: number): boolean {
  try {
    process.kill(processId, 0);
    return true;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code !== 'ESRCH';
  }
}

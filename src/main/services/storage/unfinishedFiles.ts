/**
 * Files are written with a temporary name next to their final path, which can be in any folder of the user. A killed
 * program can't delete them, so each one is recorded in the program's own folder, and the next start deletes what
 * remains.
 */
import { randomUUID } from 'node:crypto';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { PATHS } from '../../utils/appPaths.ts';
import { forEachIndependently } from '../../utils/independentItems.ts';
import { localFileStorageService as files } from './localFileStorageService.ts';

const SUFFIX = '.part';

export type UnfinishedFiles = ReturnType<typeof createUnfinishedFiles>;

export function createUnfinishedFiles(folder: () => string) {
  const run = randomUUID();

  return {
    /**
     * Returns a hidden name in the folder of the final file, so that the file can be renamed. Long names are shortened,
     * because a file name can have only 255 bytes, and a Korean character takes 3 of them.
     */
    nameFor: (destination: string) =>
      files.join(files.dirname(destination), `.${files.basename(destination).slice(0, 50)}.${randomUUID()}${SUFFIX}`),

    /** Afterwards, deletes the temporary file if `write` has left it. */
    async withTemporaryFile<Result>(temp: string, write: () => Promise<Result>): Promise<Result> {
      const note = files.join(folder(), `${run}.${randomUUID()}`);
      try {
        await files.ensureDir(folder());
        await files.writeFile(note, temp);
      } catch (error) {
        // Continue without the record. If the system disk is full, the user can still save to another disk.
        console.warn('[files] unfinished file not recorded:', messageOf(error));
      }
      try {
        return await write();
      } finally {
        // Only the result of the write matters. If the file could not be deleted, its record is kept.
        const isRemoved = await files.removeFile(temp).then(
          () => true,
          () => false,
        );
        if (isRemoved) await files.removeFile(note).catch(() => {});
      }
    },

    async removeLeftovers(): Promise<void> {
      const notes = await files.readDir(folder()).catch(() => []);
      const leftovers = notes.filter((name) => !name.startsWith(run));
      await forEachIndependently(leftovers, '[files] unfinished file remains:', async (name) => {
        const note = files.join(folder(), name);
        const temp = String(await files.readFile(note));
        // The records may be damaged, so delete only files with our suffix, and never a finished file.
        if (files.isAbsolute(temp) && temp.endsWith(SUFFIX)) await files.removeFile(temp);
        await files.removeFile(note);
      });
    },
  };
}

export const unfinishedFiles = createUnfinishedFiles(PATHS.UNFINISHED_FILES_DIR);

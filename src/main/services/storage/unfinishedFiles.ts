/**
 * Files are written under a temporary name beside their final place, which can be any folder of the user's. A killed program
 * can't remove them, so each has a note in the program's own folder, and the next start removes what is left.
 */
import { randomUUID } from 'node:crypto';
import { PATHS } from '../../utils/appPaths.ts';
import { localFileStorageService as files } from './localFileStorageService.ts';

const SUFFIX = '.part';

export type UnfinishedFiles = ReturnType<typeof createUnfinishedFiles>;

export function createUnfinishedFiles(folder: () => string) {
  const run = randomUUID();

  return {
    /** Hidden, and in the folder of the final file, so that it can be renamed to it. */
    nameFor: (destination: string) =>
      files.join(files.dirname(destination), `.${files.basename(destination).slice(0, 100)}.${randomUUID()}${SUFFIX}`),

    /** Whatever `write` leaves under the temporary name is removed at its end. */
    async withTemporaryFile<Result>(temp: string, write: () => Promise<Result>): Promise<Result> {
      const note = files.join(folder(), `${run}.${randomUUID()}`);
      await files.ensureDir(folder());
      await files.writeFile(note, temp);
      try {
        return await write();
      } finally {
        // The outcome of the write is what counts. A file that could not be removed keeps its note.
        const isRemoved = await files.removeFile(temp).then(
          () => true,
          () => false,
        );
        if (isRemoved) await files.removeFile(note).catch(() => {});
      }
    },

    async removeLeftovers(): Promise<void> {
      const notes = await files.readDir(folder()).catch(() => []);
      for (const name of notes) {
        if (name.startsWith(run)) continue;
        const note = files.join(folder(), name);
        const temp = String(await files.readFile(note));
        // The notes could be damaged, and must never cost a finished file.
        if (files.isAbsolute(temp) && temp.endsWith(SUFFIX)) await files.removeFile(temp);
        await files.removeFile(note);
      }
    },
  };
}

export const unfinishedFiles = createUnfinishedFiles(PATHS.UNFINISHED_FILES_DIR);

/**
 * Stores which files the user has dropped on boards, by upload. A page names them by path and must not be able to
 * upload any others. They are stored until they are on their boards, because the page continues the same uploads after
 * a restart.
 */
import { z } from 'zod';
import { messageOf } from '../../../../shared/errors/codedError.ts';
import { PATHS } from '../../../utils/appPaths.ts';
import { readJsonIfSound } from '../../../utils/damagedFiles.ts';
import { localFileStorageService as files } from '../../storage/localFileStorageService.ts';
import { isChosenFile, requireReadableFile } from '../localFileAccess.ts';

const FILE_NAME = 'chosen-documents.json';
/** The files of abandoned uploads are removed only when this limit is reached. */
const MAX_UPLOADS = 500;

const storedPaths = z.array(z.tuple([z.string(), z.string()]));

export function createChosenDocuments() {
  const fileOf = () => files.join(PATHS.USER_DATA_DIR(), FILE_NAME);
  let loaded: Promise<Map<string, string>> | null = null;

  function load(): Promise<Map<string, string>> {
    loaded ??= readJsonIfSound(fileOf(), files)
      .then((stored) => new Map(storedPaths.safeParse(stored).data))
      .catch((error: unknown) => {
        // Read it again next time. With an empty list, the uploads of the last session would be refused and forgotten.
        loaded = null;
        throw error;
      });
    return loaded;
  }

  async function store(paths: ReadonlyMap<string, string>): Promise<void> {
    await files
      .writeJson(fileOf(), [...paths].slice(-MAX_UPLOADS))
      .catch((error: unknown) => console.warn('[board-documents] a chosen file was not stored:', messageOf(error)));
  }

  return {
    /** Throws unless the user has selected the file for this upload, or the file belongs to the program. */
    async require({ operationKey, filePath }: { operationKey: string; filePath: string }): Promise<void> {
      const paths = await load();
      if (paths.get(operationKey) === filePath) return;
      if (!isChosenFile(filePath)) await requireReadableFile(filePath);
      paths.set(operationKey, filePath);
      await store(paths);
    },

    async has(operationKey: string): Promise<boolean> {
      return (await load()).has(operationKey);
    },

    async forget(operationKey: string): Promise<void> {
      // The document is stored already, and an entry that remains does no harm.
      const paths = await load().catch(() => null);
      if (paths?.delete(operationKey)) await store(paths);
    },
  };
}

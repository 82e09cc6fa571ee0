/** Access to folders in the user data that does not follow symbolic links. */
import { codedError } from '../../../../shared/errors/codedError.ts';
import { createDurableFiles } from '../../../utils/durableFiles.ts';
import type { LocalFileStorage } from '../../storage/localFileStorageService.ts';

export type SafeFolders = ReturnType<typeof createSafeFolders>;

export function createSafeFolders(storage: LocalFileStorage, userDataDir: string) {
  const files = createDurableFiles(storage);
  const invalid = () => codedError('team_asset_upload_v2_store_path_invalid');

  /** Returns false if the folder does not exist. */
  async function open(folder: string, { create = false } = {}): Promise<boolean> {
    if (create) await storage.makeDir(folder, { recursive: true, mode: 0o700 });
    const status = await files.statusOf(folder);
    if (!status) return false;
    const inside = storage.relative(userDataDir, folder);
    const isInside = inside !== '' && !inside.startsWith('..') && !storage.isAbsolute(inside);
    if (!status.isDirectory() || !isInside || !(await files.statusOf(userDataDir))?.isDirectory()) throw invalid();
    const [root, real] = await Promise.all([storage.realpath(userDataDir), storage.realpath(folder)]);
    if (files.pathKey(storage.join(root, inside)) !== files.pathKey(real)) throw invalid();
    return true;
  }

  return {
    open,
    /** Returns the names in a folder, or an empty list if it does not exist. */
    async list(folder: string): Promise<string[]> {
      return (await open(folder)) ? storage.readDir(folder) : [];
    },
    /** Renames the folder before deleting it, so that a later scan can complete an interrupted deletion. */
    async removeThrough(folder: string, removalName: string): Promise<void> {
      const parent = storage.dirname(folder);
      const removal = storage.join(parent, removalName);
      if (removal !== folder) {
        if (await files.statusOf(removal)) throw codedError('team_asset_upload_v2_store_corrupt');
        await storage.rename(folder, removal);
        await files.flushFolder(parent);
      }
      await storage.removeDir(removal);
      await files.flushFolder(parent);
    },
  };
}

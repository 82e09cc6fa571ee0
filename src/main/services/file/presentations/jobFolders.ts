/** Folders in the system's temporary folder, one for each conversion and named by a random id. */
import { randomUUID as platformRandomUUID } from 'node:crypto';
import type { Stats } from 'node:fs';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { isUuid } from '../../../../shared/records/shapes.ts';
import { localFileStorageService as files } from '../../storage/localFileStorageService.ts';

export interface JobFolder {
  path: string;
  /** Removes the folder with everything in it, once. */
  dispose(): Promise<void>;
}

const LEFTOVER_LIFE_MS = 24 * 60 * 60_000;

export async function createJobFolder(root: string, randomUUID = platformRandomUUID): Promise<JobFolder> {
  const path = files.join(root, randomUUID());
  await files.ensureDir(root);
  await files.makeDir(path, { mode: 0o700 });
  const created = folderIdentity(await files.lstat(path));
  let removal: Promise<void> | null = null;

  async function remove(): Promise<void> {
    // Other programs can write to the temporary folder. Only what was created here may be deleted.
    const status = await files.lstat(path).catch(() => null);
    if (!status) return;
    if (folderIdentity(status) !== created) throw codedError('board_document_presentation_job_folder_changed');
    await files.removeDir(path);
  }

  return {
    path,
    dispose() {
      removal ??= remove().catch((error: unknown) => {
        removal = null;
        throw error;
      });
      return removal;
    },
  };
}

/** After a crash, or when a window vanished, nobody removes the folder of the conversion. */
export async function removeLeftovers(root: string): Promise<void> {
  const folders = await files.readDir(root).catch(() => []);
  for (const folder of folders.filter(isUuid).map((name) => files.join(root, name))) {
    const status = await files.lstat(folder).catch(() => null);
    // A folder that can't be removed belongs to another user.
    if (status && status.mtimeMs < Date.now() - LEFTOVER_LIFE_MS) await files.removeDir(folder).catch(() => {});
  }
}

function folderIdentity(status: Stats): string {
  return status.isDirectory() ? `${status.dev}|${status.ino}` : '';
}

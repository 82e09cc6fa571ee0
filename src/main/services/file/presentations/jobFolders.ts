/** Creates a folder with a random id in the system's temporary folder for each conversion. */
import { randomUUID as platformRandomUUID } from 'node:crypto';
import type { Stats } from 'node:fs';
import { makePrivateFolder } from '../../../../desktop/application/privateFolder.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { isUuid } from '../../../../shared/records/shapes.ts';
import { localFileStorageService as files } from '../../storage/localFileStorageService.ts';

export interface JobFolder {
  path: string;
  /** Deletes the folder with its content, once. */
  dispose(): Promise<void>;
}

const LEFTOVER_LIFE_MS = 24 * 60 * 60_000;

export async function createJobFolder(root: string, randomUUID = platformRandomUUID): Promise<JobFolder> {
  const path = files.join(root, randomUUID());
  if (!makePrivateFolder(root)) throw codedError('board_document_presentation_job_folder_unsafe');
  await files.makeDir(path, { mode: 0o700 });
  const created = folderIdentity(await files.lstat(path));
  let removal: Promise<void> | null = null;

  async function remove(): Promise<void> {
    // Other programs can write to the temporary folder, so delete only what was created here.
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

/** Deletes the folders of conversions that a crash or a closed window has left. */
export async function removeLeftovers(root: string): Promise<void> {
  const folders = await files.readDir(root).catch(() => []);
  for (const folder of folders.filter(isUuid).map((name) => files.join(root, name))) {
    const status = await files.lstat(folder).catch(() => null);
    // Ignore errors: a folder that can't be deleted belongs to another user.
    if (status && status.mtimeMs < Date.now() - LEFTOVER_LIFE_MS) await files.removeDir(folder).catch(() => {});
  }
}

function folderIdentity(status: Stats): string {
  return status.isDirectory() ? `${status.dev}|${status.ino}` : '';
}

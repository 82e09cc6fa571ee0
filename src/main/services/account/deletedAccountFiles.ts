/** Removes what only a deleted account could open again: nobody else would ever see it or free its disk space. */
import { pause } from '../../../shared/async/pause.ts';
import { codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import { PATHS } from '../../utils/appPaths.ts';
import {
  DRAWING_ACCOUNTS_DIR,
  DRAWING_TEAM_ACCOUNTS_DIR,
  drawingAccountStorageKey,
} from '../drawing/drawingAccountScope.ts';
import { findCopiesOfAccount } from '../office/workingCopies.ts';
import { localFileStorageService as files } from '../storage/localFileStorageService.ts';
import { accountStorageKey as tourStorageKey } from '../vr/account/vrAccountScope.ts';
import { accountRootOf as tourFolderOf } from '../vr/account/vrPathBoundary.ts';
import { JOURNAL_DIR_NAME } from './accountWriteLeaseRecoveryJournal.ts';

const RETRY_MS = 1_000;

/** Call it after the sign-out, when no window writes for the account any more. What cannot be removed is only logged. */
export async function removeFilesOfDeletedAccount(userId: string): Promise<void> {
  const found = await Promise.all([foldersNamedBy(userId), findCopiesOfAccount(userId)]);
  for (const folder of [...foldersOf(userId), ...found.flat()]) {
    // The last write of a window that was just closed may still be under way.
    await files
      .removeDir(folder)
      .catch(() => pause(RETRY_MS).then(() => files.removeDir(folder)))
      .catch((error: unknown) => {
        console.warn('[Auth] Files of a deleted account remain:', codeOf(error) ?? messageOf(error));
      });
  }
}

function foldersOf(userId: string): string[] {
  const key = drawingAccountStorageKey(userId);
  return [
    files.join(PATHS.IMAGE_EDITOR_DRAFT_DIR(), 'accounts', key),
    files.join(PATHS.DRAWING_DIR(), DRAWING_ACCOUNTS_DIR, key),
    files.join(PATHS.DRAWING_DIR(), DRAWING_TEAM_ACCOUNTS_DIR, key),
    tourFolderOf({ storageKey: tourStorageKey(userId) }),
  ];
}

/**
 * Upload journals and card pictures. As long as a journal names an image, the cleanup of unused images keeps the image.
 * The lease journal stays: a hand-back that is still running would fail without it, and that refuses all later writes.
 */
async function foldersNamedBy(userId: string): Promise<string[]> {
  const root = PATHS.USER_DATA_DIR();
  const names = (await files.readDir(root).catch(() => [])).filter((name) => name !== JOURNAL_DIR_NAME);
  const folders = names.map((name) => files.join(root, name, userId));
  const exist = await Promise.all(folders.map(files.exists));
  return folders.filter((_folder, index) => exist[index]);
}

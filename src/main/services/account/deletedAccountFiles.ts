/** Deletes the files of a deleted account. Nobody else could open them, so they would only take up disk space. */
import { pause } from '../../../shared/async/pause.ts';
import { codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import { getDb } from '../../db/index.ts';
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

/**
 * Call this after the sign-out, when no window writes for the account any more. Files that cannot be deleted are
 * logged.
 */
export async function removeFilesOfDeletedAccount(userId: string): Promise<void> {
  await removeLibrary(userId).catch((error: unknown) => {
    console.warn('[Auth] The library of a deleted account remains:', codeOf(error) ?? messageOf(error));
  });
  const { maskDraftFolderOf } = await import('../models/caches/maskDraftCache.ts');
  const found = await Promise.all([foldersNamedBy(userId), findCopiesOfAccount(userId)]);
  for (const folder of [...foldersOf(userId), maskDraftFolderOf(userId), ...found.flat()]) {
    // A window that was just closed may still be finishing its last write.
    await files
      .removeDir(folder)
      .catch(() => pause(RETRY_MS).then(() => files.removeDir(folder)))
      .catch((error: unknown) => {
        console.warn('[Auth] Files of a deleted account remain:', codeOf(error) ?? messageOf(error));
      });
  }
}

async function removeLibrary(userId: string): Promise<void> {
  const { createLibraryRepository } = await import('../library/libraryRepository.ts');
  await createLibraryRepository(getDb()).deleteAll(userId);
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
 * Returns the folders with the account's upload journals and card images. While a journal names an image, the cleanup
 * of unused images keeps that image. The lease journal is not deleted: a running release would fail without it, and all
 * later writes would be refused.
 */
async function foldersNamedBy(userId: string): Promise<string[]> {
  const root = PATHS.USER_DATA_DIR();
  const names = (await files.readDir(root).catch(() => [])).filter((name) => name !== JOURNAL_DIR_NAME);
  const folders = names.map((name) => files.join(root, name, userId));
  const exist = await Promise.all(folders.map(files.exists));
  return folders.filter((_folder, index) => exist[index]);
}

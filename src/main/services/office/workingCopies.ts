/** The copies that editors work on. Each open has a folder of its own, so that it never overwrites what an earlier one left. */

import { PATHS } from '../../utils/appPaths.ts';
import { sha256OfFile } from '../../utils/contentHash.ts';
import { localFileStorageService as files } from '../storage/localFileStorageService.ts';
import type { CopyFiles } from './officeFileSession.ts';

/** Beside the copy: the fingerprint of the last content that the server has. */
const SAVED = '.saved';
/** Beside the copy: the id of the account that opened the file. */
const ACCOUNT = '.account';
const isLock = (name: string) => name.startsWith('.~lock.');
const isOwnName = (name: string) => name === SAVED || name === ACCOUNT || isLock(name);

export function workingCopy(
  fileId: string,
  sessionId: string,
  userId: string,
): CopyFiles & { name(name: string): void } {
  const folder = files.join(PATHS.OFFICE_EDIT_DIR(), fileId, sessionId);
  let copyPath = '';
  return {
    get copyPath() {
      return copyPath;
    },
    name(name) {
      copyPath = files.join(folder, name);
    },
    stat: (path) => files.stat(path).catch(() => null),
    readFile: (path) => files.readFile(path),
    async writeCopy(bytes) {
      await files.writeFile(files.join(folder, ACCOUNT), userId);
      await files.writeFile(copyPath, bytes, { mode: 0o600 });
    },
    noteSaved: (sha256) => files.writeFile(files.join(folder, SAVED), sha256),
    async removeCopy() {
      await files.removeDir(folder);
      // The file's own folder stays while it holds older copies.
      await files.removeDir(files.dirname(folder), { recursive: false }).catch(() => {});
    },
  };
}

/** The folder of a copy that was saved after a crash, a quit or a lost lease, and never uploaded. The newest, or null. */
export async function findUnsavedCopies(fileId: string): Promise<string | null> {
  const root = files.join(PATHS.OFFICE_EDIT_DIR(), fileId);
  const found: { folder: string; time: number }[] = [];
  for (const name of await files.readDir(root).catch(() => [])) {
    const folder = files.join(root, name);
    const saved = await files.readFile(files.join(folder, SAVED), 'utf8').catch(() => '');
    for (const copy of (await files.readDir(folder).catch(() => [])).filter((entry) => !isOwnName(entry))) {
      const path = files.join(folder, copy);
      const isUploaded = (await sha256OfFile(path).catch(() => saved)) === saved;
      if (!isUploaded) found.push({ folder, time: (await files.stat(path)).mtimeMs });
    }
  }
  return found.sort((one, other) => other.time - one.time)[0]?.folder ?? null;
}

/** Leaves out copies that LibreOffice still has open: its user can go on saving there. */
export async function findCopiesOfAccount(userId: string): Promise<string[]> {
  const found: string[] = [];
  for (const fileFolder of await listFolder(PATHS.OFFICE_EDIT_DIR())) {
    for (const folder of await listFolder(fileFolder)) {
      const owner = await files.readFile(files.join(folder, ACCOUNT), 'utf8').catch(() => null);
      const isOpen = (await files.readDir(folder).catch(() => [])).some(isLock);
      if (owner === userId && !isOpen) found.push(folder);
    }
  }
  return found;
}

async function listFolder(folder: string): Promise<string[]> {
  const names = await files.readDir(folder).catch(() => []);
  return names.map((name) => files.join(folder, name));
}

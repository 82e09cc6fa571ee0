/**
 * Manages the copies that editors work on. Each opening gets a separate folder, so that it never overwrites an earlier
 * copy.
 */

import { codedError } from '../../../shared/errors/codedError.ts';
import { officeKindOfName } from '../../../shared/office/officeFiles.ts';
import { PATHS } from '../../utils/appPaths.ts';
import { sha256OfFile } from '../../utils/contentHash.ts';
import { durableFiles } from '../../utils/durableFiles.ts';
import { localFileStorageService as files } from '../storage/localFileStorageService.ts';
import { fileStem, truncateToBytes } from '../vr/assets/fileNames.ts';
import { removeExternalLinks } from './externalLinks.ts';
import { inspectOfficeFile } from './intake/officeKind.ts';
import type { CopyFiles } from './officeFileSession.ts';

/** A file name can have 255 bytes on Linux. The names of lock files and backups are longer. */
const MAX_TITLE_BYTES = 200;
/** A file next to the copy with the fingerprint of the last content that the server has. */
const SAVED = '.saved';
/** A file next to the copy with the id of the account that opened it. */
const ACCOUNT = '.account';
const isLock = (name: string) => name.startsWith('.~lock.');
const isOwnName = (name: string) => name === SAVED || name === ACCOUNT || isLock(name);
/** Temporary files and backups of office programs. */
const isLeftover = (name: string) => /^[.~]|\.(?:tmp|bak|asv)$/i.test(name);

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
      copyPath = files.join(folder, truncateToBytes(fileStem(name), MAX_TITLE_BYTES) + files.extname(name));
    },
    stat: (path) => files.stat(path).catch(() => null),
    readFile: (path) => files.readFile(path),
    async writeCopy(bytes) {
      // Another person's program may have uploaded anything. Protected files are allowed: the editor asks for the password.
      const inspected = inspectOfficeFile(files.basename(copyPath), bytes);
      if ('refused' in inspected && inspected.refused !== 'encrypted') {
        throw codedError('office_unsupported_file', { reason: inspected.refused });
      }
      await files.writeFile(files.join(folder, ACCOUNT), userId);
      await files.writeFile(copyPath, bytes, { mode: 0o600 });
      return { hasMissingLinks: await removeExternalLinks(copyPath) };
    },
    // An empty file, for example after a write to a full disk, would hide later unsaved edits.
    noteSaved: (sha256) => durableFiles.replace(files.join(folder, SAVED), sha256),
    async removeCopy() {
      const copyName = files.basename(copyPath);
      const names = await files.readDir(folder).catch(() => []);
      const otherFile = names.find((name) => name !== copyName && !isLeftover(name));
      if (otherFile) {
        await files.removeFile(copyPath);
        return files.join(folder, otherFile);
      }
      await files.removeDir(folder);
      // This fails while the file's folder still contains older copies, which is intended.
      await files.removeDir(files.dirname(folder), { recursive: false }).catch(() => {});
      return null;
    },
  };
}

/**
 * Returns the folder of the newest copy that was saved but never uploaded, for example after a crash, a quit or a lost
 * lease. Returns null if there is none. Copies of other accounts on this computer are private and left out.
 */
export async function findUnsavedCopies(fileId: string, userId: string): Promise<string | null> {
  const root = files.join(PATHS.OFFICE_EDIT_DIR(), fileId);
  const found: { folder: string; time: number }[] = [];
  for (const name of await files.readDir(root).catch(() => [])) {
    const folder = files.join(root, name);
    const owner = await files.readFile(files.join(folder, ACCOUNT), 'utf8').catch(() => userId);
    if (owner !== userId) continue;
    const saved = await files.readFile(files.join(folder, SAVED), 'utf8').catch(() => '');
    if (!saved) continue;
    // A PDF that the user has saved next to the copy is not an unsaved edit.
    const isCopy = (entry: string) => !isOwnName(entry) && !entry.startsWith('~$') && officeKindOfName(entry) !== null;
    for (const copy of (await files.readDir(folder).catch(() => [])).filter(isCopy)) {
      const path = files.join(folder, copy);
      const isUploaded = (await sha256OfFile(path).catch(() => saved)) === saved;
      if (!isUploaded) found.push({ folder, time: (await files.stat(path)).mtimeMs });
    }
  }
  return found.sort((one, other) => other.time - one.time)[0]?.folder ?? null;
}

/** Leaves out copies that are still open in LibreOffice, because the user can continue to save them. */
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

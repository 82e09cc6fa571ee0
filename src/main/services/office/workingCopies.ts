/**
 * Manages the copies that editors work on. Each opening gets a separate folder, so that it never overwrites an earlier
 * copy.
 */

import { uptime } from 'node:os';
import { codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import { truncateToBytes } from '../../../shared/files/fileNames.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { officeKindOfName } from '../../../shared/office/officeFiles.ts';
import { PATHS } from '../../utils/appPaths.ts';
import { sha256OfFile } from '../../utils/contentHash.ts';
import { durableFiles } from '../../utils/durableFiles.ts';
import { forEachIndependently } from '../../utils/independentItems.ts';
import { localFileStorageService as files } from '../storage/localFileStorageService.ts';
import { fileStem } from '../vr/assets/fileNames.ts';
import { removeExternalLinks } from './externalLinks.ts';
import { inspectOfficeFile, requireEditableKind } from './intake/officeKind.ts';
import type { CopyFiles } from './officeFileSession.ts';

/** A file name can have 255 bytes on Linux. The names of lock files and backups are longer. */
const MAX_TITLE_BYTES = 200;
/**
 * A file next to the copy with the fingerprint of the last content that the server has, and its version. Older releases
 * wrote only the fingerprint.
 */
const SAVED = '.saved';
/** A file next to the copy with the id of the account that opened it. */
const ACCOUNT = '.account';
/** A file next to the copy with the id of the project, which the server doesn't know anymore if the file was deleted. */
const BOARD = '.board';
/** A file next to the copy with the time at which the user has dismissed its unsynced edits. */
const DISMISSED = '.dismissed';
/** A file next to the copy with the process id of the LibreOffice that we have started for it. */
const EDITOR = '.editor';
/** At the end of a lock file, if LibreOffice uses a profile of this program. */
const OWN_PROFILE = /\/(?:docs|sheets|slides)-[0-9a-f]{16};?\s*$/;
/** The user may still have a copy open in a program that doesn't show this. */
const SYNCED_LIFE_MS = 30 * 24 * 60 * 60_000;
const isLock = (name: string) => name.startsWith('.~lock.');
const isOwnName = (name: string) => [SAVED, ACCOUNT, BOARD, DISMISSED, EDITOR].includes(name) || isLock(name);
/** Temporary files and backups of office programs. */
const isLeftover = (name: string) => /^[.~]|\.(?:tmp|bak|asv)$/i.test(name);

export function workingCopy(
  fileId: string,
  sessionId: string,
  userId: string,
): CopyFiles & { name(name: string, boardId: ProjectId): void } {
  const folder = files.join(PATHS.OFFICE_EDIT_DIR(), fileId, sessionId);
  let copyPath = '';
  let boardId = '';
  return {
    get copyPath() {
      return copyPath;
    },
    name(name, id) {
      boardId = id;
      copyPath = files.join(folder, truncateToBytes(fileStem(name), MAX_TITLE_BYTES) + files.extname(name));
    },
    stat: (path) => files.stat(path).catch(() => null),
    readFile: (path) => files.readFile(path),
    isEditable: (bytes) => isEditable(copyPath, bytes),
    async writeCopy(bytes, { isReadOnly } = { isReadOnly: false }) {
      requireEditableKind(files.basename(copyPath), bytes); // Another person's program may have uploaded anything.
      await files.writeFile(files.join(folder, ACCOUNT), userId);
      await files.writeFile(files.join(folder, BOARD), boardId);
      await files.writeFile(copyPath, bytes, { mode: 0o600 });
      const hasMissingLinks = await removeExternalLinks(copyPath);
      if (isReadOnly) await files.chmod(copyPath, 0o400);
      return { hasMissingLinks };
    },
    noteSynced: (sha256, version) => noteSynced(folder, sha256, version),
    removeCopy: () => removeCopy(copyPath),
  };
}

function isEditable(copyPath: string, bytes: Uint8Array): boolean {
  const inspected = inspectOfficeFile(files.basename(copyPath), bytes);
  return 'kind' in inspected || inspected.refused === 'encrypted'; // The editor asks for the password.
}

async function noteSynced(folder: string, sha256: string, version: number): Promise<void> {
  // An empty file, for example after a write to a full disk, would hide later unsynced edits.
  await durableFiles.replace(files.join(folder, SAVED), `${sha256} ${version}`);
}

async function removeCopy(copyPath: string): Promise<string | null> {
  // The path is empty if the download has failed. It would mean the program's current folder.
  if (!copyPath) return null;
  const folder = files.dirname(copyPath);
  // On Windows, this fails while another program has the copy open. Keep `.saved` then: without it, later saves of that
  // program would never be found.
  await files.removeFile(copyPath);
  const names = await files.readDir(folder).catch(() => []);
  const otherFile = names.find((name) => !isLeftover(name));
  if (otherFile) return files.join(folder, otherFile);
  await files.removeDir(folder);
  // This fails while the file's folder still contains older copies, which is intended.
  await files.removeDir(files.dirname(folder), { recursive: false }).catch(() => {});
  return null;
}

export interface UnsyncedCopy {
  fileId: string;
  /** The project of the file. Null if an older release has created the copy. */
  boardId: ProjectId | null;
  path: string;
  /** The version that the user has edited. Null if an older release has created the copy. */
  baseVersion: number | null;
  savedAt: number;
}

/**
 * Finds copies that were saved but never uploaded, for example after a crash, a quit or a lost lease. Returns the newest
 * one of each file. Copies of other accounts on this computer are private and left out. Older releases didn't store the
 * account; their copies are found only by file, because whoever opens the file may see them.
 */
export async function findUnsyncedCopies(userId: string, fileId?: string): Promise<UnsyncedCopy[]> {
  const newest = new Map<string, UnsyncedCopy>();
  const fileIds = fileId ? [fileId] : await files.readDir(PATHS.OFFICE_EDIT_DIR()).catch(() => []);
  for (const id of fileIds) {
    for (const folder of await listFolder(files.join(PATHS.OFFICE_EDIT_DIR(), id))) {
      for (const copy of await findUnsyncedIn(folder, userId, fileId ? userId : null)) {
        const known = newest.get(id);
        if (!known || copy.savedAt > known.savedAt) newest.set(id, { fileId: id, ...copy });
      }
    }
  }
  return [...newest.values()];
}

async function findUnsyncedIn(
  folder: string,
  userId: string,
  unknownOwner: string | null,
): Promise<Omit<UnsyncedCopy, 'fileId'>[]> {
  const owner = await files.readFile(files.join(folder, ACCOUNT), 'utf8').catch(() => unknownOwner);
  const [savedSha, version] = (await files.readFile(files.join(folder, SAVED), 'utf8').catch(() => '')).split(' ');
  if (owner !== userId || !savedSha) return [];
  const boardId = await files.readFile(files.join(folder, BOARD), 'utf8').catch(() => null);
  const dismissedAt = Number(await files.readFile(files.join(folder, DISMISSED), 'utf8').catch(() => 0));
  const found: Omit<UnsyncedCopy, 'fileId'>[] = [];
  // A PDF that the user has saved next to the copy is not an unsynced edit.
  const isCopy = (entry: string) => !isOwnName(entry) && !entry.startsWith('~$') && officeKindOfName(entry) !== null;
  for (const name of (await files.readDir(folder).catch(() => [])).filter(isCopy)) {
    const path = files.join(folder, name);
    const status = await files.stat(path).catch(() => null);
    // Dismissed copies are never deleted. Reading all of them at each search, every minute, would slow the disk down.
    if (!status || status.mtimeMs <= dismissedAt) continue;
    // A copy that another program has locked must not hide the other ones. The next search finds it.
    const sha256 = await sha256OfFile(path).catch(() => null);
    if (!sha256 || sha256 === savedSha) continue;
    // The server refuses damaged copies, so the user would be asked about them again and again.
    const bytes = await files.readFile(path).catch(() => null);
    if (!bytes || !isEditable(path, bytes)) continue;
    found.push({ path, boardId, baseVersion: Number(version) || null, savedAt: status.mtimeMs });
  }
  return found;
}

/** Keeps the copies of a file, but doesn't find them again until they are saved again. */
export async function dismissUnsyncedCopies(userId: string, fileId: string): Promise<void> {
  for (const folder of await listFolder(files.join(PATHS.OFFICE_EDIT_DIR(), fileId))) {
    const copies = await findUnsyncedIn(folder, userId, userId);
    if (copies.length > 0) await durableFiles.replace(files.join(folder, DISMISSED), String(Date.now()));
  }
}

/** Returns whether LibreOffice has the copy open, so that the user can continue to save it. */
export async function isOpenInLibreOffice(copyPath: string): Promise<boolean> {
  const startedAt = Date.now() - uptime() * 1000;
  for (const path of await listFolder(files.dirname(copyPath))) {
    if (!isLock(files.basename(path))) continue;
    const lock = await files.stat(path).catch(() => null);
    // After a power failure, the lock is still there. It would hide unsynced edits until the user opens the file.
    if (lock && lock.mtimeMs >= startedAt && !(await isLeftByCrash(path))) return true;
  }
  return false;
}

/** Returns whether LibreOffice has a copy of the file open, for example since before a restart of this program. */
export async function isFileOpenInLibreOffice(fileId: string): Promise<boolean> {
  for (const folder of await listFolder(files.join(PATHS.OFFICE_EDIT_DIR(), fileId))) {
    if (await isOpenInLibreOffice(files.join(folder, ACCOUNT))) return true;
  }
  return false;
}

/** Never throws, for example on a full disk: the editor is already open, and its saves must be uploaded. */
export async function noteEditor(copyPath: string, processId: number | undefined): Promise<void> {
  if (!processId) return;
  await files.writeFile(files.join(files.dirname(copyPath), EDITOR), String(processId)).catch((error) => {
    console.warn('[office-files] process id of the editor not stored:', messageOf(error));
  });
}

/** Without this, the edits of a crashed LibreOffice would stay hidden until the computer restarts. */
async function isLeftByCrash(lockPath: string): Promise<boolean> {
  const lock = await files.readFile(lockPath, 'utf8').catch(() => '');
  return OWN_PROFILE.test(lock) && hasEditorEnded(files.dirname(lockPath));
}

/** Returns false if the editor of the copy in this folder is not known. */
export async function hasEditorEnded(folder: string): Promise<boolean> {
  const note = files.join(folder, EDITOR);
  const editor = await files.readFile(note, 'utf8').catch(() => '');
  if (!editor) return false;
  // After a restart of the computer, another process can have the same id.
  if ((await files.stat(note)).mtimeMs < Date.now() - uptime() * 1000) return true;
  try {
    process.kill(Number(editor), 0); // Signal 0 only checks whether the process exists.
    return false;
  } catch (error) {
    return codeOf(error) === 'ESRCH';
  }
}

/** Returns the ids of the sessions whose copies are left, for example after a crash. */
export async function listSessionsWithCopies(fileId: string): Promise<string[]> {
  return (await listFolder(files.join(PATHS.OFFICE_EDIT_DIR(), fileId))).map((folder) => files.basename(folder));
}

/** Call this after the copy was uploaded. It is deleted unless the user can still save it. */
export async function finishUnsyncedCopy({ path }: UnsyncedCopy, sha256: string, version: number): Promise<void> {
  await noteSynced(files.dirname(path), sha256, version);
  const isUnchanged = (await sha256OfFile(path)) === sha256;
  // On Windows, the file can't be deleted while another program has it open.
  if (isUnchanged && !(await isOpenInLibreOffice(path))) await removeCopy(path).catch(() => {});
}

/**
 * Deletes old copies of all accounts whose content the server has. They are left if the program quits while their editor
 * is open. Without this, they would fill the disk.
 */
export async function removeOldSyncedCopies(now = Date.now()): Promise<void> {
  for (const fileFolder of await listFolder(PATHS.OFFICE_EDIT_DIR())) {
    await forEachIndependently(await listFolder(fileFolder), '[office-files] old copy not removed:', async (folder) => {
      const [name, ...others] = (await files.readDir(folder)).filter((entry) => !isOwnName(entry));
      // Other files may be work that the user has saved there, or that an editor can recover.
      if (!name || others.length > 0) return;
      const path = files.join(folder, name);
      if ((await files.stat(path)).mtimeMs > now - SYNCED_LIFE_MS || (await isOpenInLibreOffice(path))) return;
      const [savedSha] = (await files.readFile(files.join(folder, SAVED), 'utf8').catch(() => '')).split(' ');
      if ((await sha256OfFile(path)) === savedSha) await removeCopy(path);
    });
  }
}

/** Leaves out copies that are still open in LibreOffice, because the user can continue to save them. */
export async function findCopiesOfAccount(userId: string): Promise<string[]> {
  const found: string[] = [];
  for (const fileFolder of await listFolder(PATHS.OFFICE_EDIT_DIR())) {
    for (const folder of await listFolder(fileFolder)) {
      const owner = await files.readFile(files.join(folder, ACCOUNT), 'utf8').catch(() => null);
      if (owner === userId && !(await isOpenInLibreOffice(files.join(folder, ACCOUNT)))) found.push(folder);
    }
  }
  return found;
}

async function listFolder(folder: string): Promise<string[]> {
  const names = await files.readDir(folder).catch(() => []);
  return names.map((name) => files.join(folder, name));
}

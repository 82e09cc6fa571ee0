/**
 * Writes private files that survive a crash. Only this user can access them, they are never visible half-written, and
 * symbolic links are not followed. Each caller passes the error codes for its own failures.
 */
import { randomBytes } from 'node:crypto';
import { constants } from 'node:fs';
import { codedError, codeOf } from '../../shared/errors/codedError.ts';
import { type LocalFileStorage, localFileStorageService } from '../services/storage/localFileStorageService.ts';

const FOLDER_MODE = 0o700;
const FILE_MODE = 0o600;
/** Errors of systems that can't flush folders. There, flushing the file has to be enough. */
const FOLDER_FLUSH_REFUSALS = ['EISDIR', 'EPERM', 'EACCES', 'EINVAL'];

/** The staging files that this process is writing. All others are left by a crash. */
const staged = new Set<string>();

export type DurableFileStorage = Pick<
  LocalFileStorage,
  | 'basename'
  | 'chmod'
  | 'dirname'
  | 'join'
  | 'link'
  | 'lstat'
  | 'makeDir'
  | 'normalize'
  | 'open'
  | 'removeFile'
  | 'rename'
  | 'sep'
>;

export function createDurableFiles(files: DurableFileStorage = localFileStorageService) {
  /** Returns false if the folder doesn't exist. Sets the folder's mode each time, in case it was changed. */
  async function openFolder(folder: string, { create = false, unsafe }: { create?: boolean; unsafe: string }) {
    if (create && !(await statusOf(folder))) await files.makeDir(folder, { recursive: true, mode: FOLDER_MODE });
    const status = await statusOf(folder);
    if (!status) return false;
    if (!status.isDirectory()) throw codedError(unsafe);
    await files.chmod(folder, FOLDER_MODE);
    return true;
  }

  /** Returns the status of the path itself without following links, or null if it doesn't exist. */
  async function statusOf(path: string) {
    return files.lstat(path).catch(nullWhenMissing);
  }

  /**
   * Returns the file's bytes, or null if it doesn't exist. Throws `unsafe` if it isn't a regular file or is too large.
   */
  async function read(file: string, { unsafe, maxBytes = Infinity }: { unsafe: string; maxBytes?: number }) {
    const status = await statusOf(file);
    if (!status) return null;
    if (!status.isFile()) throw codedError(unsafe);
    const handle = await files.open(file, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0)).catch(nullWhenMissing);
    if (!handle) return null;
    try {
      if ((await handle.stat()).size > maxBytes) throw codedError(unsafe);
      return await handle.readFile();
    } finally {
      await handle.close();
    }
  }

  /** Writes and flushes a new file. Fails if the file already exists. */
  async function writeNew(file: string, data: string | Uint8Array): Promise<void> {
    const handle = await files.open(file, 'wx', FILE_MODE);
    try {
      await handle.writeFile(data);
      await handle.chmod(FILE_MODE);
      await handle.sync();
    } finally {
      await handle.close();
    }
  }

  /** Writes the file only if it doesn't exist yet. Returns false if it exists. */
  async function publishOnce(file: string, data: string | Uint8Array, staging = stagingPath(file)): Promise<boolean> {
    return throughStaging(file, data, staging, () =>
      files.link(staging, file).then(
        () => true,
        (error) => {
          if (codeOf(error) === 'EEXIST') return false;
          throw error;
        },
      ),
    );
  }

  /** Writes or replaces the file. Readers see either the old content or the new one, never a part of it. */
  async function replace(file: string, data: string | Uint8Array, staging = stagingPath(file)): Promise<void> {
    await throughStaging(file, data, staging, () => files.rename(staging, file));
  }

  async function throughStaging<Result>(
    file: string,
    data: string | Uint8Array,
    staging: string,
    publish: () => Promise<Result>,
  ): Promise<Result> {
    const key = pathKey(staging);
    staged.add(key);
    try {
      await writeNew(staging, data);
      const result = await publish();
      await flushFolder(files.dirname(file));
      return result;
    } finally {
      // Ignore errors: the file itself is already written or has failed, and readers skip leftover staging files.
      await files.removeFile(staging).catch(() => {});
      staged.delete(key);
    }
  }

  function isBeingWritten(staging: string): boolean {
    return staged.has(pathKey(staging));
  }

  function stagingPath(file: string): string {
    const name = files.basename(file, '.json');
    return files.join(files.dirname(file), `.${name}.${randomBytes(16).toString('hex')}.tmp`);
  }

  async function flushFolder(folder: string): Promise<void> {
    try {
      const handle = await files.open(folder, 'r');
      await handle.sync().finally(() => handle.close());
    } catch (error) {
      if (!FOLDER_FLUSH_REFUSALS.includes(codeOf(error) ?? '')) throw error;
    }
  }

  /** Joins a folder and a file name. Throws `invalid` if the name leads outside the folder. */
  function childPath(folder: string, name: string, invalid: string): string {
    const child = files.join(folder, name);
    if (pathKey(files.dirname(child)) !== pathKey(folder)) throw codedError(invalid);
    return child;
  }

  /** Returns the same key for different spellings of the same path. */
  function pathKey(path: string): string {
    const normal = files.normalize(path);
    return files.sep === '\\' ? normal.toLowerCase() : normal;
  }

  return Object.freeze({
    openFolder,
    statusOf,
    read,
    writeNew,
    publishOnce,
    replace,
    isBeingWritten,
    flushFolder,
    childPath,
    pathKey,
  });
}

export const durableFiles = createDurableFiles();

function nullWhenMissing(error: unknown): null {
  if (codeOf(error) === 'ENOENT') return null;
  throw error;
}

/**
 * Private files that outlive a crash: folders that only this user may enter, files that are never seen half-written,
 * and no symbolic link followed. Each store passes the codes that its own failures carry.
 */
import { randomBytes } from 'node:crypto';
import { constants } from 'node:fs';
import { codedError, codeOf } from '../../shared/errors/codedError.ts';
import { type LocalFileStorage, localFileStorageService } from '../services/storage/localFileStorageService.ts';

const FOLDER_MODE = 0o700;
const FILE_MODE = 0o600;
/** Where folders can't be flushed, the flushed file and its new name have to do. */
const FOLDER_FLUSH_REFUSALS = ['EISDIR', 'EPERM', 'EACCES', 'EINVAL'];

type Files = Pick<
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

export function createDurableFiles(files: Files = localFileStorageService) {
  /** False: there is no such folder. Its mode is set again at every visit. */
  async function openFolder(folder: string, { create = false, unsafe }: { create?: boolean; unsafe: string }) {
    if (create && !(await statusOf(folder))) await files.makeDir(folder, { recursive: true, mode: FOLDER_MODE });
    const status = await statusOf(folder);
    if (!status) return false;
    if (!status.isDirectory()) throw codedError(unsafe);
    await files.chmod(folder, FOLDER_MODE);
    return true;
  }

  /** Of the path itself, not of what it may point to; null when there is nothing. */
  async function statusOf(path: string) {
    return files.lstat(path).catch(nullWhenMissing);
  }

  /** The file's bytes, or null when there is none. Anything but a regular file within the size is `unsafe`. */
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

  /** Writes and flushes a file that must not exist yet. */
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

  /** The first writer wins. False: the name was taken, and its file stays as it is. */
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

  /** The last writer wins. Readers see the earlier content or the new one, never a part. */
  async function replace(file: string, data: string | Uint8Array, staging = stagingPath(file)): Promise<void> {
    await throughStaging(file, data, staging, () => files.rename(staging, file));
  }

  async function throughStaging<Result>(
    file: string,
    data: string | Uint8Array,
    staging: string,
    publish: () => Promise<Result>,
  ): Promise<Result> {
    try {
      await writeNew(staging, data);
      const result = await publish();
      await flushFolder(files.dirname(file));
      return result;
    } finally {
      // The publication's own outcome is what counts, and readers skip a staging file that is left over.
      await files.removeFile(staging).catch(() => {});
    }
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

  /** Joins one name to a folder and refuses a name that leads elsewhere. */
  function childPath(folder: string, name: string, invalid: string): string {
    const child = files.join(folder, name);
    if (pathKey(files.dirname(child)) !== pathKey(folder)) throw codedError(invalid);
    return child;
  }

  /** Equal for two spellings of one path. */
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

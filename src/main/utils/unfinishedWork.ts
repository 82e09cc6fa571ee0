/**
 * The files of journals and outboxes, which let uploads and other work continue after a crash. Each account has a
 * folder, in which each entry has one or more small files. Their names begin with the entry's id.
 */
import { codedError } from '../../shared/errors/codedError.ts';
import { isUuid } from '../../shared/records/shapes.ts';
import { type LocalFileStorage, localFileStorageService } from '../services/storage/localFileStorageService.ts';
import { readOrSetAside, readOrSkip } from './damagedFiles.ts';
import { createDurableFiles, type DurableFileStorage } from './durableFiles.ts';

type Files = DurableFileStorage & Pick<LocalFileStorage, 'readDir' | 'removeDir'>;

export interface WorkFolders {
  /** Contains the folders of the accounts. */
  baseDir: string;
  storage?: Files;
  codes: { userInvalid: string; pathInvalid: string; directoryUnsafe: string };
}

/** Defines how one kind of file is read and written. */
export interface EntryFormat<Entry> {
  /** Returns the entry, or throws if it is invalid. */
  check(value: unknown): Entry;
  stringify?(entry: Entry): string;
  maxBytes?: number;
  codes: {
    /** The file is too large, or it is a folder or a link. */
    unsafe: string;
    corrupt: string;
    /** After writing, the file has other content than the written one. */
    conflict: string;
  };
}

export type WorkFolder = ReturnType<typeof createWorkFolder>;

export function createWorkFolder(userId: string, { baseDir, storage = localFileStorageService, codes }: WorkFolders) {
  const files = createDurableFiles(storage);
  const entries = createEntryFiles(storage);
  if (!isUuid(userId)) throw codedError(codes.userInvalid);
  const folder = files.childPath(baseDir, userId, codes.pathInvalid);

  /** Returns false if the folder doesn't exist. */
  async function open({ create = false } = {}): Promise<boolean> {
    const options = { create, unsafe: codes.directoryUnsafe };
    return (await files.openFolder(baseDir, options)) && (await files.openFolder(folder, options));
  }

  /** Throws if the name doesn't begin with the id of an entry. */
  function pathOf(name: string): string {
    if (!entryIdOf(name)) throw codedError(codes.pathInvalid);
    return files.childPath(folder, name, codes.pathInvalid);
  }

  /** Returns the names of all files of entries, including the staging files of interrupted writes. */
  async function listNames(): Promise<string[]> {
    const names = (await open()) ? await storage.readDir(folder) : [];
    // Other programs add files of their own, for example ".DS_Store" or copies of a synchronized folder.
    return names.filter((name) => entryIdOf(name) !== null);
  }

  return Object.freeze({
    /** The same for all objects that stand for this folder. */
    key: files.pathKey(folder),
    open,
    pathOf,
    listNames,
    read: <Entry>(name: string, format: EntryFormat<Entry>) => entries.read(pathOf(name), format),
    writeOnce: <Entry>(name: string, entry: Entry, format: EntryFormat<Entry>) =>
      entries.writeOnce(pathOf(name), entry, format),
    replace: <Entry>(name: string, entry: Entry, format: EntryFormat<Entry>) =>
      entries.replace(pathOf(name), entry, format),

    /** Returns the file names of each entry, and deletes what interrupted writes have left. */
    async list(): Promise<Map<string, string[]>> {
      const names = await listNames();
      const isStaging = (name: string) => name.endsWith('.tmp');
      const leftovers = names.filter((name) => isStaging(name) && !files.isBeingWritten(pathOf(name)));
      // Ignore errors: the next call tries again.
      await Promise.allSettled(leftovers.map((name) => storage.removeFile(pathOf(name))));
      return Map.groupBy(
        names.filter((name) => !isStaging(name)),
        (name) => entryIdOf(name) ?? '',
      );
    },

    /** Deletes the files in the given order. A crash can leave the later ones. */
    async remove(names: readonly string[]): Promise<void> {
      for (const name of names) await storage.removeFile(pathOf(name));
    },

    flush: () => files.flushFolder(folder),

    /** Returns null if the entry is damaged. It is then set aside, so that it never blocks other entries. */
    readOrSetAside: <Result>(names: readonly string[], readEntry: () => Promise<Result>) =>
      readOrSetAside(names.map(pathOf), readEntry, storage),

    /** Also returns null if the entry is locked. Only for callers that find it again later. */
    readOrSkip: <Result>(names: readonly string[], readEntry: () => Promise<Result>) =>
      readOrSkip(names.map(pathOf), readEntry, storage),
  });
}

/** Reads and writes the files of single entries, for journals with a folder for each entry. */
export function createEntryFiles(storage: Files = localFileStorageService) {
  const files = createDurableFiles(storage);

  /** Returns null if the file doesn't exist. */
  async function read<Entry>(path: string, { check, maxBytes, codes }: EntryFormat<Entry>): Promise<Entry | null> {
    const bytes = await files.read(path, { unsafe: codes.unsafe, maxBytes });
    if (!bytes) return null;
    let value: unknown;
    try {
      value = JSON.parse(bytes.toString('utf8'));
    } catch (cause) {
      throw codedError(codes.corrupt, { cause });
    }
    return check(value);
  }

  /** Returns the entry as it is stored now. */
  async function write<Entry>(
    path: string,
    entry: Entry,
    format: EntryFormat<Entry>,
    publish: (path: string, text: string) => Promise<unknown>,
  ): Promise<Entry> {
    const { stringify = indentedJson, maxBytes = Infinity, codes } = format;
    const text = stringify(entry);
    // A larger file could be written, but never read again.
    if (Buffer.byteLength(text) > maxBytes) throw codedError(codes.unsafe);
    await publish(path, text);
    const stored = await read(path, format);
    if (!stored || JSON.stringify(stored) !== JSON.stringify(entry)) throw codedError(codes.conflict);
    return stored;
  }

  return Object.freeze({
    read,
    /** Never changes an existing file. Throws `conflict` if it has other content. */
    writeOnce: <Entry>(path: string, entry: Entry, format: EntryFormat<Entry>) =>
      write(path, entry, format, files.publishOnce),
    replace: <Entry>(path: string, entry: Entry, format: EntryFormat<Entry>) =>
      write(path, entry, format, files.replace),
  });
}

/** Returns the accounts that have a folder. */
export async function listWorkAccounts({
  baseDir,
  storage = localFileStorageService,
}: Omit<WorkFolders, 'codes'>): Promise<string[]> {
  // Don't ignore other errors: the cleanup of unused images would delete images that are still needed.
  const exists = await createDurableFiles(storage).statusOf(baseDir);
  return exists ? (await storage.readDir(baseDir)).filter(isUuid) : [];
}

function entryIdOf(name: string): string | null {
  const [, id] = /^\.?([0-9a-f-]{36})\./.exec(name) ?? [];
  return isUuid(id) ? id : null;
}

function indentedJson(entry: unknown): string {
  return `${JSON.stringify(entry, null, 2)}\n`;
}

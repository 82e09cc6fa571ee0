/**
 * A size-limited cache on disk. Each entry is one file, named after its hashed key, with a short header and the body.
 * No operation throws: any problem counts as a cache miss. If the folder contains foreign files, the cache stays
 * disabled for the whole run, so that nothing of them is deleted.
 */
import { randomUUID } from 'node:crypto';
import type { z } from 'zod';
import { createKeyedQueue } from '../../shared/async/keyedQueue.ts';
import { codedError } from '../../shared/errors/codedError.ts';
import { localFileStorageService as files } from '../services/storage/localFileStorageService.ts';
import { durableFiles } from './durableFiles.ts';

export interface FileCacheKind<Header extends { sizeBytes: number }> {
  /**
   * The last part of the folder's path. It contains the version, which must change when the format of the entries
   * changes.
   */
  rootName: string;
  /** Folder names of earlier versions. Their entries are deleted. */
  legacyRootNames?: readonly string[];
  /** Identifies the file format. Must have 8 ASCII characters. */
  magic: string;
  maxHeaderBytes: number;
  /** The schema of the header. It must reject unknown fields. */
  header: z.ZodType<Header>;
  configInvalid: string;
}

export interface FileCacheLimits {
  /** Returns the folder of the cache, or null if there is none; the cache is then disabled. */
  getRoot: () => string | null | Promise<string | null>;
  /** Limit for all entry files together. */
  maxBytes: number;
  /** Limit for the body of one entry. */
  maxEntryBytes: number;
}

export interface CachedFile<Header> {
  header: Header;
  body: Uint8Array;
}

export interface FileCache<Header> {
  /** Returns whether the entry exists, without reading its file. */
  has(key: string): Promise<boolean>;
  /** Returns the entry, or null if there is none. Removes the entry if `isAccepted` returns false for it. */
  read(key: string, isAccepted?: (header: Header) => boolean): Promise<CachedFile<Header> | null>;
  /** Never replaces an entry. Returns true if the key now has an entry, whether new or old. */
  write(key: string, entry: CachedFile<Header>): Promise<boolean>;
  /** Returns false if there was no entry or it couldn't be removed. */
  remove(key: string): Promise<boolean>;
}

interface IndexEntry {
  size: number;
  accessedAt: number;
}

const MAGIC_BYTES = 8;
const FRAME_BYTES = MAGIC_BYTES + 4;
const SMALLEST_FILE_BYTES = FRAME_BYTES + 1;
const ENTRY_NAME = /^([0-9a-f]{64})\.cache$/;
const STAGING_NAME = /^\.[0-9a-f]{64}\.[0-9a-f-]{36}\.tmp$/;

export function createFileCache<Header extends { sizeBytes: number }>(
  kind: FileCacheKind<Header>,
  { getRoot, maxBytes, maxEntryBytes }: FileCacheLimits,
): FileCache<Header> {
  const areBounds = [maxBytes, maxEntryBytes].every((bound) => Number.isSafeInteger(bound) && bound >= 1);
  if (typeof getRoot !== 'function' || !areBounds) throw codedError(kind.configInvalid);

  const maxStoredBytes = Math.min(maxBytes, FRAME_BYTES + kind.maxHeaderBytes + maxEntryBytes);
  const index = new Map<string, IndexEntry>();
  /** Counts the waiting and running removals of each key. Reads treat these keys as missing. */
  const removing = new Map<string, number>();
  const changes = createKeyedQueue();
  let root = '';
  let total = 0;
  let lastAccess = Date.now();
  let isBroken = false;
  let opening: Promise<boolean> | null = null;

  async function isReady(): Promise<boolean> {
    opening ??= open().catch(() => false);
    return (await opening) && !isBroken;
  }

  async function open(): Promise<boolean> {
    const wanted = await getRoot();
    if (!wanted?.trim()) return false;
    root = files.resolve(wanted);
    if (files.basename(root) !== kind.rootName) return false;
    await files.ensureDir(root);
    for (const name of kind.legacyRootNames ?? []) await emptyLegacyRoot(files.join(files.dirname(root), name));
    const items = await files.readDir(root, { withFileTypes: true });
    if (items.some((item) => !item.isFile())) return false;
    const known = await Promise.all(items.map(({ name }) => indexFile(name)));
    return known.every(Boolean) && (await evict());
  }

  /** Returns false if the file doesn't belong to the cache. */
  async function indexFile(name: string): Promise<boolean> {
    const path = files.join(root, name);
    const key = ENTRY_NAME.exec(name)?.[1];
    if (!key) {
      if (STAGING_NAME.test(name)) await files.removeFile(path);
      return STAGING_NAME.test(name);
    }
    const { size, mtimeMs } = await files.lstat(path);
    if (size < SMALLEST_FILE_BYTES || size > maxStoredBytes) {
      await files.removeFile(path);
      return true;
    }
    index.set(key, { size, accessedAt: mtimeMs });
    total += size;
    lastAccess = Math.max(lastAccess, mtimeMs);
    return true;
  }

  /** Deletes the least recently used entries until there is enough space. */
  async function evict(additionalBytes = 0): Promise<boolean> {
    const isFull = () => total + additionalBytes > maxBytes;
    if (!isFull()) return true;
    const oldestFirst = [...index].sort(
      ([a, one], [b, other]) => one.accessedAt - other.accessedAt || (a < b ? -1 : 1),
    );
    for (const [key] of oldestFirst) {
      if (!isFull()) break;
      if (!(await unlinkEntry(key))) return false;
    }
    return !isFull();
  }

  async function unlinkEntry(key: string): Promise<boolean> {
    const entry = index.get(key);
    try {
      await files.removeFile(pathOf(key));
    } catch {
      return false; // The entry stays in the index, so that a later call can try again.
    }
    if (entry && index.get(key) === entry) {
      index.delete(key);
      total -= entry.size;
    }
    return entry !== undefined;
  }

  async function readEntry(key: string): Promise<CachedFile<Header> | null> {
    try {
      const bytes = await durableFiles.read(pathOf(key), { unsafe: 'cache_file_unsafe', maxBytes: maxStoredBytes });
      return bytes && deserialize(kind, bytes);
    } catch {
      return null; // A damaged entry counts as missing.
    }
  }

  async function store(key: string, bytes: Uint8Array): Promise<boolean> {
    if (!(await isReady())) return false;
    if (index.has(key)) return true;
    if (!(await evict(bytes.length))) return false;
    const staging = files.join(root, `.${key}.${randomUUID()}.tmp`);
    try {
      await files.writeFile(staging, bytes, { flag: 'wx' });
      await files.rename(staging, pathOf(key));
    } catch {
      // A staging file that can't be removed would exceed the size limit unnoticed, so disable the cache.
      await files.removeFile(staging).catch(() => {
        isBroken = true;
      });
      return false;
    }
    index.set(key, { size: bytes.length, accessedAt: nextAccess() });
    total += bytes.length;
    return true;
  }

  /** Always increases, even within the same millisecond, so that the order of use is unambiguous. */
  function nextAccess(): number {
    lastAccess = Math.max(Date.now(), lastAccess + 1);
    return lastAccess;
  }

  /** Also stores the time of use as the file's modification time, which preserves the order across restarts. */
  function touch(key: string): void {
    const entry = index.get(key);
    if (!entry) return;
    entry.accessedAt = nextAccess();
    try {
      const time = new Date(entry.accessedAt);
      files.updateTimesSync(pathOf(key), time, time);
    } catch {
      // Only the order of use after a restart is slightly wrong then.
    }
  }

  function pathOf(key: string): string {
    return files.join(root, `${key}.cache`);
  }

  async function has(key: string): Promise<boolean> {
    return !removing.has(key) && (await isReady()) && index.has(key) && !removing.has(key);
  }

  return Object.freeze({
    has,

    async read(key: string, isAccepted: (header: Header) => boolean = () => true) {
      if (!(await has(key))) return null;
      const entry = await readEntry(key);
      if (!entry || !isAccepted(entry.header)) {
        await unlinkEntry(key);
        return null;
      }
      if (removing.has(key)) return null;
      touch(key);
      return entry;
    },

    async write(key: string, entry: CachedFile<Header>) {
      const bytes = serialize(kind, entry);
      if (!bytes || entry.body.length > maxEntryBytes || bytes.length > maxBytes) return false;
      return changes.run('', () => store(key, bytes));
    },

    async remove(key: string) {
      removing.set(key, (removing.get(key) ?? 0) + 1);
      try {
        return await changes.run('', async () => (await isReady()) && (await unlinkEntry(key)));
      } finally {
        const others = (removing.get(key) ?? 1) - 1;
        if (others > 0) removing.set(key, others);
        else removing.delete(key);
      }
    },
  });
}

/** Returns null if the header doesn't match the schema. */
function serialize<Header extends { sizeBytes: number }>(
  kind: FileCacheKind<Header>,
  { header, body }: CachedFile<Header>,
): Buffer | null {
  if (!kind.header.safeParse(header).success || header.sizeBytes !== body.length) return null;
  const text = Buffer.from(JSON.stringify(header));
  if (text.length > kind.maxHeaderBytes) return null;
  const length = Buffer.alloc(4);
  length.writeUInt32BE(text.length);
  return Buffer.concat([Buffer.from(kind.magic, 'ascii'), length, text, body]);
}

/** Returns null unless the file contains exactly one complete entry. */
function deserialize<Header extends { sizeBytes: number }>(
  kind: FileCacheKind<Header>,
  bytes: Buffer,
): CachedFile<Header> | null {
  if (bytes.length < FRAME_BYTES || bytes.toString('latin1', 0, MAGIC_BYTES) !== kind.magic) return null;
  const bodyAt = FRAME_BYTES + bytes.readUInt32BE(MAGIC_BYTES);
  if (bodyAt > FRAME_BYTES + kind.maxHeaderBytes || bodyAt > bytes.length) return null;
  const header = kind.header.safeParse(JSON.parse(bytes.toString('utf8', FRAME_BYTES, bodyAt)));
  if (!header.success || bodyAt + header.data.sizeBytes !== bytes.length) return null;
  return { header: header.data, body: bytes.subarray(bodyAt) };
}

/** Deletes the entries of an earlier version. Foreign files stay, and so does the folder if it contains any. */
async function emptyLegacyRoot(root: string): Promise<void> {
  try {
    for (const item of await files.readDir(root, { withFileTypes: true })) {
      const isOwn = item.isFile() && (ENTRY_NAME.test(item.name) || STAGING_NAME.test(item.name));
      if (isOwn) await files.removeFile(files.join(root, item.name));
    }
    await files.removeDir(root, { recursive: false });
  } catch {
    // The folder doesn't exist or isn't empty. The next start tries again.
  }
}

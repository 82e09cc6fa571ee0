/**
 * A bounded cache of files under hashed keys, one file for each entry: a short header and the body. No operation fails;
 * whatever is wrong reads as a miss. A folder that holds anything foreign is left alone for the whole run.
 */
import { randomUUID } from 'node:crypto';
import type { z } from 'zod';
import { createKeyedQueue } from '../../shared/async/keyedQueue.ts';
import { codedError } from '../../shared/errors/codedError.ts';
import { localFileStorageService as files } from '../services/storage/localFileStorageService.ts';
import { durableFiles } from './durableFiles.ts';

export interface FileCacheKind<Header extends { sizeBytes: number }> {
  /** The last part of the folder's path, version included: another form of the entries needs another one. */
  rootName: string;
  /** Of earlier versions, beside the folder; they are emptied. */
  legacyRootNames?: readonly string[];
  /** 8 ASCII characters. */
  magic: string;
  maxHeaderBytes: number;
  /** Exact. */
  header: z.ZodType<Header>;
  configInvalid: string;
}

export interface FileCacheLimits {
  /** Null where there is no place for it. */
  getRoot: () => string | null | Promise<string | null>;
  /** Of all entry files together. */
  maxBytes: number;
  /** Of one body. */
  maxEntryBytes: number;
}

export interface CachedFile<Header> {
  header: Header;
  body: Uint8Array;
}

export interface FileCache<Header> {
  /** Reads no file. */
  has(key: string): Promise<boolean>;
  /** An entry that is not accepted is removed. */
  read(key: string, isAccepted?: (header: Header) => boolean): Promise<CachedFile<Header> | null>;
  /** The first one stays: true also when there was an entry already. */
  write(key: string, entry: CachedFile<Header>): Promise<boolean>;
  /** False: there was none, or it could not be removed. */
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
  /** Keys whose removal waits or runs; several may overlap. */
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

  /** False for a foreign file. */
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

  /** Makes room: what was used longest ago goes first. */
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
      return false; // The entry stays and is tried again.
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
      return null; // A damaged entry is one that is not there.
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
      // A staging file that can't be removed would break the bounds.
      await files.removeFile(staging).catch(() => {
        isBroken = true;
      });
      return false;
    }
    index.set(key, { size: bytes.length, accessedAt: nextAccess() });
    total += bytes.length;
    return true;
  }

  /** Rises within one millisecond, too, so that the order of use is always clear. */
  function nextAccess(): number {
    lastAccess = Math.max(Date.now(), lastAccess + 1);
    return lastAccess;
  }

  /** The order outlives a restart as the files' times. */
  function touch(key: string): void {
    const entry = index.get(key);
    if (!entry) return;
    entry.accessedAt = nextAccess();
    try {
      const time = new Date(entry.accessedAt);
      files.updateTimesSync(pathOf(key), time, time);
    } catch {
      // Then the order after a restart is a little off.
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

/** Null when the header is not one of its kind. */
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

/** Null unless the file is exactly one whole entry. */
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

/** Foreign files stay, and so does a folder that holds any. */
async function emptyLegacyRoot(root: string): Promise<void> {
  try {
    for (const item of await files.readDir(root, { withFileTypes: true })) {
      const isOwn = item.isFile() && (ENTRY_NAME.test(item.name) || STAGING_NAME.test(item.name));
      if (isOwn) await files.removeFile(files.join(root, item.name));
    }
    await files.removeDir(root, { recursive: false });
  } catch {
    // Missing, or not empty: the next start looks again.
  }
}

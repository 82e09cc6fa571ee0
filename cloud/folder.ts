/** Files in the cloud's folder besides its data: the lock, the address and the signing key. */
import { createHash, randomBytes } from 'node:crypto';
import { existsSync } from 'node:fs';
import { open, readdir, readFile, rename, stat, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { LOCAL_CLOUD } from '../src/shared/constants/localCloud.ts';
import type { CloudEnvironment } from './contract.ts';

/** How programs and tests connect to the cloud that uses the folder, or used it last. */
export interface CloudAddress {
  environment: CloudEnvironment;
  /** The next start uses the same ports, because stored URLs contain them. */
  ports: { web: number; objects: number; pages?: number };
  /** Required for requests to the control server. Each start creates a new one. */
  secret: string;
  pid: number;
  /** The result of `readSourcesVersion` when the cloud started. */
  sources?: string;
}

export class FolderLockedError extends Error {}

const SQLITE_BUSY = 5;
const KEY_BYTES = 32;

/**
 * Locks the folder. Returns null if another process has locked it, otherwise a function that unlocks it. The lock is a
 * SQLite lock on an empty database, which every operating system releases when the process ends or crashes.
 */
export function lockCloudFolder(folder: string): (() => void) | null {
  const lock = new DatabaseSync(join(folder, 'lock'));
  try {
    lock.exec('begin exclusive');
    return () => lock.close();
  } catch (error) {
    lock.close();
    if (error instanceof Error && 'errcode' in error && error.errcode === SQLITE_BUSY) return null;
    throw error;
  }
}

export function isFolderUnlocked(folder: string): boolean {
  const release = lockCloudFolder(folder);
  release?.();
  return release !== null;
}

/** Returns null before the first start. */
export async function readAddress(folder: string): Promise<CloudAddress | null> {
  const path = join(folder, LOCAL_CLOUD.addressFile);
  return existsSync(path) ? JSON.parse(await readFile(path, 'utf8')) : null;
}

export async function writeAddress(folder: string, address: CloudAddress): Promise<void> {
  await replaceFile(join(folder, LOCAL_CLOUD.addressFile), JSON.stringify(address));
}

/** Returns a value that changes when an update replaces the files of the cloud. */
export async function readSourcesVersion(folder = import.meta.dirname): Promise<string> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  const paths = entries.filter((entry) => entry.isFile()).map((entry) => join(entry.parentPath, entry.name));
  const facts = await Promise.all(paths.sort().map(async (path) => [path, (await stat(path)).mtimeMs]));
  return createHash('sha256').update(JSON.stringify(facts)).digest('hex');
}

/** Returns the stored key of 32 bytes, and creates one if necessary. */
export async function readKey(path: string): Promise<Buffer> {
  const known = existsSync(path) ? await readFile(path) : null;
  // Replace incomplete keys. A power failure can leave an empty file, and then anybody could sign.
  if (known?.length === KEY_BYTES) return known;
  const made = randomBytes(KEY_BYTES);
  await replaceFile(path, made);
  return made;
}

export async function replaceFile(path: string, content: string | Uint8Array): Promise<void> {
  await writeFile(`${path}.new`, content, { mode: 0o600, flush: true });
  await renameDurably(`${path}.new`, path);
}

/**
 * Renames a file and flushes its folder, so that the new name survives a power failure. The content must already be
 * flushed.
 */
export async function renameDurably(from: string, to: string): Promise<void> {
  await rename(from, to);
  if (process.platform === 'win32') return; // Windows can't flush folders.
  const folder = await open(dirname(to), 'r');
  await folder.sync().finally(() => folder.close());
}

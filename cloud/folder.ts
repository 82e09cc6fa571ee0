/** What a cloud's folder holds besides its data: who has it, how to reach them, and the key that signs. */
import { randomBytes } from 'node:crypto';
import { existsSync } from 'node:fs';
import { open, readFile, rename, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { LOCAL_CLOUD } from '../src/shared/constants/localCloud.ts';
import type { CloudEnvironment } from './contract.ts';

/** How programs and tests reach the cloud that has the folder, or had it last. */
export interface CloudAddress {
  environment: CloudEnvironment;
  /** Where it listens; the next run takes the same ports, since stored addresses name them. */
  ports: { web: number; objects: number; pages?: number };
  /** Opens the control address; new in every run. */
  secret: string;
  pid: number;
}

export class FolderTaken extends Error {}

const SQLITE_BUSY = 5;
const KEY_BYTES = 32;

/**
 * Null while another process has the folder. The lock is SQLite's on an empty database: the system lets go of it when
 * the process ends, however it ends, on every system alike.
 */
export function takeFolder(folder: string): (() => void) | null {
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

export function isFolderFree(folder: string): boolean {
  const release = takeFolder(folder);
  release?.();
  return release !== null;
}

/** Null before the first run. */
export async function readAddress(folder: string): Promise<CloudAddress | null> {
  const path = join(folder, LOCAL_CLOUD.addressFile);
  return existsSync(path) ? JSON.parse(await readFile(path, 'utf8')) : null;
}

export async function writeAddress(folder: string, address: CloudAddress): Promise<void> {
  await replaceFile(join(folder, LOCAL_CLOUD.addressFile), JSON.stringify(address));
}

/** 32 secret bytes that last as long as the data. They are made when there are none. */
export async function readKey(path: string): Promise<Buffer> {
  const known = existsSync(path) ? await readFile(path) : null;
  // With an empty key, which a power cut may have left, anybody could sign.
  if (known?.length === KEY_BYTES) return known;
  const made = randomBytes(KEY_BYTES);
  await replaceFile(path, made);
  return made;
}

export async function replaceFile(path: string, content: string | Uint8Array): Promise<void> {
  await writeFile(`${path}.new`, content, { mode: 0o600, flush: true });
  await renameDurably(`${path}.new`, path);
}

/** A power cut may undo a renaming until the folder is flushed, too. The content must be flushed already. */
export async function renameDurably(from: string, to: string): Promise<void> {
  await rename(from, to);
  if (process.platform === 'win32') return; // Folders are not flushed there.
  const folder = await open(dirname(to), 'r');
  await folder.sync().finally(() => folder.close());
}

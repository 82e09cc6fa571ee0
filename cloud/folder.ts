/** What a cloud's folder holds besides its data: who has it, how to reach them, and the key that signs. */
import { randomBytes } from 'node:crypto';
import { existsSync } from 'node:fs';
import { readFile, rename, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import type { CloudEnvironment } from './contract.ts';

/** How programs and tests reach the cloud that has the folder, or had it last. */
export interface CloudAddress {
  environment: CloudEnvironment;
  /** Where it listens; the next run takes the same ports, since stored addresses name them. */
  ports: { web: number; objects: number };
  /** Opens the control address; new in every run. */
  secret: string;
  pid: number;
}

export class FolderTaken extends Error {}

const SQLITE_BUSY = 5;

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
  const path = join(folder, 'address.json');
  return existsSync(path) ? JSON.parse(await readFile(path, 'utf8')) : null;
}

export async function writeAddress(folder: string, address: CloudAddress): Promise<void> {
  await replaceFile(join(folder, 'address.json'), JSON.stringify(address));
}

/** The key that everything the cloud signs goes back to. */
export async function readMasterKey(folder: string): Promise<Buffer> {
  const path = join(folder, 'key');
  if (!existsSync(path)) await replaceFile(path, randomBytes(32));
  return readFile(path);
}

export async function replaceFile(path: string, content: string | Uint8Array): Promise<void> {
  await writeFile(`${path}.new`, content, { mode: 0o600, flush: true });
  await rename(`${path}.new`, path);
}

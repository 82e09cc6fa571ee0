import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { readdir, rename, rm, stat } from 'node:fs/promises';
import { join, relative, sep } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { setTimeout } from 'node:timers/promises';

export interface Replacement {
  /**
   * The installed program, and the identity of its folder, which shows whether another update has replaced it since.
   */
  installed: string;
  installedIdentity: string;
  /** The new program, unpacked on the same disk, with the fingerprint it had when it was verified. */
  staged: string;
  stagedFingerprint: string;
  /** Where the old program is kept until the new one is in place. */
  previous: string;
}

/** Windows can't move a folder while a program in it is still running. */
const BUSY_CODES = ['EBUSY', 'EPERM', 'EACCES'];
const BUSY_WAIT_MS = 60_000;
const BUSY_STEP_MS = 250;

/** Replaces the installed program with the staged one. If that fails, it restores the installed program and throws. */
export async function replaceProgram(plan: Replacement, { busyWaitMs = BUSY_WAIT_MS } = {}): Promise<void> {
  if ((await folderIdentity(plan.installed)) !== plan.installedIdentity) {
    throw new Error('The installed program has changed since this update was planned');
  }
  if ((await folderFingerprint(plan.staged)) !== plan.stagedFingerprint) {
    throw new Error('The unpacked update has changed since it was verified');
  }
  await rm(plan.previous, { recursive: true, force: true });
  await renameWhenFree(plan.installed, plan.previous, busyWaitMs);
  try {
    await renameWhenFree(plan.staged, plan.installed, busyWaitMs);
  } catch (error) {
    await rename(plan.previous, plan.installed);
    throw error;
  }
  await rm(plan.previous, { recursive: true, force: true, maxRetries: 5 }).catch((error: Error) => {
    // The update itself has succeeded. The next update deletes this folder.
    console.error('The old program could not be removed:', error.message);
  });
}

export async function folderIdentity(folder: string): Promise<string> {
  const { dev, ino } = await stat(folder, { bigint: true });
  return `${dev}:${ino}`;
}

/** Returns a hash that changes with the path, content or executable flag of any file. */
export async function folderFingerprint(folder: string): Promise<string> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  const files = entries.filter((entry) => !entry.isDirectory()).map((entry) => join(entry.parentPath, entry.name));
  const whole = createHash('sha256');
  for (const path of files.sort()) {
    const content = createHash('sha256');
    await pipeline(createReadStream(path), content);
    const { mode } = await stat(path);
    const name = relative(folder, path).split(sep).join('/');
    whole.update(JSON.stringify([name, mode & 0o111, content.digest('hex')]));
  }
  return whole.digest('hex');
}

async function renameWhenFree(from: string, to: string, waitMs: number) {
  for (let waited = 0; ; waited += BUSY_STEP_MS) {
    try {
      return await rename(from, to);
    } catch (error) {
      const { code = '' } = error as NodeJS.ErrnoException;
      if (!BUSY_CODES.includes(code) || waited >= waitMs) throw error;
      await setTimeout(BUSY_STEP_MS);
    }
  }
}

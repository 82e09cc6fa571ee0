import fs from 'node:fs';
import path from 'node:path';
import { required } from './requiredPath.ts';

export interface WriteOptions {
  encoding?: BufferEncoding;
  mode?: number;
}

/**
 * Delays after the first and second failed rename, because another program on Windows may lock the destination for a
 * moment.
 */
const RENAME_WAITS_MS = [20, 40];
const LOCKED = new Set(['EPERM', 'EBUSY']);

/**
 * Replaces a whole file, or leaves it unchanged. It is synchronous, so that no other save and no account change in this
 * process can happen in between. Its errors have `atomicWritePreserved` if the destination still has its old content.
 */
export function writeFileAtomicSync(
  destination: string,
  data: string | Uint8Array,
  options: WriteOptions = {},
): string {
  try {
    const staging = `${required(destination, 'filePath')}.save-tmp`;
    fs.mkdirSync(path.dirname(destination), { recursive: true });
    fs.rmSync(staging, { force: true });
    writeDurably(staging, data, options);
    renameOverSync(staging, destination);
    return destination;
  } catch (error) {
    throw Object.assign(error as Error, { atomicWritePreserved: true as const });
  }
}

function writeDurably(file: string, data: string | Uint8Array, { encoding, mode }: WriteOptions): void {
  const descriptor = fs.openSync(file, 'wx', mode);
  try {
    fs.writeFileSync(descriptor, data, { encoding });
    fs.fsyncSync(descriptor);
  } finally {
    fs.closeSync(descriptor);
  }
}

/** The destination is unchanged unless the rename succeeds. */
export function renameOverSync(from: string, to: string): void {
  for (const wait of RENAME_WAITS_MS) {
    try {
      fs.renameSync(from, to);
      return;
    } catch (error) {
      if (!LOCKED.has((error as NodeJS.ErrnoException).code ?? '')) throw error;
      blockFor(wait);
    }
  }
  fs.renameSync(from, to);
}

function blockFor(milliseconds: number): void {
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, milliseconds);
}

import fs from 'node:fs';
import path from 'node:path';
import { required } from './requiredPath.ts';

export interface WriteOptions {
  encoding?: BufferEncoding;
  mode?: number;
}

/** Waits after the first and the second refused rename; on Windows another program may hold the destination briefly. */
const RENAME_WAITS_MS = [20, 40];
const LOCKED = new Set(['EPERM', 'EBUSY']);

/**
 * Replaces a whole file, or leaves it as it was. It runs without a pause from start to end, so that no other save and
 * no account switch of this process can come in between. Its errors have `atomicWritePreserved`: the destination still holds its earlier content.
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

/** The destination keeps its content unless the rename succeeds. */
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

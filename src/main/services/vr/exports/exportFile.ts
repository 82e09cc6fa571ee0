/** Reads and writes the large files of exports and backups in chunks. */
import type { FileHandle } from 'node:fs/promises';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { assertCurrentVrAccountFence, assertVrAccountFenceCurrent } from '../account/vrAccountScope.ts';
import { vrScopedLocalFileStorageService as files } from '../account/vrScopedLocalFileStorageService.ts';

const PIECE_BYTES = 2 * 1024 ** 2;
/** Flush regularly, so that the disk works while the next part is read, instead of writing everything at the end. */
const FLUSH_BYTES = 64 * 1024 ** 2;

/**
 * Writes and flushes a file that must not exist yet. The next chunk is read and hashed while the previous one is
 * written. If this fails, the job to which the file belongs deletes it.
 */
export async function writeExportFile(
  path: string,
  content: AsyncIterable<Uint8Array>,
  { maxBytes = Number.POSITIVE_INFINITY }: { maxBytes?: number } = {},
): Promise<{ size: number }> {
  // With the usual permissions, because colleagues must be able to read an export in a shared folder.
  const handle = await files.open(path, 'wx');
  let size = 0;
  let unflushed = 0;
  let writing: Promise<unknown> = Promise.resolve();
  let flushing: Promise<unknown> | null = null;
  try {
    for await (const bytes of content) {
      size += bytes.length;
      if (size > maxBytes) throw codedError('vrproj_archive_size_limit_exceeded');
      await writing;
      writing = writeWhole(handle, bytes);
      writing.catch(() => {}); // The next `await` throws the error.
      unflushed += bytes.length;
      if (unflushed < FLUSH_BYTES || flushing) continue;
      unflushed = 0;
      // Ignore errors here, because the last flush reports them.
      flushing = handle.datasync().then(forget, forget);
    }
    await writing;
    await handle.sync();
  } finally {
    // Wait for both before closing the file. Their errors are ignored, because the first error is already being thrown.
    await Promise.allSettled([writing, flushing]);
    await handle.close();
  }

  function forget(): void {
    flushing = null;
  }
  return { size };
}

/**
 * Reads a file for `writeExportFile`, one chunk ahead. Buffers are reused after three chunks, when their content has
 * been written. Allocating a new buffer for every chunk would double the time of a backup.
 */
export async function* readExportFile(path: string, pieceBytes = PIECE_BYTES): AsyncGenerator<Uint8Array> {
  const { fence } = assertCurrentVrAccountFence();
  const handle = await files.open(path, 'r');
  const memory = [0, 1, 2].map(() => Buffer.allocUnsafeSlow(pieceBytes));
  const readInto = (buffer: Buffer = Buffer.alloc(0)) => {
    const reading = handle.read(buffer, 0, buffer.length, null);
    reading.catch(() => {}); // The next `await` throws the error.
    return reading;
  };
  let reading = readInto(memory[0]);
  try {
    for (let piece = 1; ; piece += 1) {
      const { buffer, bytesRead } = await reading;
      assertVrAccountFenceCurrent(fence);
      if (bytesRead === 0) return;
      reading = readInto(memory[piece % memory.length]);
      yield buffer.subarray(0, bytesRead);
    }
  } finally {
    await Promise.allSettled([reading]);
    await handle.close();
  }
}

async function writeWhole(handle: FileHandle, bytes: Uint8Array): Promise<void> {
  for (let written = 0; written < bytes.length; ) written += (await handle.write(bytes, written)).bytesWritten;
}

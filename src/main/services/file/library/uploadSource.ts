/** The source file of an upload. It must not change between the first step and the last. */
import { createHash } from 'node:crypto';
import type { Stats } from 'node:fs';
import type { FileHandle } from 'node:fs/promises';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { PART_BYTES } from '../../../../shared/fileLibrary/transferParts.ts';
import { MAX_LIBRARY_FILE_BYTES } from '../../../../shared/limits.ts';
import { localFileStorageService as files } from '../../storage/localFileStorageService.ts';

/** Hashing one block takes about a millisecond, so the event loop is not blocked. */
export const BLOCK_BYTES = 262_144;

export interface UploadSource {
  sourcePath: string;
  identity: string;
}

export interface SourceHashes {
  bytes: number;
  sha256: string;
  /** In base64, in the order of the parts. */
  partMd5s: string[];
}

/** Returns the identity of the file. Throws unless it is a regular file of an allowed size. */
export function sourceIdentity(status: Stats): string {
  const isSource = status.isFile() && status.size >= 1 && status.size <= MAX_LIBRARY_FILE_BYTES;
  if (!isSource) throw codedError('file_library_source_invalid');
  return [status.dev, status.ino, status.size, status.mtimeMs, status.ctimeMs].join(':');
}

export async function openSource(source: UploadSource): Promise<FileHandle> {
  requireIdentity(source, await files.lstat(source.sourcePath));
  const handle = await files.open(source.sourcePath, 'r');
  try {
    requireIdentity(source, await handle.stat());
    return handle;
  } catch (error) {
    await handle.close();
    throw error;
  }
}

export async function requireUnchanged(handle: FileHandle, source: UploadSource): Promise<void> {
  requireIdentity(source, await handle.stat());
  requireIdentity(source, await files.lstat(source.sourcePath));
}

function requireIdentity({ identity }: UploadSource, status: Stats): void {
  if (withoutDevice(sourceIdentity(status)) !== withoutDevice(identity)) {
    throw codedError('file_library_source_changed');
  }
}

/** USB and network drives can get another device number after a restart. Their uploads would start again each time. */
function withoutDevice(identity: string): string {
  return identity.slice(identity.indexOf(':') + 1);
}

/** Calculates the checksums of the file and of all parts in a single read. */
export async function hashSource(
  handle: FileHandle,
  { signal, onProgress }: { signal: AbortSignal; onProgress: (bytes: number) => void },
): Promise<SourceHashes> {
  signal.throwIfAborted();
  const whole = createHash('sha256');
  const partMd5s: string[] = [];
  let part = createHash('md5');
  let bytes = 0;
  for await (const block of readBlocks(handle, { start: 0, end: Infinity })) {
    signal.throwIfAborted();
    whole.update(block);
    const untilNextPart = PART_BYTES - (bytes % PART_BYTES);
    part.update(block.subarray(0, untilNextPart));
    bytes += block.length;
    if (block.length >= untilNextPart) {
      partMd5s.push(part.digest('base64'));
      part = createHash('md5').update(block.subarray(untilNextPart));
    }
    onProgress(bytes);
  }
  if (bytes % PART_BYTES > 0) partMd5s.push(part.digest('base64'));
  return { bytes, sha256: whole.digest('hex'), partMd5s };
}

/** `end` is the position of the last byte. The handle stays open. */
export function readBlocks(handle: FileHandle, { start, end }: { start: number; end: number }): AsyncIterable<Buffer> {
  return handle.createReadStream({ start, end, highWaterMark: BLOCK_BYTES, autoClose: false });
}

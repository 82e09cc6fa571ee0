/**
 * Downloads a file of the library. It gets its final name only after it is complete, its checksum is correct, and it
 * has been flushed to disk.
 */
import { createHash } from 'node:crypto';
import { pipeline } from 'node:stream/promises';
import { setTimeout as wait } from 'node:timers/promises';
import { codedError, codeOf } from '../../../../shared/errors/codedError.ts';
import { localFileStorageService as files } from '../../storage/localFileStorageService.ts';
import type { DownloadTarget } from './libraryServer.ts';
import type { HttpClient } from './partUploads.ts';

export interface VerifiedRead {
  target: DownloadTarget;
  signal: AbortSignal;
  fetch: HttpClient;
  /** Requests the URL of the file again, because each is valid for only a few minutes. */
  renewUrl: () => Promise<string>;
  /** Returns whether the account that started the download is still signed in. */
  isCurrent: () => boolean;
}

export interface VerifiedDownload extends VerifiedRead {
  destination: string;
  /** A path in the folder of the destination. */
  temp: string;
  onProgress: (bytes: number) => void;
  /** Called when the download can't be canceled any more. */
  onPublishing?: () => void;
  /** Saves the file as "plan (1).pdf" instead of replacing "plan.pdf". */
  keepExisting?: boolean;
  readOnly?: boolean;
}

/** A request that receives nothing for this time counts as a lost connection. The whole download may take hours. */
const STALL_MS = 2 * 60_000;
/** The waiting times before the attempts to continue after a lost connection. */
const RETRY_DELAYS_MS = [500, 2000, 5000, 15_000, 30_000, 60_000];
const WRITE_BYTES = 1024 * 1024;
const MAX_NUMBERED_NAMES = 1000;
/** Error codes of volumes without hard links, such as USB sticks and some network folders. */
const LINK_UNSUPPORTED = ['EPERM', 'ENOTSUP', 'EXDEV', 'EINVAL', 'ENOSYS', 'EISDIR'];

/** Returns the path of the written file. */
export async function downloadVerifiedFile(download: VerifiedDownload): Promise<string> {
  const { destination, temp, signal, isCurrent, onPublishing, keepExisting = false, readOnly = false } = download;
  const body = receive(download, download.onProgress);
  // Files in a shared folder must be readable by colleagues, so the system decides about the other permissions.
  const mode = readOnly ? 0o444 : 0o666;
  const file = files.createWriteStream(temp, { flags: 'wx', flush: true, highWaterMark: WRITE_BYTES, mode });
  try {
    await pipeline(body, file, { signal });
    if (!isCurrent()) throw codedError('file_library_account_changed');
    signal.throwIfAborted();
    onPublishing?.();
    return keepExisting ? await publishBeside(temp, destination) : await files.rename(temp, destination);
  } finally {
    await files.removeFile(temp).catch(() => {}); // Only the result of the download matters.
  }
}

export async function readVerifiedBytes(read: VerifiedRead): Promise<Uint8Array> {
  const blocks: Uint8Array[] = [];
  for await (const block of receive(read)) blocks.push(block);
  return Buffer.concat(blocks, read.target.sizeBytes);
}

/** Ends without an error only if exactly the expected bytes were received. */
async function* receive(read: VerifiedRead, onProgress?: (bytes: number) => void): AsyncGenerator<Uint8Array> {
  const { target, isCurrent } = read;
  const hash = createHash('sha256');
  let received = 0;
  for await (const block of receiveBlocks(read)) {
    received += block.length;
    if (!isCurrent()) throw codedError('file_library_account_changed');
    if (received > target.sizeBytes) throw codedError('file_library_download_invalid');
    hash.update(block);
    onProgress?.(received);
    yield block;
  }
  if (!isCurrent()) throw codedError('file_library_account_changed');
  const isWhole = received === target.sizeBytes && hash.digest('hex') === target.checksumSha256;
  if (!isWhole) throw codedError('file_library_checksum_mismatch');
}

/**
 * Continues after a lost connection. Otherwise, a large file would start again each time, and never arrive over a bad
 * connection.
 */
async function* receiveBlocks(read: VerifiedRead): AsyncGenerator<Uint8Array> {
  const { target, signal, renewUrl } = read;
  let { url } = target;
  let received = 0;
  for (let retries = 0; ; retries += 1) {
    try {
      for await (const block of requestBlocks(url, received, read)) {
        received += block.length;
        retries = 0;
        yield block;
      }
      return;
    } catch (error) {
      const delay = RETRY_DELAYS_MS[retries];
      // If not even the first bytes arrive, the user should know at once.
      if (received === 0 || delay === undefined || signal.aborted) throw error;
      await wait(delay, undefined, { signal }).catch(() => signal.throwIfAborted());
      url = await renewUrl().catch(() => url); // Still offline: the request with the old URL fails, too.
    }
  }
}

/** Requests the file from the given byte on. */
async function* requestBlocks(url: string, start: number, read: VerifiedRead): AsyncGenerator<Uint8Array> {
  const headers: Record<string, string> = start > 0 ? { Range: `bytes=${start}-` } : {};
  const stalled = new AbortController();
  const timer = setTimeout(() => stalled.abort(codedError('file_library_download_failed')), STALL_MS);
  try {
    const signal = AbortSignal.any([read.signal, stalled.signal]);
    const response = await read.fetch(url, { redirect: 'error', signal, headers });
    if (!response.body || response.status !== (start > 0 ? 206 : 200)) {
      await response.body?.cancel();
      throw codedError('file_library_download_failed');
    }
    for await (const block of response.body) {
      timer.refresh();
      yield block;
    }
  } finally {
    clearTimeout(timer);
  }
}

async function publishBeside(temp: string, destination: string): Promise<string> {
  for (let number = 0; number < MAX_NUMBERED_NAMES; number += 1) {
    const candidate = numberedPath(destination, number);
    try {
      return await files.link(temp, candidate).catch((error) => {
        if (!LINK_UNSUPPORTED.includes(codeOf(error) ?? '')) throw error;
        return files.copyFileExclusive(temp, candidate);
      });
    } catch (error) {
      if (codeOf(error) !== 'EEXIST') throw error;
    }
  }
  throw codedError('file_library_download_name_unavailable');
}

/** Returns "plan.pdf", "plan (1).pdf", "plan (2).pdf" and so on. */
export function numberedPath(path: string, number: number): string {
  if (number === 0) return path;
  const extension = files.extname(path);
  return `${path.slice(0, path.length - extension.length)} (${number})${extension}`;
}

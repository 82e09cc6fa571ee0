/**
 * Downloads one model file. It gets its final name only after its size and checksum are verified. An interrupted
 * download continues where it stopped.
 */
import { createHash, type Hash } from 'node:crypto';
import { codedError, codeOf } from '../../../shared/errors/codedError.ts';
import type { httpFetch } from '../../utils/http.ts';
import { localFileStorageService as files } from '../storage/localFileStorageService.ts';

export interface ModelDownload {
  fetch: typeof httpFetch;
  url: string;
  path: string;
  sha256: string;
  bytes: number;
  maxFileBytes: number;
  /** The maximum time until the response begins, and between two parts of it. */
  timeoutMs: number;
  /** The name of the model and the file for error messages. */
  label: string;
  fileLabel: string;
  onProgress: (loaded: number, total: number) => void;
}

export async function downloadModelFile(download: ModelDownload): Promise<void> {
  const staging = `${download.path}.download`;
  const start = await sizeOf(staging);
  const isResumable = start > 0 && start < download.bytes;
  if (start > 0 && !isResumable) await files.removeFile(staging);
  try {
    await receive(download, staging, isResumable ? start : 0);
  } catch (error) {
    // The first part may belong to another file, for example from an earlier version, so start again.
    if (!isResumable || !isWrongContent(error)) throw error;
    await receive(download, staging, 0);
  }
  try {
    await files.rename(staging, download.path);
  } catch (error) {
    await files.removeFile(staging).catch(() => {});
    throw error;
  }
}

async function receive(download: ModelDownload, staging: string, start: number): Promise<void> {
  const { fetch, url, bytes, maxFileBytes, label, fileLabel, timeoutMs } = download;
  const stop = new AbortController();
  const timer = setTimeout(() => stop.abort(codedError('model_download_timeout')), timeoutMs);
  // The server may need minutes until its response begins, and users must see what they are waiting for.
  download.onProgress(start, bytes);
  try {
    const headers: Record<string, string> = start ? { range: `bytes=${start}-` } : {};
    const response = await fetch(url, { redirect: 'error', signal: stop.signal, headers });
    if (!response.ok || !response.body) {
      await response.body?.cancel();
      // The server may have a different file now.
      if (start && response.status === 416) throw wrongContent(`${fileLabel} sha256 mismatch`);
      throw new Error(`${label} model download failed: ${response.status}`);
    }
    if (Number(response.headers.get('content-length')) > maxFileBytes) {
      await response.body.cancel();
      throw new Error(`${label} model download is larger than the allowed cache limit`);
    }
    const isContinued = start > 0 && response.status === 206;
    const hash = createHash('sha256');
    let loaded = isContinued ? await hashFile(staging, hash) : 0;

    const file = await files.open(staging, isContinued ? 'a' : 'w');
    try {
      for await (const chunk of response.body) {
        timer.refresh();
        loaded += chunk.length;
        if (loaded > bytes) throw wrongContent(`${fileLabel} size mismatch: expected ${bytes}, got ${loaded}`);
        hash.update(chunk);
        await file.write(chunk);
        download.onProgress(loaded, bytes);
      }
    } finally {
      await file.close();
    }
    if (loaded !== bytes) throw wrongContent(`${fileLabel} size mismatch: expected ${bytes}, got ${loaded}`);
    if (hash.digest('hex') !== download.sha256) throw wrongContent(`${fileLabel} sha256 mismatch`);
  } catch (error) {
    // If the disk is full, the downloaded part would keep it full.
    if (isWrongContent(error) || codeOf(error) === 'ENOSPC') await files.removeFile(staging);
    throw stop.signal.aborted ? stop.signal.reason : error;
  } finally {
    clearTimeout(timer);
  }
}

/**
 * Thrown if the content is wrong, so that it is deleted. After any other error, the next attempt continues with the
 * downloaded part.
 */
class WrongContent extends Error {}

function wrongContent(message: string): Error {
  return new WrongContent(message);
}

function isWrongContent(error: unknown): boolean {
  return error instanceof WrongContent;
}

async function hashFile(path: string, hash: Hash): Promise<number> {
  let size = 0;
  for await (const chunk of files.createReadStream(path)) {
    hash.update(chunk);
    size += chunk.length;
  }
  return size;
}

async function sizeOf(path: string): Promise<number> {
  return files.stat(path).then(
    ({ size }) => size,
    () => 0,
  );
}

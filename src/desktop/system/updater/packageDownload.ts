/*
 * Turns a release into a verified zip file in the cache folder. Data collects in a `.part` file,
 * which is renamed to `.zip` after its size and SHA-256 hash match the release. A failed or
 * aborted transfer leaves the partial file in place, and the next call continues from its length.
 */
import { createHash } from 'node:crypto';
import { createReadStream, createWriteStream } from 'node:fs';
import { mkdir, readdir, rename, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import type { Release } from './release.ts';
import { updateError } from './updateError.ts';

/**
 * Downloads a release's package, or finds it in the cache, and returns the path of the verified file. An interrupted
 * download is resumed, also after a restart.
 */
export async function downloadPackage({
  release,
  url,
  cacheFolder,
  request,
  onProgress,
  signal,
}: {
  release: Release;
  url: string;
  cacheFolder: string;
  request: typeof fetch;
  onProgress: (bytes: number) => void;
  signal?: AbortSignal;
}): Promise<string> {
  const complete = join(cacheFolder, `${release.sha256}.zip`);
  const partial = join(cacheFolder, `${release.sha256}.part`);
  await mkdir(cacheFolder, { recursive: true });
  await removeOthers(cacheFolder, release.sha256);
  if (await isPackage(complete, release)) return complete;

  // A partial file that already has the full size, for example after a stop just before the
  // rename, goes straight to verification.
  if ((await sizeOf(partial)) < release.size) await fetchRest();
  if (!(await isPackage(partial, release))) {
    // Left in place, a full-sized damaged file would skip the download on the next call and fail
    // again.
    await rm(partial, { force: true });
    throw updateError('update_package_damaged');
  }
  await rename(partial, complete);
  return complete;

  async function fetchRest() {
    const present = await sizeOf(partial);
    // With 400 of 1000 bytes present, this asks for `bytes=400-`. The identity encoding keeps the
    // received bytes equal to the file's bytes, so that offsets and sizes agree.
    const headers = { 'Accept-Encoding': 'identity', ...(present > 0 && { Range: `bytes=${present}-` }) };
    const answer = await request(url, { headers, signal });
    // A server without support for ranges sends the whole package again.
    const resumed = answer.status === 206;
    // A 206 is accepted if a range was requested; otherwise the answer must be 200, which
    // overwrites the partial file from the start.
    if (!answer.body || (resumed ? present === 0 : answer.status !== 200)) {
      await answer.body?.cancel();
      throw updateError('update_download_failed', `the feed answered ${answer.status}`);
    }
    await pipeline(
      answer.body,
      counted(resumed ? present : 0),
      createWriteStream(partial, { flags: resumed ? 'a' : 'w' }),
      { signal },
    );
    // A transfer can end without an error and still be short. Reporting that here keeps the
    // partial file for resuming, whereas verification would delete it.
    if ((await sizeOf(partial)) < release.size) throw updateError('update_download_failed', 'the download ended early');
  }

  function counted(start: number) {
    return async function* (chunks: AsyncIterable<Uint8Array>) {
      let bytes = start;
      for await (const chunk of chunks) {
        bytes += chunk.length;
        // Stops an oversized answer before the excess chunk is written, so it can't fill the disk.
        if (bytes > release.size) throw updateError('update_package_damaged');
        yield chunk;
        // Runs once the next chunk is requested, and counts resumed bytes too: after 400 present
        // bytes, a first chunk of 100 reports 500.
        onProgress(bytes);
      }
    };
  }
}

async function isPackage(path: string, { size, sha256 }: Release) {
  // Comparing sizes first avoids hashing a missing or incomplete file.
  if ((await sizeOf(path)) !== size) return false;
  const hash = createHash('sha256');
  await pipeline(createReadStream(path), hash);
  return hash.digest('hex') === sha256;
}

async function sizeOf(path: string) {
  // A file that can't be examined counts as empty, so a missing partial file leads to a download
  // from the start.
  return (await stat(path).catch(() => null))?.size ?? 0;
}

/** Packages of other releases are deleted to save disk space. */
async function removeOthers(cacheFolder: string, sha256: string) {
  const others = (await readdir(cacheFolder)).filter((name) => /\.(zip|part)$/.test(name) && !name.startsWith(sha256));
  await Promise.all(others.map((name) => rm(join(cacheFolder, name), { force: true })));
}

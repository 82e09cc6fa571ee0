import { createWriteStream } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { openPromise } from 'yauzl';
import { updateError } from './updateError.ts';

const FILE_TYPE = 0o170000;
const PLAIN_FILE = 0o100000;
const RUNNABLE = 0o111;

/** Unpacks a verified package into a new folder. The ZIP reader refuses names that lead out of that folder. */
export async function unpackProgram({
  archive,
  folder,
  onProgress,
  signal,
}: {
  archive: string;
  folder: string;
  onProgress: (share: number) => void;
  signal?: AbortSignal;
}): Promise<void> {
  const zip = await openPromise(archive);
  let done = 0;
  for await (const entry of zip.eachEntry()) {
    signal?.throwIfAborted();
    const path = join(folder, entry.fileName);
    const mode = entry.externalFileAttributes >>> 16;
    if (entry.fileName.endsWith('/')) {
      await mkdir(path, { recursive: true });
    } else {
      // Archives made on Windows have no file types. Links are refused, because they could lead out of the folder.
      if (mode & FILE_TYPE && (mode & FILE_TYPE) !== PLAIN_FILE) throw updateError('update_package_damaged');
      await mkdir(dirname(path), { recursive: true });
      // Files are flushed to disk, because the old program is deleted soon after the new one has replaced it.
      const file = createWriteStream(path, { flags: 'wx', mode: mode & RUNNABLE ? 0o755 : 0o644, flush: true });
      await pipeline(await zip.openReadStreamPromise(entry), file, { signal });
    }
    done++;
    onProgress(done / zip.entryCount);
  }
}

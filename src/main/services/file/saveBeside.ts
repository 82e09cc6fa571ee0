/** Writes the user's own files: a failed write leaves the file that stood there as it was. */
import { randomUUID } from 'node:crypto';
import { pipeline } from 'node:stream/promises';
import { localFileStorageService as files } from '../storage/localFileStorageService.ts';
import type { ResolvedDownload } from './downloadImageFormat.ts';

export async function saveBeside(target: string, { buffer, copyFrom }: ResolvedDownload): Promise<void> {
  const staging = files.join(files.dirname(target), `.${randomUUID()}.part`);
  try {
    if (buffer) await files.writeFile(staging, buffer);
    // Not as a copy of the file, which would keep its mode: the program's own files are for this user alone.
    else await pipeline(files.createReadStream(copyFrom), files.createWriteStream(staging));
    await files.rename(staging, target);
  } catch (error) {
    await files.removeFile(staging).catch(() => {}); // The first failure is the one to tell.
    throw error;
  }
}

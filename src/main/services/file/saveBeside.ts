/** Writes the user's own files: a failed write leaves the file that stood there as it was. */
import { pipeline } from 'node:stream/promises';
import { localFileStorageService as files } from '../storage/localFileStorageService.ts';
import { unfinishedFiles } from '../storage/unfinishedFiles.ts';
import type { ResolvedDownload } from './downloadImageFormat.ts';

export async function saveBeside(target: string, { buffer, copyFrom }: ResolvedDownload): Promise<void> {
  const temp = unfinishedFiles.nameFor(target);
  await unfinishedFiles.withTemporaryFile(temp, async () => {
    if (buffer) await files.writeFile(temp, buffer);
    // Not as a copy of the file, which would keep its mode: the program's own files are for this user alone.
    else await pipeline(files.createReadStream(copyFrom), files.createWriteStream(temp));
    await files.rename(temp, target);
  });
}

/** Writes the user's own files. If a write fails, the existing file is unchanged. */
import { pipeline } from 'node:stream/promises';
import { localFileStorageService as files } from '../storage/localFileStorageService.ts';
import { unfinishedFiles } from '../storage/unfinishedFiles.ts';
import type { ResolvedDownload } from './downloadImageFormat.ts';

export async function saveAtomically(target: string, { buffer, copyFrom }: ResolvedDownload): Promise<void> {
  const temp = unfinishedFiles.nameFor(target);
  await unfinishedFiles.withTemporaryFile(temp, async () => {
    if (buffer) await files.writeFile(temp, buffer);
    // Don't use a file copy, which would keep the permissions: the program's own files are readable only by this user.
    else await pipeline(files.createReadStream(copyFrom), files.createWriteStream(temp));
    await files.rename(temp, target);
  });
}

/** Writes the user's own files: a failed write leaves the file that stood there as it was. */
import { randomUUID } from 'node:crypto';
import { localFileStorageService as files } from '../storage/localFileStorageService.ts';
import type { ResolvedDownload } from './downloadImageFormat.ts';

export async function saveBeside(target: string, { buffer, copyFrom }: ResolvedDownload): Promise<void> {
  const staging = files.join(files.dirname(target), `.${randomUUID()}.part`);
  try {
    if (buffer) await files.writeFile(staging, buffer);
    else await files.copyFile(copyFrom, staging);
    await files.rename(staging, target);
  } catch (error) {
    await files.removeFile(staging).catch(() => {}); // The first failure is the one to tell.
    throw error;
  }
}

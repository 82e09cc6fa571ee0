/** Reads and writes the large files of exports and backups in pieces. */
import { codedError } from '../../../../shared/errors/codedError.ts';
import { vrScopedLocalFileStorageService as files } from '../account/vrScopedLocalFileStorageService.ts';

/**
 * Writes and flushes a file that must not exist yet. The next piece is read and counted while the disk takes the one
 * before. What a failure leaves is removed by the job that the file belongs to.
 */
export async function writeExportFile(
  path: string,
  content: AsyncIterable<Uint8Array>,
  { maxBytes = Number.POSITIVE_INFINITY }: { maxBytes?: number } = {},
): Promise<{ size: number }> {
  const handle = await files.open(path, 'wx', 0o600);
  let size = 0;
  let writing: Promise<unknown> = Promise.resolve();
  try {
    for await (const bytes of content) {
      size += bytes.length;
      if (size > maxBytes) throw codedError('vrproj_archive_size_limit_exceeded');
      await writing;
      writing = handle.writeFile(bytes);
      writing.catch(() => {}); // Thrown by the next `await`.
    }
    await writing;
    await handle.sync();
  } finally {
    await writing.catch(() => {}); // The first failure is the one to tell, and no write may outlive its file.
    await handle.close();
  }
  return { size };
}

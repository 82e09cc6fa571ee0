/**
 * The names of downloaded files. They come from cards, which everybody on a board can edit, so one could have the extension of
 * a program.
 */
import { codedError } from '../../../../shared/errors/codedError.ts';
import { libraryFileFormat } from '../../../../shared/fileLibrary/boardFileLibraryFilePolicy.ts';
import { localFileStorageService as files } from '../../storage/localFileStorageService.ts';
import { numberedPath } from './verifiedDownload.ts';

const MAX_NAME_LENGTH = 255;

/** Returns null unless it is the name of a file that a library can contain. */
export function downloadNameOf(fileName: unknown): string | null {
  const last = typeof fileName === 'string' ? (fileName.split(/[\\/]/).at(-1) ?? '') : '';
  const name = last.normalize('NFC').slice(0, MAX_NAME_LENGTH);
  try {
    libraryFileFormat(name);
    return name;
  } catch {
    return null;
  }
}

/** Returns a path that replaces neither another file of the selection nor an existing one in the folder. */
export async function freeDownloadPath(folder: string, fileName: unknown, taken: Set<string>): Promise<string> {
  const name = downloadNameOf(fileName) ?? 'download';
  for (let number = 0; number < 1000; number += 1) {
    const path = numberedPath(files.join(folder, name), number);
    if (taken.has(path.toLowerCase()) || (await files.exists(path))) continue;
    taken.add(path.toLowerCase());
    return path;
  }
  throw codedError('file_library_download_busy');
}

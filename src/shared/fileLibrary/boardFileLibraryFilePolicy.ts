/** Checks whether a file name is allowed in a board's file library, and which kind of file it is. */
import { codedError } from '../errors/codedError.ts';
import { hasForbiddenCharacters } from '../files/fileNames.ts';
import { type BoardFileLibraryGroup, boardFileLibraryFormats } from './boardFileLibraryFormats.ts';

export interface LibraryFileFormat {
  group: BoardFileLibraryGroup;
  /** In lower case, with the leading dot. Can consist of several parts. */
  extension: string;
}

const MAX_NAME_BYTES = 240;
const DEVICE_NAME = /^(?:con|prn|aux|nul|com[1-9]|lpt[1-9])(?:\.|$)/i;
const BLEND_BACKUP = /.(\.blend[1-9]\d*)$/;

/** Longer extensions come first, so that "model.3dm.bak" isn't treated as "bak". */
const SUFFIXES = Object.entries(boardFileLibraryFormats)
  .flatMap(([group, extensions]) => extensions.map((extension) => ({ group, extension }) as LibraryFileFormat))
  .sort((first, second) => second.extension.length - first.extension.length);

export function requireLibraryFileName(value: unknown): string {
  const isName =
    typeof value === 'string' &&
    value !== '' &&
    value === value.trim() &&
    new TextEncoder().encode(value).length <= MAX_NAME_BYTES &&
    !hasForbiddenCharacters(value) &&
    !value.endsWith('.') &&
    !DEVICE_NAME.test(value);
  if (!isName) throw codedError('file_library_name_invalid');
  return value;
}

export function libraryFileFormat(fileName: unknown): LibraryFileFormat {
  const format = findFormat(requireLibraryFileName(fileName));
  if (!format) throw codedError('file_library_format_unsupported');
  return format;
}

/** Returns whether a library can contain files of this type, whatever their name is. None of these types is a program. */
export function isLibraryFileType(fileName: string): boolean {
  return findFormat(fileName) !== null;
}

function findFormat(fileName: string): LibraryFileFormat | null {
  const name = fileName.toLowerCase();
  const format = SUFFIXES.find(({ extension }) => name.endsWith(extension) && name.length > extension.length);
  if (format) return { ...format };
  const [, backup] = BLEND_BACKUP.exec(name) ?? [];
  return backup ? { group: 'native3d', extension: backup } : null;
}

/** Which files a list shows, in which order, and how a name is split for renaming. */
import { libraryFileFormat } from '../../../shared/fileLibrary/boardFileLibraryFilePolicy.ts';
import type { BoardFileLibraryGroup } from '../../../shared/fileLibrary/boardFileLibraryFormats.ts';
import type { LibraryFile } from '../../../shared/fileLibrary/libraryFiles.ts';

export const FILE_KINDS = ['cad', 'model', 'media', 'document', 'image', 'other'] as const;
export type FileKind = (typeof FILE_KINDS)[number];
export const FILE_ORDERS = ['recent', 'name', 'size'] as const;
export type FileOrder = (typeof FILE_ORDERS)[number];
/** In place of a category's id. */
export const UNCATEGORIZED = 'uncategorized';

export interface FileFilter {
  search: string;
  kind: FileKind | 'all';
  /** Empty for all files. */
  category: string;
  order: FileOrder;
  language: string;
}

const KIND_OF_GROUP: Readonly<Partial<Record<BoardFileLibraryGroup, FileKind>>> = {
  ...{ cad: 'cad', bim: 'cad', map: 'cad', pointCloud: 'cad' },
  ...{ native3d: 'model', exchange3d: 'model', material: 'model', render: 'model' },
  ...{ video: 'media', audio: 'media', image: 'image', design: 'image' },
  ...{ document: 'document', sheet: 'document', slides: 'document', schedule: 'document' },
};

export function kindOfFile(name: string): FileKind {
  try {
    return KIND_OF_GROUP[libraryFileFormat(name).group] ?? 'other';
  } catch {
    return 'other'; // Files of later releases can have formats that this one doesn't know.
  }
}

export function listFiles(
  files: readonly LibraryFile[],
  { search, kind, category, order, language }: FileFilter,
): LibraryFile[] {
  const words = search.trim().toLocaleLowerCase(language);
  const has = (text: string) => text.toLocaleLowerCase(language).includes(words);
  const shown = files.filter(
    (file) =>
      (kind === 'all' || kindOfFile(file.name) === kind) &&
      isInCategory(file, category) &&
      (!words || has(file.name) || has(file.boardName)),
  );
  const { compare } = new Intl.Collator(language, { numeric: true });
  return shown.sort((first, second) => {
    if (order === 'name') return compare(first.name, second.name);
    if (order === 'size') return second.sizeBytes - first.sizeBytes;
    return second.createdAt.localeCompare(first.createdAt) || compare(first.name, second.name);
  });
}

export function isInCategory({ categoryId }: Pick<LibraryFile, 'categoryId'>, category: string): boolean {
  return !category || (category === UNCATEGORIZED ? categoryId === null : categoryId === category);
}

/** The ending stays, or the file would open in another program. */
export function splitName(name: string): { stem: string; ending: string } {
  try {
    const { extension } = libraryFileFormat(name);
    const stem = name.slice(0, -extension.length);
    return { stem, ending: name.slice(stem.length) };
  } catch {
    return { stem: name, ending: '' };
  }
}

/** Null when there is nothing to change. */
export function renamed(name: string, stem: string | null): string | null {
  const next = stem?.trim() + splitName(name).ending;
  return stem?.trim() && next !== name ? next : null;
}

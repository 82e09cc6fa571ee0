import { codedError } from '../../../shared/errors/codedError.ts';
import type { LibraryCategory } from '../../../shared/fileLibrary/libraryFiles.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { fileLibraryRequest } from './libraryCalls.ts';
import { newestRevision, noteChanged } from './ownRevisions.ts';
import type { Change } from './useChanges.ts';

/** Identifies the files of one project, or all files or documents of a space. */
export type CategoryPlace = { boardId: ProjectId } | { space: string; purpose: 'files' | 'documents' };

export type CategoryCommands = ReturnType<typeof categoryCommands>;

export function categoryCommands(place: CategoryPlace, categories: readonly LibraryCategory[], change: Change) {
  const send = (body: object) => fileLibraryRequest('category', { ...place, ...body });
  const changeExisting = (category: LibraryCategory, body: object) =>
    change(async () => {
      const { id } = category;
      const expectedRevision = newestRevision(category);
      await send({ id, expectedRevision, ...body });
      noteChanged(id, expectedRevision);
    });

  /** The comparison ignores case, because "Plans" and "plans" would look like the same category. */
  function isTaken(name: string, own?: string): boolean {
    const isSame = (other: LibraryCategory) => other.name.toLocaleLowerCase() === name.toLocaleLowerCase();
    return categories.some((other) => other.id !== own && isSame(other));
  }
  const refuseTaken = () => change(() => Promise.reject(codedError('file_library_category_exists')));

  return {
    create: (name: string) =>
      isTaken(name) ? refuseTaken() : change(() => send({ id: crypto.randomUUID(), action: 'create', name })),
    rename: (category: LibraryCategory, name: string) =>
      isTaken(name, category.id) ? refuseTaken() : changeExisting(category, { action: 'rename', name }),
    remove: (category: LibraryCategory) => changeExisting(category, { action: 'remove' }),
  };
}

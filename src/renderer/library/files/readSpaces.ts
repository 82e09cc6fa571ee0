import { z } from 'zod';
import { type LibrarySpace, librarySpace } from '../../../shared/fileLibrary/libraryFiles.ts';
import { listOfValid } from '../../../shared/records/validEntries.ts';
import { textOf } from '../../locales/index.ts';
import { rememberHomeProject } from '../../project/access/homeProject.ts';
import { fileLibraryRequest } from './libraryCalls.ts';

const spacesAnswer = z.object({ spaces: listOfValid(librarySpace) });

export async function readSpaces(): Promise<LibrarySpace[]> {
  const { spaces } = spacesAnswer.parse(await fileLibraryRequest('spaces', {}));
  return spaces.map((space) => ({ ...space, boards: space.boards.map(named) }));
}

/** The hidden project has no name of its own. */
function named(board: LibrarySpace['boards'][number]) {
  if (!board.home) return board;
  rememberHomeProject(board.id);
  return { ...board, name: textOf('fileLibrary:documents.homeBoard') };
}

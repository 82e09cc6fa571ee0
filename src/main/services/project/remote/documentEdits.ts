/** Reads when the pages, sheets, slides and files of all projects were edited. The project row doesn't contain that. */
import type { ProjectRecord } from '../../../../shared/board/records.ts';
import { messageOf } from '../../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { recordOf, textOf } from '../../../../shared/records/looseValues.ts';
import type { ProjectUserReadContext } from '../projectAccount.ts';

type DocumentEdits = ReadonlyMap<ProjectId, string>;

/** Returns nothing if the server is too old to answer. The lists then show when the boards were edited. */
export async function readDocumentEdits({ client }: Pick<ProjectUserReadContext, 'client'>): Promise<DocumentEdits> {
  const { data, error } = await client.rpc('read_document_edit_times');
  if (error) console.warn('[project:get-all] the last edits of documents could not be read:', messageOf(error));
  return new Map(Object.entries(recordOf(data)).map(([boardId, time]) => [boardId, textOf(time)]));
}

export function withDocumentEdits(projects: readonly ProjectRecord[], edits: DocumentEdits): ProjectRecord[] {
  return projects.map((project) => ({
    ...project,
    boards: project.boards.map((board) => {
      const documentsEditedAt = edits.get(board.id);
      return documentsEditedAt ? { ...board, documentsEditedAt } : board;
    }),
  }));
}

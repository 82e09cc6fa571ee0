/** Imports projects that older versions stored in the page to the server. Existing rows are not changed. */

import { boardToSupabaseRow } from '../../../../shared/board/rows/boardRemoteRow.ts';
import { insertBoardRow } from '../../../../shared/board/saving/boardSaveCas.ts';
import { codeOf } from '../../../../shared/errors/codedError.ts';
import { isRecord, type LooseRecord } from '../../../../shared/records/looseValues.ts';
import type { ProjectUserReadContext } from '../projectAccount.ts';
import {
  personalProjectToSupabaseRow,
  projectToBoardFolderSupabaseRow,
  projectToSupabaseRow,
} from './projectRowMappers.ts';
import { writeIfSupported } from './projectSpaceScope.ts';
import { remoteFailure, settled } from './remoteRows.ts';

/**
 * Writes in the order folders, workspace, workspace folders, boards, so that rows come after those
 * they refer to. Nothing wraps these writes in a transaction, so an error leaves the earlier rows
 * in place, and a repeated import passes over them.
 */
type Client = ProjectUserReadContext['client'];

/**
 * The Postgres code for a violated unique constraint.
 */
const DUPLICATE_KEY = '23505';

export async function upsertImportedProjectRows(
  client: Client,
  userId: string,
  projects: readonly LooseRecord[],
  now: string,
): Promise<void> {
  // Build all rows first, so that a board without its body stops the import before anything is written.
  const folders = projects.map((project) => projectToSupabaseRow(project, userId, now));
  const boards = projects.flatMap((project) =>
    importedBoardsOf(project).map((board) => ({
      ...boardToSupabaseRow(board, String(project.id), userId, now),
      id: String(board.id),
    })),
  );
  await insertMissing(client, 'projects', folders);
  await writeIfSupported(async () => {
    await insertMissing(client, 'projects_v2', [personalProjectToSupabaseRow(userId, now)]);
    // The finished rows go through the mapper a second time. Their counts survive, because a row
    // has no `boards` list and the stored numbers are then used.
    const spaceFolders = folders.map((row) => projectToBoardFolderSupabaseRow(row, userId, row.updated_at));
    await insertMissing(client, 'board_folders', spaceFolders);
  });
  for (const row of boards) {
    try {
      await insertBoardRow(client, row);
    } catch (error) {
      // A duplicate means that the board is already there, so the loop goes on. Any other error
      // ends the import at this board.
      if (codeOf(error) !== DUPLICATE_KEY) throw remoteFailure(error);
    }
  }
}

/**
 * Entries without an id are dropped, because their row could not be addressed.
 */
export function importedBoardsOf({ boards }: LooseRecord): LooseRecord[] {
  return Array.isArray(boards) ? boards.filter((board) => isRecord(board) && board.id) : [];
}

function insertMissing(client: Client, table: string, rows: readonly object[]): Promise<void> {
  return settled(client.from(table).upsert(rows, { onConflict: 'id', ignoreDuplicates: true }));
}

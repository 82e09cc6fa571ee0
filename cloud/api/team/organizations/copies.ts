/** Copies a whole project or one of its boards within a team. */
import type { Cloud, CloudUser } from '../../../contract.ts';
import { flushBoardEdits } from '../../collaboration/index.ts';
import { seedDocuments } from '../../collaboration/storedDocuments.ts';
import { type Queries, refusal, runOnce } from './commands.ts';

interface ProjectCopy {
  requestId: string;
  sourceBoardId: string;
  name: string;
}

interface BoardCopy {
  sourceBoardId: string;
  canvasId: string;
  targetBoardId: string;
  newCanvasId: string;
  name: string;
  copySuffix?: string | undefined;
}

export async function copyProject(cloud: Cloud, { id: userId }: CloudUser, command: ProjectCopy) {
  const { requestId, sourceBoardId, name } = command;
  // Copies are made from the database row, which may lack the latest edits while people work on the board.
  await flushBoardEdits(cloud, userId, sourceBoardId);
  return runOnce(cloud, {
    userId,
    action: 'copy-project',
    command,
    allow: (database) => requireMember(database, sourceBoardId, userId),
    async run(database) {
      const copyId = `teamboard_${requestId}`;
      await setCurrentAccount(database, userId);
      await database.sql('select internal.copy_board(source, $2, $3) from boards source where source.id = $1', [
        sourceBoardId,
        copyId,
        name,
      ]);
      await seedDocuments(database, copyId);
      // Must be a separate statement, because the previous one doesn't see the rows that it creates.
      const [copy] = await database.sql<{ receipt: object }>(
        'select internal.copy_answer(copy, false) as receipt from boards copy where id = $1',
        [copyId],
      );
      return { ...copy?.receipt };
    },
  });
}

/** Copies a board. The id of the new board identifies repeated requests. */
export async function copyBoard(cloud: Cloud, { id: userId }: CloudUser, command: BoardCopy) {
  const { sourceBoardId, canvasId, targetBoardId, newCanvasId, name, copySuffix = null } = command;
  await flushBoardEdits(cloud, userId, sourceBoardId);
  return cloud.database.transaction(async (database) => {
    const source = await requireMember(database, sourceBoardId, userId);
    const target = await requireMember(database, targetBoardId, userId);
    if (source !== target) throw refusal('board_not_found');
    const [found] = await database.sql<{ holder: string | null; is_there: boolean }>(
      `select (select board_id from board_canvases where id = $1) as holder,
         exists (select from board_canvases where id = $2 and board_id = $3 and deleted_at is null) as is_there`,
      [newCanvasId, canvasId, sourceBoardId],
    );
    const isReplay = found?.holder === targetBoardId;
    if (!isReplay && found?.holder) throw refusal('board_canvas_id_taken');
    if (!isReplay && !found?.is_there) throw refusal('board_canvas_not_found');
    await setCurrentAccount(database, userId);
    const [copy] = await database.sql<{ receipt: Record<string, unknown> }>(
      isReplay
        ? 'select internal.copied_canvas_answer(b, $3, $2, true) as receipt from boards b where id = $1'
        : `select internal.add_canvas_copy(b, $3, $2, $4, $5) as receipt from boards b where id = $1`,
      [targetBoardId, newCanvasId, canvasId, ...(isReplay ? [] : [name, copySuffix])],
    );
    if (copy?.receipt.success !== true) throw refusal('board_canvas_limit', { limit: copy?.receipt.limit });
    if (!isReplay) await seedDocuments(database, targetBoardId);
    const [row] = await database.sql<{ revision: number }>('select revision from boards where id = $1', [
      targetBoardId,
    ]);
    return { ...copy.receipt, revision: row?.revision };
  });
}

/**
 * Sets the account for this transaction. The procedures that copy documents store it as the author and fail without it.
 */
async function setCurrentAccount({ sql }: Queries, userId: string): Promise<void> {
  await sql(`select set_config('request.jwt.claims', $1, true)`, [JSON.stringify({ sub: userId })]);
}

/**
 * Returns the board's team. Throws a refusal for external editors, because the copy would be a new project of the team.
 */
async function requireMember({ sql }: Queries, boardId: string, userId: string): Promise<string> {
  const [rights] = await sql<{ organization_id: string; authority_kind: string }>(
    'select * from internal.team_rights($1, $2)',
    [boardId, userId],
  );
  if (!rights) throw refusal('board_not_found');
  if (rights.authority_kind !== 'team_member') throw refusal('team_permission_denied');
  return rights.organization_id;
}

/**
 * Folders of a team and the projects in them. All members can change them; only the owner and admins can delete
 * folders.
 */
import type {
  TeamBoardReceipt,
  TeamFolderDeletion,
  TeamFolderReceipt,
  TeamRole,
} from '../../../../src/shared/channels/teamOrganization.ts';
import type { Cloud, CloudUser } from '../../../contract.ts';
import { type Queries, refusal, requireRole, runOnce } from './commands.ts';

/**
 * Commands return their receipt without replay, because runOnce adds it.
 */
type Receipt<Kind extends { replay: boolean }> = Omit<Kind, 'replay'>;

/**
 * The fields that inProject needs to check access and recognize repeats. The other commands here
 * extend it.
 */
interface InProject {
  requestId: string;
  organizationId: string;
  projectId: string;
}

interface InFolder extends InProject {
  folderId: string;
}

interface OfBoard extends InProject {
  boardId: string;
  /** The revision that the program has loaded. */
  expectedRevision: number;
}

/** Stored name of the general folder. Programs show a translated name instead. */
export const GENERAL_FOLDER_NAME = '__default__';

export function createFolder(cloud: Cloud, user: CloudUser, command: InProject & { name: string }) {
  return inProject(cloud, user, { action: 'create-folder', command }, async ({ sql }) => {
    const { requestId, projectId, name } = command;
    // The id comes from the request, so the same request always names the same folder.
    const folderId = `teamfolder_${requestId}`;
    await sql('insert into board_folders (id, project_id, name) values ($1, $2, $3)', [folderId, projectId, name]);
    return folderReceipt(command, { folderId, name });
  });
}

export function renameFolder(cloud: Cloud, user: CloudUser, command: InFolder & { name: string }) {
  return inProject(cloud, user, { action: 'rename-folder', command }, async (database) => {
    const { folderId, name } = command;
    // The update below finds the folder by id alone, so this check is what keeps a folder of
    // another project from being renamed.
    await requireFolder(database, command);
    await database.sql('update board_folders set name = $2, updated_at = now() where id = $1', [folderId, name]);
    return folderReceipt(command, { folderId, name });
  });
}

/** Deletes a folder. Its projects, including those in the trash, move to the general folder. */
export function deleteFolder(cloud: Cloud, user: CloudUser, command: InFolder) {
  return inProject(
    cloud,
    user,
    { action: 'delete-folder', command, lowest: 'admin' },
    async (database): Promise<Receipt<TeamFolderDeletion>> => {
      const { folderId, projectId } = command;
      const folder = await requireFolder(database, command);
      const [general] = await database.sql<{ id: string }>(
        'select id from board_folders where project_id = $1 and is_default',
        [projectId],
      );
      // The general folder can't be deleted, and without one the projects of the deleted folder
      // would have nowhere to go.
      if (folder.is_default || !general) throw refusal('team_folder_default');
      // Includes projects in the trash, and locks all of them so that none is renamed or moved by
      // another command before this one ends.
      const moved = await database.sql<{ id: string; is_live: boolean }>(
        'select id, deleted_at is null as is_live from boards where board_folder_id = $1 for update',
        [folderId],
      );
      // The projects must leave the folder before it is deleted below.
      await moveBoards(database, { boardIds: moved.map(({ id }) => id), from: folderId, to: general.id });
      await database.sql('delete from board_folders where id = $1', [folderId]);
      // Only projects outside of the trash are reported. With a live project A and a deleted
      // project B, both move, but movedBoardIds is just A.
      const movedBoardIds = moved.filter(({ is_live }) => is_live).map(({ id }) => id);
      return { folderId, targetFolderId: general.id, movedBoardIds };
    },
  );
}

export function createBoard(cloud: Cloud, user: CloudUser, command: InFolder & { name: string }) {
  return inProject(
    cloud,
    user,
    { action: 'create-board', command },
    async (database): Promise<Receipt<TeamBoardReceipt>> => {
      const { requestId, projectId, folderId, name } = command;
      await requireFolder(database, command);
      const boardId = `teamboard_${requestId}`;
      // The folder's id fills both project_id and board_folder_id. The project that contains the
      // folder is in real_project_id, which requireBoard compares.
      await database.sql(
        `insert into boards (id, project_id, board_folder_id, real_project_id, name) values ($1, $2, $2, $3, $4)`,
        [boardId, folderId, projectId, name],
      );
      // Each new board starts with one canvas at position 0. Its id is the board's id after cv1_,
      // and its name is the board's name cut to 80 characters.
      await database.sql(
        `insert into board_canvases (id, board_id, name, position) values ('cv1_' || $1, $1, left($2, 80), 0)`,
        [boardId, name],
      );
      // Has to follow the insert, so that the new board is counted.
      await database.sql('select internal.recount_folder($1)', [folderId]);
      // The insert leaves the revision to the column's default, which must match this 0.
      return { boardId, folderId, name, revision: 0 };
    },
  );
}

export function renameBoard(cloud: Cloud, user: CloudUser, command: OfBoard & { folderId: string; name: string }) {
  return inProject(
    cloud,
    user,
    { action: 'rename-board', command },
    async (database): Promise<Receipt<TeamBoardReceipt>> => {
      const { boardId, folderId, name } = command;
      await requireBoard(database, command, folderId);
      // The right-hand sides all read the old row. From revision 6, both revision and
      // listed_revision become 7, so a program that still expects 6 is refused next time.
      // references_synced_revision becomes 7 if it was 6, and null otherwise.
      const [board] = await database.sql<{ revision: number }>(
        `update boards set name = $2, revision = revision + 1, listed_revision = revision + 1, updated_at = now(),
         references_synced_revision = case when references_synced_revision = revision then revision + 1 end
       where id = $1 returning revision`,
        [boardId, name],
      );
      return { boardId, folderId, name, revision: board?.revision ?? 0 };
    },
  );
}

export function moveBoard(
  cloud: Cloud,
  user: CloudUser,
  command: OfBoard & { sourceFolderId: string; targetFolderId: string },
) {
  return inProject(
    cloud,
    user,
    { action: 'move-board', command },
    async (database): Promise<Receipt<TeamBoardReceipt>> => {
      const { boardId, sourceFolderId: from, targetFolderId: to } = command;
      // Only the target needs this check. The source folder is compared with the board's actual
      // folder by requireBoard.
      await requireFolder(database, { ...command, folderId: to });
      await requireBoard(database, command, from);
      await moveBoards(database, { boardIds: [boardId], from, to });
      // Read after the move, because the receipt must carry the revision that the program sends as
      // expectedRevision next time.
      const [board] = await database.sql<{ revision: number; name: string }>(
        'select revision, name from boards where id = $1',
        [boardId],
      );
      return { boardId, folderId: to, name: board?.name ?? '', revision: board?.revision ?? 0 };
    },
  );
}

/**
 * Wraps every command of this file in runOnce with the same access check. The default role editor
 * is the lowest rank, so it admits all members.
 */
function inProject<Answer extends object>(
  cloud: Cloud,
  { id: userId }: CloudUser,
  { action, command, lowest = 'editor' }: { action: string; command: InProject; lowest?: TeamRole },
  run: (database: Queries) => Promise<Answer>,
) {
  const { organizationId, projectId } = command;
  return runOnce(cloud, {
    userId,
    action,
    command,
    async allow(database) {
      // Also locks the team until the transaction ends, so commands that change the same team's
      // folders run one after the other, and run can rely on what it reads.
      await requireRole(database, { organizationId, userId, lowest });
      const [project] = await database.sql('select from projects_v2 where id = $1 and org_id = $2', [
        projectId,
        organizationId,
      ]);
      // A project of another team gives the same refusal as one that doesn't exist.
      if (!project) throw refusal('team_project_not_found');
    },
    run,
  });
}

/**
 * Looks for the folder within the project, and returns is_default so that deleteFolder can
 * recognize the general folder.
 */
async function requireFolder({ sql }: Queries, { folderId, projectId }: Pick<InFolder, 'folderId' | 'projectId'>) {
  const [folder] = await sql<{ is_default: boolean }>(
    'select is_default from board_folders where id = $1 and project_id = $2',
    [folderId, projectId],
  );
  if (!folder) throw refusal('team_folder_not_found');
  return folder;
}

/**
 * Only a rename or move since `expectedRevision` is a conflict. Edits of the content also raise the revision, but don't
 * matter here.
 */
async function requireBoard({ sql }: Queries, { boardId, projectId, expectedRevision }: OfBoard, folderId: string) {
  // The lock keeps the folder and revisions as they were checked until the caller has changed the
  // board.
  const [board] = await sql<{ board_folder_id: string; revision: number; listed_revision: number }>(
    `select board_folder_id, revision, listed_revision from boards
     where id = $1 and real_project_id = $2 and deleted_at is null for update`,
    [boardId, projectId],
  );
  if (!board) throw refusal('team_board_not_found');
  // With revision 9 and listed_revision 7, a program that expects 7 or 8 passes and one that
  // expects 6 is refused. A wrong folder is refused whatever the revision.
  if (board.board_folder_id !== folderId || expectedRevision < board.listed_revision) {
    // Sends the current revision and folder along, so that the program can catch up.
    throw refusal('team_board_stale', { revision: board.revision, folderId: board.board_folder_id });
  }
}

async function moveBoards({ sql }: Queries, { boardIds, from, to }: { boardIds: string[]; from: string; to: string }) {
  await sql('select internal.put_into_folder($1, $2)', [boardIds, to]);
  // Must follow the move, so that it records the revision the boards have afterwards. This is what
  // makes older expected revisions stale in requireBoard.
  await sql('update boards set listed_revision = revision where id = any ($1)', [boardIds]);
  // One folder lost boards and the other gained them, so both counts change. When a folder is
  // being deleted, it still exists at this point.
  for (const folder of [from, to]) await sql('select internal.recount_folder($1)', [folder]);
}

function folderReceipt(
  { organizationId, projectId }: InProject,
  folder: { folderId: string; name: string },
): Receipt<TeamFolderReceipt> {
  return { organizationId, projectId, ...folder };
}

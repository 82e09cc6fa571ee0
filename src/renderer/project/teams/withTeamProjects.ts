/**
 * Routes changes of projects to the account's own storage or to the team, so that screens use the same calls for both.
 */

import { createKeyedQueue } from '../../../shared/async/keyedQueue.ts';
import { isTeamProjectAccess } from '../../../shared/board/access/boardAccessMode.ts';
import type { ProjectRecord } from '../../../shared/board/records.ts';
import type { TrashedBoard, TrashItem } from '../../../shared/channels/personalBoardTrash.ts';
import type { FolderId, ProjectId } from '../../../shared/ids.ts';
import { namesTeamBoard } from '../../../shared/teams/teamValues.ts';
import type { FolderActions } from '../actions/folders.ts';
import type { createProjectLifecycle, NewProject } from '../actions/projectLifecycle.ts';
import type { createRowChanges } from '../actions/rowChanges.ts';
import type { ProjectStore } from '../state/projectStore.ts';
import { findBoard } from '../state/projectsState.ts';
import type { TeamProjectActions } from './teamProjects.ts';

type OwnActions = FolderActions & ReturnType<typeof createRowChanges> & ReturnType<typeof createProjectLifecycle>;

interface NewFolderOptions {
  beside?: ProjectRecord | undefined;
  /** See `createFolderId`; teams have request ids for the same purpose. */
  id?: string;
}

export function withTeamProjects({ store }: ProjectStore, own: OwnActions, team: TeamProjectActions) {
  const teamFolder = (folderId: FolderId | null | undefined): ProjectRecord | undefined =>
    store.getState().projects.find((folder) => folder.id === folderId && isTeamProjectAccess(folder));
  const isTeamProject = (boardId: ProjectId) =>
    isTeamProjectAccess(findBoard(store.getState().projects, boardId)?.project);

  /** Keeps the order of quick changes. Otherwise, the server could end with the first name. */
  const renames = createKeyedQueue();

  return {
    /** Creates the folder in the account's own space, or in the team of the folder `beside`. */
    createFolder: (name: string, { beside, id }: NewFolderOptions = {}): Promise<string> =>
      isTeamProjectAccess(beside) && beside ? team.createFolder(beside, name.trim()) : own.createFolder(name, id),
    async renameFolder(folderId: FolderId, name: string): Promise<void> {
      const folder = teamFolder(folderId);
      const rename = () => (folder ? team.renameFolder(folder, name.trim()) : own.renameFolder(folderId, name));
      await renames.run(folderId, rename);
    },
    async deleteFolder(folderId: FolderId): Promise<void> {
      const folder = teamFolder(folderId);
      await (folder ? team.deleteFolder(folder) : own.deleteFolder(folderId));
    },

    createProject(wish: NewProject): Promise<string> {
      const folder = teamFolder(wish.folderId);
      // Content that was preserved after a conflict goes to the account's general folder.
      const isInTeam = folder?.organizationId && !wish.content;
      return isInTeam
        ? team.createProject(folder, wish.name.trim(), wish.id ?? crypto.randomUUID())
        : own.createProject(wish);
    },
    renameProject: (boardId: ProjectId, name: string): Promise<void> =>
      isTeamProject(boardId) ? team.renameProject(boardId, name.trim()) : own.renameProject(boardId, name),
    moveProject: (boardId: ProjectId, folderId: FolderId): Promise<void> =>
      isTeamProject(boardId) ? team.moveProject(boardId, folderId) : own.moveProject(boardId, folderId),
    starProject: (boardId: ProjectId, starred: boolean): Promise<void> =>
      isTeamProject(boardId) ? team.starProject(boardId, starred) : own.starProject(boardId, starred),

    trashProject: (boardId: ProjectId): Promise<void> =>
      isTeamProject(boardId) ? team.trashProject(boardId) : own.trashProject(boardId),
    /** Lists the trash of the account or of a team. */
    listTrash: (organizationId: string | null = null): Promise<TrashedBoard[]> =>
      organizationId ? team.listTrash(organizationId) : own.listTrash(),
    restoreProject: (board: Pick<TrashedBoard, 'boardId' | 'lifecycleVersion'>): Promise<void> =>
      namesTeamBoard(board.boardId) ? team.restoreProject(board) : own.restoreProject(board),
    /** Returns the number of items that were not deleted. */
    emptyTrash: (items: readonly TrashItem[], organizationId: string | null = null): Promise<number> =>
      organizationId ? team.emptyTrash(organizationId, items) : own.emptyTrash(items),
  };
}

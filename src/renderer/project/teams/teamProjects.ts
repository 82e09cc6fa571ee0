/**
 * Folders and projects of teams. They are stored only on the server, and every change is an API command that contains
 * the folder and its revision.
 */

import type { ProjectRecord } from '../../../shared/board/records.ts';
import { normalizeBoardRevision } from '../../../shared/board/rows/boardRevision.ts';
import type { TrashedBoard, TrashItem } from '../../../shared/channels/personalBoardTrash.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import type { FolderId, ProjectId, WorkspaceId } from '../../../shared/ids.ts';
import { isOrganizationId, teamProjectId } from '../../../shared/teams/teamValues.ts';
import { type ActionParts, confirmed } from '../actions/actionParts.ts';
import { copyQueue } from '../actions/copyQueue.ts';
import type { LocalCopyActions } from '../actions/localCopies.ts';
import { findBoard } from '../state/projectsState.ts';
import { planBoardMoveTabs } from '../state/tabPlans.ts';
import { accountOfCommand, createRequestIds } from './teamCommands.ts';

type TeamFolder = Pick<ProjectRecord, 'organizationId' | 'realProjectId'>;

export type TeamProjectActions = ReturnType<typeof createTeamProjects>;

export function createTeamProjects(
  { projects, openBoards, rows, invoke, sync, changing }: ActionParts,
  { dropKept }: Pick<LocalCopyActions, 'dropKept'>,
) {
  const { store } = projects;
  const send = createRequestIds();
  /** Replaced when a folder is renamed or deleted. Otherwise, creating one with its old name could return that folder. */
  let sendNewFolder = createRequestIds();

  /**
   * Call it within `rows.enqueue`. The server rejects a change with the revision from before the last one, for example if the
   * user corrects a new name at once.
   */
  function placeOf(boardId: ProjectId) {
    const place = findBoard(store.getState().projects, boardId);
    if (!place) throw codedError('board_not_found');
    const expectedRevision = normalizeBoardRevision(place.board.revision) ?? 0;
    return { ...place, command: { ...spaceOf(place.project), boardId, expectedRevision } };
  }

  return {
    /** Creates the folder in the same team as the given one. */
    async createFolder(beside: TeamFolder, name: string): Promise<string> {
      const space = spaceOf(beside);
      const answer = await sendNewFolder([space, name], async (requestId) => {
        const wish = { ...accountOfCommand(), ...space, requestId, name };
        const created = await changing(() => invoke('team-organization:create-folder', wish));
        if (!created.success) return created;
        await sync();
        // Thrown here, so that the next attempt returns this folder instead of creating a second one.
        if (!store.getState().projects.some(({ id }) => id === created.receipt.folderId)) {
          throw codedError('team_organization_folder_refresh_failed');
        }
        return created;
      });
      return confirmed(answer).receipt.folderId;
    },

    async renameFolder(folder: ProjectRecord, name: string): Promise<void> {
      const command = { ...spaceOf(folder), folderId: folder.id, name };
      // Always a new id: with that of an earlier rename to the same name, whose answer was lost, the server would keep the
      // name that the folder got since.
      const requestId = crypto.randomUUID();
      const answer = await changing(() =>
        invoke('team-organization:rename-folder', { ...accountOfCommand(), ...command, requestId }),
      );
      confirmed(answer);
      sendNewFolder = createRequestIds();
      await sync();
    },

    /** Moves its projects to the team's general folder. */
    async deleteFolder(folder: ProjectRecord): Promise<void> {
      const command = { ...spaceOf(folder), folderId: folder.id };
      const answer = await changing(() =>
        send(['delete-folder', command], (requestId) =>
          invoke('team-organization:delete-folder', { ...accountOfCommand(), ...command, requestId }),
        ),
      );
      confirmed(answer);
      sendNewFolder = createRequestIds();
      await sync();
    },

    /**
     * `wishId` is the same for every attempt of one click. Without it, a new project could get the request id of an
     * earlier one with this name whose answer was lost, and the server would return that project, which may have been
     * renamed since.
     */
    async createProject(folder: ProjectRecord, name: string, wishId: string): Promise<string> {
      const command = { ...spaceOf(folder), folderId: folder.id, name };
      const answer = await changing(() =>
        send(['create-board', command, wishId], (requestId) =>
          invoke('team-organization:create-board', { ...accountOfCommand(), ...command, requestId }),
        ),
      );
      const { receipt } = confirmed(answer);
      await sync();
      return receipt.boardId;
    },

    renameProject: (boardId: ProjectId, name: string): Promise<void> =>
      rows.enqueue(boardId, async () => {
        const { project, command } = placeOf(boardId);
        const wish = { ...command, folderId: project.id, name };
        const answer = await changing(() =>
          send(['rename-board', wish], (requestId) =>
            invoke('team-organization:rename-board', { ...accountOfCommand(), ...wish, requestId }),
          ),
        );
        projects.patchBoard({ id: boardId, name, revision: confirmed(answer).receipt.revision });
      }),

    moveProject: (boardId: ProjectId, targetFolderId: FolderId): Promise<void> =>
      rows.enqueue(boardId, async () => {
        const { project, command } = placeOf(boardId);
        if (project.id === targetFolderId) return;
        const wish = { ...command, sourceFolderId: project.id, targetFolderId };
        const answer = await changing(() =>
          send(['move-board', wish], (requestId) =>
            invoke('team-organization:move-board', { ...accountOfCommand(), ...wish, requestId }),
          ),
        );
        const { receipt } = confirmed(answer);
        const state = store.getState();
        const plan = planBoardMoveTabs({ ...state, boardId, fromProjId: project.id, toProjId: targetFolderId });
        projects.moveBoard(boardId, targetFolderId);
        projects.patchBoard({ id: boardId, revision: receipt.revision });
        if (!plan.ok || !state.openTabs.some((tab) => tab.boardId === boardId)) return;
        projects.commitProjectState(
          {
            openTabs: plan.nextOpenTabs,
            currentProjectId: plan.nextCurrentProjectId,
            currentBoardId: plan.nextCurrentBoardId,
          },
          { scheduleSupabaseMirror: false },
        );
      }),

    async starProject(boardId: ProjectId, starred: boolean): Promise<void> {
      const { expectedUserId } = accountOfCommand();
      const star = () => invoke('team-organization:star-board', { expectedUserId, boardId, starred });
      // The queue keeps the order of two quick clicks. Otherwise, the server could end with the first one.
      await rows.enqueue(boardId, async () => {
        confirmed(await changing(star));
        projects.patchBoard({ id: boardId, starred });
      });
    },

    async trashProject(boardId: ProjectId): Promise<void> {
      await copyQueue.run(boardId, () => {});
      await openBoards.close(boardId);
      await changing(async () => {
        const account = accountOfCommand();
        const { receipt } = confirmed(await invoke('team-board-trash:context', { ...account, boardId }));
        // After a lost answer, the project may already be in the trash. Repeating the same request returns success.
        const expectedLifecycleVersion = receipt.lifecycleVersion - (receipt.deletedAt ? 1 : 0);
        confirmed(await invoke('team-board-trash:trash', { ...account, boardId, expectedLifecycleVersion }));
        projects.removeBoard(boardId);
      });
    },

    async listTrash(organizationId: string): Promise<TrashedBoard[]> {
      const wish = { ...accountOfCommand(), organizationId };
      return confirmed(await invoke('team-board-trash:list', wish)).receipt.boards;
    },

    async restoreProject({
      boardId,
      lifecycleVersion,
    }: Pick<TrashedBoard, 'boardId' | 'lifecycleVersion'>): Promise<void> {
      const wish = { ...accountOfCommand(), boardId, expectedLifecycleVersion: lifecycleVersion };
      confirmed(await changing(() => invoke('team-board-trash:restore', wish)));
      await sync();
    },

    /** Returns the number of items that were not deleted. */
    async emptyTrash(organizationId: string, items: readonly TrashItem[]): Promise<number> {
      const wish = { ...accountOfCommand(), organizationId, items: [...items] };
      const { receipt } = confirmed(await invoke('team-board-trash:empty', wish));
      await dropKept(receipt.purgedBoardIds);
      return receipt.skipped.length + receipt.unsent;
    },
  };
}

/** Returns the ids of the team and its workspace, which every command requires. */
function spaceOf({ organizationId, realProjectId }: TeamFolder): { organizationId: string; projectId: WorkspaceId } {
  const project = teamProjectId.safeParse(realProjectId);
  if (!isOrganizationId(organizationId) || !project.success) throw codedError('team_organization_folder_input_invalid');
  return { organizationId, projectId: project.data };
}

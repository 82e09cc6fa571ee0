/** Creates, copies, deletes and restores projects. */

import { isTeamBoardAccess } from '../../../shared/board/access/boardAccessMode.ts';
import { toBoardContent } from '../../../shared/board/content/storedForm.ts';
import type { BoardContent } from '../../../shared/board/model.ts';
import type { BoardRecord } from '../../../shared/board/records.ts';
import { stripBoardBodyFields } from '../../../shared/board/rows/boardBodyLoadState.ts';
import type { TrashedBoard, TrashItem, TrashScope } from '../../../shared/channels/personalBoardTrash.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import type { FolderId, ProjectId } from '../../../shared/ids.ts';
import { captureAccountScope } from '../../bridge/index.ts';
import { claimPictures } from '../pictures/referenceClaims.ts';
import { createBoardId } from '../records/boardRecord.ts';
import { fetchServerBoard, requestBoardCreate } from '../records/serverBoard.ts';
import { findBoard } from '../state/projectsState.ts';
import { planCreatedBoardActivation } from '../state/tabPlans.ts';
import { type ActionParts, confirmed, requireUserId } from './actionParts.ts';
import { copyQueue } from './copyQueue.ts';
import { type CopyResult, requestCopy, versionOf } from './copyRequests.ts';
import type { FolderActions } from './folders.ts';
import type { LocalCopyActions } from './localCopies.ts';

export interface NewProject {
  /** Pass the same id for every attempt. Otherwise, a retry after a lost answer could create a second project. */
  id?: string;
  name: string;
  /** The default is the general folder. */
  folderId?: FolderId | null;
  content?: BoardContent;
  /** True for a copy that preserves edits after a conflict. */
  recoveryCopy?: boolean;
  /** The project that a recovery copy was made from. */
  copiedFrom?: string;
  /** Also opens it in a tab, unless the user has switched to another board meanwhile. */
  open?: boolean;
}

export function createProjectLifecycle(
  parts: ActionParts,
  {
    ensureFolder,
    dropKept,
    noteTrashed,
  }: Pick<FolderActions, 'ensureFolder'> & Pick<LocalCopyActions, 'dropKept' | 'noteTrashed'>,
) {
  const { projects, openBoards, rows, invoke, sync, changing } = parts;
  const { store } = projects;

  async function createProject(wish: NewProject): Promise<string> {
    const { currentBoardId: sourceBoardId } = store.getState();
    return changing(async () => {
      const targetProjectId = await ensureFolder(wish.folderId);
      const board = newRow(wish, targetProjectId);
      const revision = await createRow(board, targetProjectId, wish);
      const plan = planCreatedBoardActivation({
        ...store.getState(),
        targetProjectId,
        board: { ...listedRow(board), revision, nodeCount: wish.content?.nodes.length ?? 0 },
        sourceBoardId,
        activationRequested: wish.open === true,
      });
      if (!plan.ok) throw codedError(plan.reason);
      projects.commitProjectState(
        {
          projects: plan.nextProjects,
          openTabs: plan.nextTabs,
          currentProjectId: plan.nextProjectId,
          currentBoardId: plan.nextBoardId,
        },
        { scheduleSupabaseMirror: false },
      );
      return board.id;
    });
  }

  /**
   * If the answer was lost, the row may exist already and a second request would be rejected. So check whether it
   * exists.
   */
  async function createRow(
    board: BoardRecord,
    folderId: FolderId,
    { recoveryCopy = false, copiedFrom }: NewProject,
  ): Promise<number> {
    const sourceBoardId = copiedFrom ?? store.getState().currentBoardId ?? board.id;
    const { nodes } = toBoardContent(board);
    const assetReferenceClaims = await claimPictures(invoke, { boardId: board.id, sourceBoardId, nodes });
    const creation = { projectId: folderId, board, recoveryCopy, assetReferenceClaims };
    const answer = await requestBoardCreate(creation, { invoke }).catch(() => null);
    if (answer?.success && answer.revision !== null) return answer.revision;
    const found = await fetchServerBoard(board.id, { invoke }, captureAccountScope());
    if (found.ok && typeof found.board.revision === 'number') return found.board.revision;
    return confirmed(answer).revision ?? 0;
  }

  function trashScope(): TrashScope {
    return { expectedUserId: requireUserId(), expectedAccountScope: captureAccountScope() };
  }

  return {
    createProject,

    /**
     * The server copies its own version, so all edits are sent first. `isWhole` is false if some could not be sent,
     * `skipped` counts what the server could not copy.
     * Pass the same `requestId` for every attempt: the server makes one copy for each id.
     */
    async copyProject(boardId: ProjectId, title: string, requestId: string): Promise<CopyResult> {
      const expectedUserId = requireUserId();
      const copied = await copyQueue.run(boardId, async () => {
        const isSaved = await openBoards.saveProject(boardId);
        const source = findBoard(store.getState().projects, boardId)?.board;
        const request = {
          expectedUserId,
          sourceBoardId: boardId,
          title,
          newBoardId: `board_${requestId}`,
          requestId,
          sourceSharingMode: source?.collaborationSharingMode ?? null,
          team: isTeamBoardAccess(source),
        };
        const copy = { id: requestId, version: isSaved ? versionOf(source, rows) : null };
        const { answer, isOutdated } = await changing(() =>
          requestCopy(copy, () => invoke('project:duplicate', request)),
        );
        const { boardId: copyId, skipped } = confirmed(answer);
        return { boardId: copyId, isWhole: isSaved && !isOutdated, skipped };
      });
      await sync();
      return copied;
    },

    async trashProject(boardId: ProjectId): Promise<void> {
      const expectedUserId = requireUserId();
      await copyQueue.run(boardId, async () => {
        await openBoards.close(boardId);
        await changing(async () => {
          confirmed(await invoke('project:delete-board', { expectedUserId, boardId }));
          projects.removeBoard(boardId);
          await noteTrashed(boardId, true);
        });
      });
    },

    async listTrash(): Promise<TrashedBoard[]> {
      return confirmed(await invoke('personal-board-trash:list', trashScope())).receipt.boards;
    },

    async restoreProject({ boardId, lifecycleVersion }: Pick<TrashedBoard, 'boardId' | 'lifecycleVersion'>) {
      const wish = { ...trashScope(), boardId, expectedLifecycleVersion: lifecycleVersion };
      confirmed(await changing(() => invoke('personal-board-trash:restore', wish)));
      await noteTrashed(boardId, false);
      await sync();
    },

    /** Returns the number of items that were not deleted. */
    async emptyTrash(items: readonly TrashItem[]): Promise<number> {
      const { receipt } = confirmed(await invoke('personal-board-trash:empty', { ...trashScope(), items: [...items] }));
      await dropKept(receipt.purgedBoardIds);
      return receipt.skipped.length + receipt.unsent;
    },
  };
}

function newRow({ id = createBoardId(), name, content, copiedFrom }: NewProject, folderId: FolderId): BoardRecord {
  const createdAt = new Date().toISOString();
  return {
    id,
    name: name.trim(),
    projectId: folderId,
    boardFolderId: folderId,
    createdAt,
    updatedAt: createdAt,
    lastOpenedAt: createdAt,
    bodyLoaded: true,
    ...(copiedFrom && { copiedFrom }),
    ...(content ?? toBoardContent({})),
  };
}

/** Marks a new row as private, so that it can be saved before the next list confirms this. */
function listedRow(row: BoardRecord): BoardRecord {
  return {
    ...stripBoardBodyFields(row),
    bodyLoaded: false,
    lifecycleVersion: 0,
    collaborationSharingMetadataStatus: 'confirmed',
    collaborationSharingMode: 'private',
    collaborationSharingStateVersion: 0,
  };
}

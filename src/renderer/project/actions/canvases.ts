/**
 * Actions for the boards of one project. The server owns their list. Only deleting a board changes the revision of the
 * row.
 */

import { isTeamProjectAccess } from '../../../shared/board/access/boardAccessMode.ts';
import type { BoardCanvasListResult, BoardCopyResult, DeletedBoardCanvas } from '../../../shared/channels/project.ts';
import type { ProjectRefusal } from '../../../shared/channels/projectAnswers.ts';
import { codedError, codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import type { BoardId, ProjectId } from '../../../shared/ids.ts';
import { createBoardCanvasFullError } from '../records/boardCanvasFull.ts';
import type { BodyKey } from '../saving/localBodies.ts';
import { noteCanvases } from '../state/canvasLists.ts';
import { findBoard } from '../state/projectsState.ts';
import { type ActionParts, confirmed, requireUserId } from './actionParts.ts';
import { copyQueue } from './copyQueue.ts';
import { type CopyResult, requestCopy, versionOf } from './copyRequests.ts';

const SERVER_LIMIT = 'board_canvas_limit';

export interface BoardCopy {
  boardId: ProjectId;
  canvasId: BoardId;
  /** The project that receives the copy. It may be the same one. */
  targetBoardId: ProjectId;
  name: string;
  /** Appended to the name if that is taken. */
  copySuffix: string;
  newCanvasId: string;
}

/**
 * Use the same id for all attempts: the server answers a repeated request with the board that it has already created.
 */
export function createCanvasId(): string {
  return `cv_${crypto.randomUUID()}`;
}

export function createCanvases({ projects, openBoards, rows, localBodies, invoke }: ActionParts) {
  /** Returns the id of the new board, or null if none was created. */
  function change(
    boardId: ProjectId,
    ask: (
      revision: number,
      expectedUserId: string,
    ) => Promise<BoardCanvasListResult | BoardCopyResult | ProjectRefusal>,
    { raisesRevision = false } = {},
  ): Promise<string | null> {
    const expectedUserId = requireUserId();
    return rows.enqueue(boardId, async () => {
      const revision = rows.revisionOf(boardId) ?? 0;
      const answer = await ask(revision, expectedUserId);
      if (!answer.success) {
        if ('revision' in answer) rows.noteRevision(boardId, answer.revision);
        // The list may have changed on another computer. With the old one, every further attempt would be refused too.
        if ('canvases' in answer && answer.canvases) noteCanvases(boardId, answer.canvases);
        throw answer.error === SERVER_LIMIT ? createBoardCanvasFullError() : codedError(answer.error);
      }
      // With any other revision, somebody else has saved as well. The open content must not count as based on that
      // version.
      if (raisesRevision && answer.revision === revision + 1) rows.advanceRevision(boardId, revision, answer.revision);
      else rows.noteRevision(boardId, answer.revision);
      noteCanvases(boardId, answer.canvases);
      return answer.canvasId ?? null;
    });
  }

  /** Returns false if the server doesn't have all edits of the closed board. */
  async function sendUnsyncedEdits({ userId, boardId, canvasId }: BodyKey): Promise<boolean> {
    try {
      const copies = await openBoards.unsynced(userId);
      const copy = copies.find((unsynced) => unsynced.boardId === boardId && unsynced.canvasId === canvasId);
      return !copy || (await openBoards.saveUnsynced(copy)).status !== 'pending';
    } catch (error) {
      console.warn('[boards] the edits of a board could not be sent before deleting it:', messageOf(error));
      return false;
    }
  }

  /** Otherwise, each start would ask what to do with the edits of a board that the user has deleted. */
  async function markTrashed({ userId, boardId, canvasId }: BodyKey, isTrashed = true): Promise<void> {
    const copies = await localBodies.list(userId);
    const copy = copies.find((kept) => kept.boardId === boardId && kept.canvasId === canvasId);
    if (copy) await localBodies.update({ ...copy, isTrashed });
  }

  return {
    /** Returns the first image of each board. */
    async readBoardPictures(boardId: ProjectId): Promise<Map<string, string>> {
      const expectedUserId = requireUserId();
      const { thumbnails } = confirmed(
        await invoke('project:read-board-canvas-thumbnails', { expectedUserId, boardId }),
      );
      return new Map(thumbnails.map(({ canvasId, assetId }) => [canvasId, assetId]));
    },
    createBoard: (boardId: ProjectId, name: string, canvasId: BoardId) =>
      change(boardId, (_, expectedUserId) =>
        invoke('project:create-board-canvas', { expectedUserId, boardId, name, canvasId }),
      ),
    /** The server copies its own version, so all edits are sent first. `isWhole` is false if some could not be sent. */
    copyBoard: ({ boardId, targetBoardId, ...copy }: BoardCopy) =>
      copyQueue.run(boardId, async () => {
        let isWhole = await openBoards.saveProject(boardId);
        let skipped: CopyResult['skipped'];
        const source = findBoard(projects.store.getState().projects, boardId);
        const canvasId = await change(targetBoardId, async (_, expectedUserId) => {
          const request = {
            ...copy,
            expectedUserId,
            sourceBoardId: boardId,
            targetBoardId,
            sourceSharingMode: source?.board.collaborationSharingMode ?? null,
            team: source !== null && isTeamProjectAccess(source.project),
          };
          const version = isWhole ? versionOf(source?.board, rows) : null;
          const { answer, isOutdated } = await requestCopy({ id: copy.newCanvasId, version }, () =>
            invoke('project:copy-board-canvas', request),
          );
          isWhole &&= !isOutdated;
          if (answer.success) skipped = answer.skipped;
          return answer;
        });
        return { canvasId, isWhole, skipped };
      }),
    renameBoard: (boardId: ProjectId, canvasId: BoardId, name: string) =>
      change(boardId, (_, expectedUserId) =>
        invoke('project:rename-board-canvas', { expectedUserId, boardId, canvasId, name }),
      ),
    orderBoards: (boardId: ProjectId, canvasIds: string[]) =>
      change(boardId, (_, expectedUserId) =>
        invoke('project:reorder-board-canvases', { expectedUserId, boardId, canvasIds }),
      ),
    async listDeletedBoards(boardId: ProjectId): Promise<DeletedBoardCanvas[]> {
      const answer = await invoke('project:list-deleted-board-canvases', { expectedUserId: requireUserId(), boardId });
      if (!answer.success) throw codedError(answer.error);
      return answer.canvases;
    },
    async restoreBoard(boardId: ProjectId, canvasId: BoardId): Promise<void> {
      const userId = requireUserId();
      await change(boardId, (_, expectedUserId) =>
        invoke('project:restore-board-canvas', { expectedUserId, boardId, canvasId }),
      );
      await markTrashed({ userId, boardId, canvasId }, false).catch((error) =>
        console.warn('[boards] the copy of a restored board stays marked as deleted:', messageOf(error)),
      );
    },
    /** Closes the board first, so that its last edits are saved before it goes to the trash. */
    async trashBoard(boardId: ProjectId, canvasId: BoardId): Promise<void> {
      const userId = requireUserId();
      await copyQueue.run(boardId, () => {});
      if (openBoards.get(boardId)?.canvasId === canvasId) {
        await openBoards.close(boardId, { keepsUndo: true });
      }
      const isSynced = await sendUnsyncedEdits({ userId, boardId, canvasId });
      const trash = () =>
        change(
          boardId,
          (expectedRevision, expectedUserId) =>
            invoke('project:trash-board-canvas', { expectedUserId, boardId, canvasId, expectedRevision }),
          { raisesRevision: true },
        );
      await trash().catch((error) => {
        // Another computer has saved meanwhile. Nothing gets lost if its changes are deleted too, because the board can be
        // restored.
        if (codeOf(error) !== 'board_canvas_stale') throw error;
        return trash();
      });
      // Without unsynced edits, restoring the board would bring back an older version.
      const settled = isSynced
        ? localBodies.remove({ userId, boardId, canvasId })
        : markTrashed({ userId, boardId, canvasId });
      await settled.catch((error) => console.warn('[boards] the copy of a deleted board stays:', messageOf(error)));
    },
  };
}

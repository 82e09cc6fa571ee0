/** Deletes local copies of projects that may no longer exist on the server. */

import { resolveBoardAuthority } from '../../../shared/board/access/boardAuthority.ts';
import { openBoardCanvasId } from '../../../shared/board/rows/boardCanvasIds.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import type { BoardId, ProjectId } from '../../../shared/ids.ts';
import { captureAccountScope } from '../../bridge/index.ts';
import { removeUnsentEdits } from '../live/unsentEdits.ts';
import { removeUnsentPhotosOf } from '../photos/unsentPhotos.ts';
import type { LocalBodyInfo } from '../saving/localBodies.ts';
import { readServerBoard } from '../session/readServerBoard.ts';
import { findBoard } from '../state/projectsState.ts';
import type { ActionParts } from './actionParts.ts';

export type LocalCopyActions = ReturnType<typeof createLocalCopies>;

export function createLocalCopies(
  { projects, openBoards, localBodies, invoke }: ActionParts,
  removeUnsent = removeUnsentWork,
) {
  async function dropKept(boardIds: readonly string[]): Promise<void> {
    const { userId } = captureAccountScope();
    const copies = (await localBodies.list(userId ?? '')).filter(({ boardId }) => boardIds.includes(boardId));
    await Promise.all(copies.map(localBodies.remove));
    if (userId) {
      await Promise.all(boardIds.map((boardId) => removeUnsent(userId, boardId)));
      await dropDocuments(userId, boardIds);
    }
  }

  /** Otherwise, the home screen would offer to save slides and images that the user has deleted with their project. */
  async function dropDocuments(userId: string, boardIds: readonly string[]): Promise<void> {
    const account = { expectedAccountUserId: userId };
    const [slides, images] = await Promise.all([
      invoke('drawing-document:list-unsent', account),
      invoke('image-editor-draft:list', account),
    ]);
    const isDropped = ({ boardId }: { boardId: string | null }) => boardId !== null && boardIds.includes(boardId);
    for (const { id, documentSpace } of slides.ok ? slides.documents.filter(isDropped) : [])
      await invoke('drawing-document:remove-unsent', { ...account, id, documentSpace });
    for (const { docId } of images.ok ? images.drafts.filter(isDropped) : [])
      await invoke('image-editor-draft:discard', { ...account, docId });
  }

  /**
   * Otherwise, each start would ask what to do with the edits of a project that the user has deleted. Boards that were
   * deleted before their project stay marked when it is restored.
   */
  async function noteTrashed(boardId: ProjectId, isTrashed: boolean): Promise<void> {
    const copies = await localBodies.list(captureAccountScope().userId ?? '');
    const isMeant = (copy: LocalBodyInfo) => (isTrashed ? !copy.isTrashed : copy.isTrashed === 'with-project');
    const changed = copies.filter((copy) => copy.boardId === boardId && copy.unsaved && isMeant(copy));
    await Promise.all(changed.map((copy) => localBodies.update({ ...copy, isTrashed: isTrashed && 'with-project' })));
  }

  return {
    /** Call it after a project was deleted or restored. It never rejects, because the change itself has succeeded. */
    noteTrashed: (boardId: ProjectId, isTrashed: boolean): Promise<void> =>
      noteTrashed(boardId, isTrashed).catch((error) =>
        console.warn('[boards] the copies of a project could not be marked:', messageOf(error)),
      ),
    /** Call it for projects that were deleted permanently. It never rejects, because the deletion itself has succeeded. */
    dropKept: (boardIds: readonly string[]): Promise<void> =>
      dropKept(boardIds).catch((error) =>
        console.warn('[boards] the copies of deleted projects could not be deleted:', messageOf(error)),
      ),
    /**
     * Deletes the local copy of a project, or of one of its boards, but only if the server doesn't have it any more.
     * Unsynced edits of other boards are kept.
     */
    async removeLocalCopy(
      boardId: ProjectId,
      canvasId: BoardId | null = null,
    ): Promise<{ removed: boolean; reason?: string }> {
      const scope = captureAccountScope();
      const place = findBoard(projects.store.getState().projects, boardId);
      const { ownership } = resolveBoardAuthority(place ?? {});
      const answer = await readServerBoard(invoke, boardId, { scope, canvasId, ownership });
      if (answer.kind === 'unreachable') return { removed: false, reason: 'server_unreachable' };
      // If only this board is deleted, the server returns another board of the project.
      const isLive = answer.kind === 'board' && (!canvasId || openBoardCanvasId(answer.board) === canvasId);
      if (isLive) return { removed: false, reason: 'board_live_on_server' };
      openBoards.drop(boardId);
      const copies = (await localBodies.list(scope.userId ?? '')).filter((copy) => copy.boardId === boardId);
      const isMeant = (copy: LocalBodyInfo) => !canvasId || copy.canvasId === canvasId;
      await Promise.all(copies.filter(isMeant).map(localBodies.remove));
      if (scope.userId) await removeUnsent(scope.userId, boardId, canvasId);
      const isUnsynced = copies.some((copy) => copy.unsaved && !isMeant(copy));
      if (answer.kind === 'gone' && !isUnsynced) projects.removeBoard(boardId);
      return place || copies.some(isMeant) ? { removed: true } : { removed: false, reason: 'board_already_absent' };
    },
  };
}

/** Without a `canvasId`, the work of the whole project is deleted. */
async function removeUnsentWork(userId: string, boardId: ProjectId, canvasId: BoardId | null = null): Promise<void> {
  await removeUnsentEdits(userId, boardId, canvasId);
  if (!canvasId) await removeUnsentPhotosOf(userId, boardId);
}

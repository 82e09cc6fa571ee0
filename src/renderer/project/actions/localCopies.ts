/** What this computer keeps of projects that the server may not have any more. */
import { resolveBoardAuthority } from '../../../shared/board/access/boardAuthority.ts';
import { openBoardCanvasId } from '../../../shared/board/rows/boardCanvasIds.ts';
import { captureAccountScope } from '../../bridge/index.ts';
import type { LocalBodyInfo } from '../saving/localBodies.ts';
import { readServerBoard } from '../session/readServerBoard.ts';
import { findBoard } from '../state/projectsState.ts';
import type { ActionParts } from './actionParts.ts';

export type LocalCopyActions = ReturnType<typeof createLocalCopies>;

export function createLocalCopies({ projects, openBoards, kept, invoke }: ActionParts) {
  async function dropKept(boardIds: readonly string[]): Promise<number> {
    const { userId } = captureAccountScope();
    const copies = (await kept.list(userId ?? '')).filter(({ boardId }) => boardIds.includes(boardId));
    await Promise.all(copies.map(kept.remove));
    return copies.length;
  }

  return {
    /** For projects that are deleted for good. */
    dropKept,
    /**
     * Only what the server does not hold is this computer's alone to remove: a whole project, or one board of it. Edits
     * in its other boards stay.
     */
    async removeLocalCopy(
      boardId: string,
      canvasId: string | null = null,
    ): Promise<{ removed: boolean; reason?: string }> {
      const scope = captureAccountScope();
      const place = findBoard(projects.store.getState().projects, boardId);
      const { ownership } = resolveBoardAuthority(place ?? {});
      const answer = await readServerBoard(invoke, boardId, { scope, canvasId, ownership });
      if (answer.kind === 'unreachable') return { removed: false, reason: 'server_unreachable' };
      // Where only this board is deleted, the server answers with another one of the project.
      const isLive = answer.kind === 'board' && (!canvasId || openBoardCanvasId(answer.board) === canvasId);
      if (isLive) return { removed: false, reason: 'board_live_on_server' };
      openBoards.drop(boardId);
      const copies = (await kept.list(scope.userId ?? '')).filter((copy) => copy.boardId === boardId);
      const isMeant = (copy: LocalBodyInfo) => !canvasId || copy.canvasId === canvasId;
      await Promise.all(copies.filter(isMeant).map(kept.remove));
      const isUnsynced = copies.some((copy) => copy.unsaved && !isMeant(copy));
      if (answer.kind === 'gone' && !isUnsynced) projects.removeBoard(boardId);
      return place || copies.some(isMeant) ? { removed: true } : { removed: false, reason: 'board_already_absent' };
    },
  };
}

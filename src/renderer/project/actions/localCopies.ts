/** What this computer keeps of projects that the server may not have any more. */
import { captureAccountScope } from '../../bridge/index.ts';
import { askServer } from '../session/askServer.ts';
import { findBoard } from '../state/projectsState.ts';
import type { ActionParts } from './actionParts.ts';

export type LocalCopyActions = ReturnType<typeof createLocalCopies>;

export function createLocalCopies({ projects, openBoards, kept, invoke }: ActionParts) {
  async function dropKept(boardIds: readonly string[]): Promise<number> {
    const { userId } = captureAccountScope();
    const marks = (await kept.marks(userId ?? '')).filter(({ boardId }) => boardIds.includes(boardId));
    await Promise.all(marks.map(kept.drop));
    return marks.length;
  }

  return {
    /** For projects that are deleted for good. */
    dropKept,
    /** Only what the server does not hold is this computer's alone to remove. */
    async removeLocalCopy(boardId: string): Promise<{ removed: boolean; reason?: string }> {
      const answer = await askServer(invoke, boardId, { scope: captureAccountScope() });
      if (answer.kind === 'board') return { removed: false, reason: 'board_live_on_server' };
      if (answer.kind === 'unreachable') return { removed: false, reason: 'server_unreachable' };
      const isListed = findBoard(projects.store.getState().projects, boardId) !== null;
      openBoards.drop(boardId);
      const dropped = await dropKept([boardId]);
      projects.removeBoard(boardId);
      return isListed || dropped > 0 ? { removed: true } : { removed: false, reason: 'board_already_absent' };
    },
  };
}

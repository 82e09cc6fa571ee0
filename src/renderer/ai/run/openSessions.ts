import { openBoards } from '../../project/index.ts';
import type { BoardSession } from '../../project/session/boardSession.ts';

/** Returns false once the board was closed or reopened. */
export function isSessionOpen(session: BoardSession): boolean {
  return openBoards.get(session.boardId) === session;
}

/**
 * Resolves with true when the server has saved the board. A closed session never saves again, so this resolves with
 * false once the board is reopened.
 */
export function waitUntilSaved(session: BoardSession): Promise<boolean> {
  const { promise, resolve } = Promise.withResolvers<boolean>();
  const look = () => {
    const isSaved = session.saving.getState().status === 'saved';
    if (isSaved || !isSessionOpen(session)) resolve(isSaved);
  };
  const releases = [session.saving.subscribe(look), openBoards.opened.subscribe(look)];
  look();
  return promise.finally(() => {
    for (const release of releases) release();
  });
}

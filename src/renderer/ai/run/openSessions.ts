import type { BoardContent } from '../../../shared/board/model.ts';
import { openBoards } from '../../project/index.ts';
import type { BoardSession } from '../../project/session/boardSession.ts';
import type { WaitingBoard } from './results.ts';

/** The content of each board after its last automatic edit. Only contains boards without unsynced edits of the user. */
const automaticContent = new WeakMap<BoardSession, BoardContent>();

const contentOf = ({ board }: BoardSession) => board.store.getState().content;

/** Returns false once the board was closed or reopened. */
export function isSessionOpen(session: BoardSession): boolean {
  return openBoards.get(session.boardId) === session;
}

export function waitingBoardOf(session: BoardSession): WaitingBoard {
  const { board } = session;
  return {
    board,
    isShared: session.people !== null,
    edit: (edits, undo) => editAutomatically(session, () => board.edit(edits, undo).ok),
    isOpen: () => isSessionOpen(session),
    saved: () => waitUntilSaved(session),
    current() {
      const open = openBoards.get(session.boardId);
      return open && waitingBoardOf(open);
    },
  };
}

/**
 * Makes an edit that the user has not made on the board, such as adding a result. Another computer may save a private
 * board at the same time. Its version then replaces this edit: the user can't be asked, because they are probably at the
 * other computer. Call `waitUntilSaved` afterwards, and repeat the edit if the board no longer contains it.
 */
export function editAutomatically<Result>(session: BoardSession, edit: () => Result): Result {
  const isOnlyEdit =
    session.saving.getState().status === 'saved' || automaticContent.get(session) === contentOf(session);
  const result = edit();
  if (isOnlyEdit) automaticContent.set(session, contentOf(session));
  void waitUntilSaved(session);
  return result;
}

/**
 * Resolves with true when the server has saved the board. A closed session never saves again, so this resolves with
 * false once the board is reopened.
 */
export function waitUntilSaved(session: BoardSession): Promise<boolean> {
  const { promise, resolve } = Promise.withResolvers<boolean>();
  const look = () => {
    const state = session.saving.getState();
    const isSaved = state.status === 'saved';
    if (isSaved) automaticContent.delete(session);
    if (isSaved || !isSessionOpen(session)) return resolve(isSaved);
    const isConflict = state.status === 'newer-elsewhere' && !state.isNewerFormat;
    if (isConflict && automaticContent.get(session) === contentOf(session)) void session.resolveConflict('theirs');
  };
  const releases = [session.saving.subscribe(look), openBoards.opened.subscribe(look)];
  look();
  return promise.finally(() => {
    for (const release of releases) release();
  });
}

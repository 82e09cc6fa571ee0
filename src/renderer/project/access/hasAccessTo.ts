import type { OpenBoard } from '../../board/store/openBoard.ts';
import { projects } from '../index.ts';

/** Returns false on a board that is still visible although the account has lost access to it. */
export function hasAccessTo({ boardId, store }: OpenBoard): boolean {
  return store.getState().editable || !projects.isDeleted(boardId);
}

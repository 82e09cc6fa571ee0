import type { ReadableAssets } from '../../../board/nodes/picture/readPicture.ts';
import { projects } from '../../../project/index.ts';
import { accountAssets, createAccountAssets } from '../../../project/pictures/accountAssets.ts';
import { kindOf } from '../../../project/projectItems.ts';
import { findBoard } from '../../../project/state/projectsState.ts';

const ofBoards = new Map<string, ReadableAssets>();

/** Reads pictures of a board, which may belong to somebody else; null for the account's own. */
export function assetsOfBoard(boardId: string | null | undefined): ReadableAssets {
  const place = boardId ? findBoard(projects.store.getState().projects, boardId) : null;
  if (!boardId || !place || ['own', 'local'].includes(kindOf({ board: place.board, folder: place.project }))) {
    return accountAssets;
  }
  const known = ofBoards.get(boardId) ?? createAccountAssets({ sharedBoardId: boardId });
  ofBoards.set(boardId, known);
  return known;
}

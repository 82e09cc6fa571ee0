import { isCollaborationBodyMode, readBoardSharingMode } from '../../../../shared/board/access/boardSharingMode.ts';
import type { ReadableAssets } from '../../../board/nodes/picture/readPicture.ts';
import { projects } from '../../../project/index.ts';
import { accountAssets, createBoardAssets } from '../../../project/pictures/accountAssets.ts';
import { kindOf } from '../../../project/projectItems.ts';
import { findBoard } from '../../../project/state/projectsState.ts';

const ofBoards = new Map<string, ReadableAssets>();

/** Returns a reader for the account's own pictures and for pictures that other users have added to the board. */
export function assetsOfBoard(boardId: string | null | undefined): ReadableAssets {
  const place = boardId ? findBoard(projects.store.getState().projects, boardId) : null;
  if (!boardId || !place) return accountAssets;
  const { board, project: folder } = place;
  const isOwn = ['own', 'local'].includes(kindOf({ board, folder }));
  // Once a board is shared, other users can add pictures to it, even if the account owns the board. These pictures stay
  // after sharing has ended. The version counts how often sharing was started or ended.
  const wasShared = (board.collaborationSharingStateVersion ?? 0) > 0;
  if (isOwn && !wasShared && !isCollaborationBodyMode(readBoardSharingMode(board))) return accountAssets;
  const known = ofBoards.get(boardId) ?? createBoardAssets(boardId);
  ofBoards.set(boardId, known);
  return known;
}

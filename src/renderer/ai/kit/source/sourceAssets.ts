import { isCollaborationBodyMode, readBoardSharingMode } from '../../../../shared/board/access/boardSharingMode.ts';
import type { ReadableAssets } from '../../../board/nodes/picture/readPicture.ts';
import { projects } from '../../../project/index.ts';
import { accountAssets, createAccountAssets } from '../../../project/pictures/accountAssets.ts';
import { kindOf } from '../../../project/projectItems.ts';
import { findBoard } from '../../../project/state/projectsState.ts';

const ofBoards = new Map<string, ReadableAssets>();

/** Returns a reader for the account's own pictures and for pictures that other users have added to the board. */
export function assetsOfBoard(boardId: string | null | undefined): ReadableAssets {
  const place = boardId ? findBoard(projects.store.getState().projects, boardId) : null;
  if (!boardId || !place) return accountAssets;
  const { board, project: folder } = place;
  const isOwn = ['own', 'local'].includes(kindOf({ board, folder }));
  // Once a board is shared, other users can add pictures to it, even if the account owns the board.
  if (isOwn && !isCollaborationBodyMode(readBoardSharingMode(board))) return accountAssets;
  const known = ofBoards.get(boardId) ?? withOthers(boardId);
  ofBoards.set(boardId, known);
  return known;
}

function withOthers(boardId: string): ReadableAssets {
  const others = createAccountAssets({ sharedBoardId: boardId });
  return {
    loadAsset: async (assetId, size) =>
      (await accountAssets.loadAsset(assetId, size)) ?? (await others.loadAsset(assetId, size)),
    readFile: (assetId) => accountAssets.readFile(assetId).catch(() => others.readFile(assetId)),
    mediaAddress: others.mediaAddress,
  };
}

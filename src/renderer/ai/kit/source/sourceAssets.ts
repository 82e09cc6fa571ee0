import { mayHaveFilesOfOthers } from '../../../../shared/board/access/boardSharingMode.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import type { ReadableAssets } from '../../../board/nodes/picture/readPicture.ts';
import { projects } from '../../../project/index.ts';
import { accountAssets, createBoardAssets } from '../../../project/pictures/accountAssets.ts';
import { kindOf } from '../../../project/projectItems.ts';
import { findBoard } from '../../../project/state/projectsState.ts';

const ofBoards = new Map<string, ReadableAssets>();

/** Returns a reader for the account's own pictures and for pictures that other users have added to the board. */
export function assetsOfBoard(boardId: ProjectId | null | undefined): ReadableAssets {
  const place = boardId ? findBoard(projects.store.getState().projects, boardId) : null;
  if (!boardId || !place) return accountAssets;
  const { board, project: folder } = place;
  const isOwn = ['own', 'local'].includes(kindOf({ board, folder }));
  if (isOwn && !mayHaveFilesOfOthers(board)) return accountAssets;
  const known = ofBoards.get(boardId) ?? createBoardAssets(boardId);
  ofBoards.set(boardId, known);
  return known;
}

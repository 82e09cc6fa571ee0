import { useEffect } from 'react';
import { useStore } from 'zustand';
import type { BoardCanvasEntry } from '../../../shared/board/records.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { memberOf } from '../../../shared/records/memberOf.ts';
import { onMainEvent } from '../../bridge/index.ts';
import { useLoaded } from '../../platform/useLoaded.ts';
import { useReturnToWindow } from '../../platform/useReturnToWindow.ts';
import { openBoards, projectActions } from '../../project/index.ts';
import { canvasLists } from '../../project/state/canvasLists.ts';

const NO_BOARDS: readonly BoardCanvasEntry[] = [];
const NO_PICTURES: ReadonlyMap<string, string> = new Map();

export interface ProjectBoards {
  status: 'loading' | 'failed' | 'ready';
  boards: readonly BoardCanvasEntry[];
  /** The first image of each board that has one. */
  pictures: ReadonlyMap<string, string>;
  reload: () => void;
}

/** Returns the boards of a project: first the cached list, then the one from the server. */
export function useProjectBoards(boardId: ProjectId): ProjectBoards {
  const boards = useStore(canvasLists, (lists) => memberOf(lists, boardId));
  const [list, reload] = useLoaded(async () => {
    if (!(await openBoards.readCanvases(boardId))) throw codedError('board_list_failed');
  });
  const [read, reloadPictures] = useLoaded(() => projectActions.readBoardPictures(boardId));
  const pictures = read.status === 'ready' ? read.value : NO_PICTURES;

  useEffect(
    () =>
      onMainEvent('board-share:invites-changed', (_event, { reason }) => {
        if (reason === 'personal_catalog_changed') void reload();
      }),
    [reload],
  );
  // The server doesn't notify the other computers of the person who has created or renamed a board.
  useReturnToWindow(() => {
    void reload();
    void reloadPictures();
  });
  // Without a connection, only the boards with a local copy are listed.
  useEffect(() => {
    const readAll = () => void reload();
    addEventListener('online', readAll);
    return () => removeEventListener('online', readAll);
  }, [reload]);
  return { status: boards ? 'ready' : list.status, boards: boards ?? NO_BOARDS, pictures, reload };
}

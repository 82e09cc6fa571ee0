import { useCallback, useEffect, useState } from 'react';
import { useStore } from 'zustand';
import type { BoardCanvasEntry } from '../../../shared/board/records.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { onMainEvent } from '../../bridge/index.ts';
import { openBoards, projectActions } from '../../project/index.ts';
import { canvasLists } from '../../project/state/canvasLists.ts';

/** How old the list may be when the user returns to the window. */
const REFRESH_AFTER_MS = 30_000;

export interface ProjectBoards {
  status: 'loading' | 'failed' | 'ready';
  boards: readonly BoardCanvasEntry[];
  /** The first image of each board that has one. */
  pictures: ReadonlyMap<string, string>;
  reload: () => void;
}

/** Returns the boards of a project: first the cached list, then the one from the server. */
export function useProjectBoards(boardId: ProjectId): ProjectBoards {
  const boards = useStore(canvasLists, (lists) => lists[boardId]);
  const [hasFailed, setFailed] = useState(false);
  const [pictures, setPictures] = useState<ReadonlyMap<string, string>>(new Map());
  const [attempt, setAttempt] = useState(0);

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new attempt has to read again
  useEffect(() => {
    let isShown = true;
    setFailed(false);
    void openBoards.readCanvases(boardId).then((isRead) => isShown && setFailed(!isRead));
    projectActions.readBoardPictures(boardId).then((read) => isShown && setPictures(read));
    return () => {
      isShown = false;
    };
  }, [boardId, attempt]);

  const reload = useCallback(() => setAttempt((count) => count + 1), []);
  useEffect(
    () =>
      onMainEvent('board-share:invites-changed', (_event, { reason }) => {
        if (reason === 'personal_catalog_changed') reload();
      }),
    [reload],
  );
  // The server doesn't notify the other computers of the person who has created or renamed a board.
  useEffect(() => {
    let lastRead = performance.now();
    const refreshIfOutdated = () => {
      if (performance.now() - lastRead < REFRESH_AFTER_MS) return;
      lastRead = performance.now();
      reload();
    };
    addEventListener('focus', refreshIfOutdated);
    return () => removeEventListener('focus', refreshIfOutdated);
  }, [reload]);
  // Without a connection, only the boards with a local copy are listed.
  useEffect(() => {
    addEventListener('online', reload);
    return () => removeEventListener('online', reload);
  }, [reload]);
  if (boards) return { status: 'ready', boards, pictures, reload };
  return { status: hasFailed ? 'failed' : 'loading', boards: [], pictures, reload };
}

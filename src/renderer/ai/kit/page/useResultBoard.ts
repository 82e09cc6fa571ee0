import { useEffect, useState } from 'react';
import { useStore } from 'zustand';
import { codedError } from '../../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { windowClose } from '../../../platform/closing/index.ts';
import { useOnlineRetry } from '../../../platform/useOnlineRetry.ts';
import { openBoards, projects } from '../../../project/index.ts';
import type { BoardSession } from '../../../project/session/boardSession.ts';
import { leaveBoard } from '../../../project/tabs.ts';

export type ResultBoard =
  { status: 'none' | 'opening' | 'failed'; session: null } | { status: 'open'; session: BoardSession };

/**
 * The number of components that use each board, for example the page and its picker. The board is closed when the last
 * one releases it.
 */
const holders = new Map<string, number>();

function hold(boardId: ProjectId): () => void {
  holders.set(boardId, (holders.get(boardId) ?? 0) + 1);
  return () => {
    const left = (holders.get(boardId) ?? 1) - 1;
    holders.set(boardId, left);
    // Wait before closing: React may unmount and mount the page again at once.
    if (!left) setTimeout(() => holders.get(boardId) || leaveBoard(boardId));
  };
}

/**
 * Keeps the board open until the work has finished, even if the user leaves the page. A closed team board refuses the
 * result, and a closed private one does not send it to the server.
 */
export async function keepBoardOpen<Result>(boardId: ProjectId | null, work: () => Promise<Result>): Promise<Result> {
  const release = boardId ? hold(boardId) : null;
  try {
    return await work();
  } finally {
    release?.();
  }
}

/**
 * Also keeps the window open, because closing it would lose a result that is not on the board yet. Without a board, the
 * result is only added to the history.
 */
export function finishBeforeClosing<Result>(boardId: ProjectId | null, work: () => Promise<Result>): Promise<Result> {
  return keepBoardOpen(boardId, () => {
    const bringIn = boardId && openBoards.get(boardId)?.assets.bringIn;
    if (bringIn) return bringIn(work);
    const task = work();
    const settled = task.then(
      () => {},
      () => {},
    );
    const release = windowClose.holdWork({ freeze() {}, thaw() {}, drain: () => settled });
    return task.finally(release);
  });
}

/**
 * Returns the board for a new result, or null if the result is only added to the history. Throws if somebody has deleted
 * the board, because the result would only be on the copy of this computer.
 */
export function boardForResult({ session }: Pick<ResultBoard, 'session'>): BoardSession | null {
  if (!session || session.viewOnly) return null;
  if (session.saving.getState().status === 'deleted-elsewhere') throw codedError('board_not_found');
  return session;
}

/** Keeps a board open for a tool page that adds results to it or uses its pictures. */
export function useResultBoard(boardId: ProjectId | null): ResultBoard {
  const [opened, setOpened] = useState<{ boardId: ProjectId; session: BoardSession | null } | null>(null);
  const moved = useStore(openBoards.moved, (counts) => counts[boardId ?? ''] ?? 0);
  const hasTab = useStore(projects.store, ({ openTabs }) => openTabs.some((tab) => tab.boardId === boardId));

  // Otherwise, later results would only be added to the history.
  const attempt = useOnlineRetry(opened?.session === null);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the others reopen a board that was moved, closed with its tab, or not reachable
  useEffect(() => {
    let isShown = true;
    if (!boardId) return;
    void openBoards
      .open(boardId)
      .catch((error) => {
        console.warn('[ai] the board for the results could not be opened:', error);
        return null;
      })
      .then((answer) => isShown && setOpened({ boardId, session: answer?.ok ? answer.session : null }));
    return () => {
      isShown = false;
    };
  }, [boardId, moved, hasTab, attempt]);
  useEffect(() => (boardId ? hold(boardId) : undefined), [boardId]);
  // Without the latest edits of others, results would be placed on top of their items.
  const session = opened?.boardId === boardId ? opened.session : null;
  useEffect(() => session?.show(), [session]);

  if (!boardId) return { status: 'none', session: null };
  if (opened?.boardId !== boardId) return { status: 'opening', session: null };
  return opened.session ? { status: 'open', session: opened.session } : { status: 'failed', session: null };
}

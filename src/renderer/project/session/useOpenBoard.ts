import { useCallback, useEffect, useState } from 'react';
import { useStore } from 'zustand';
import { createRetries } from '../../../shared/async/retries.ts';
import { codeOf } from '../../../shared/errors/codedError.ts';
import type { BoardId, ProjectId } from '../../../shared/ids.ts';
import { memberOf } from '../../../shared/records/memberOf.ts';
import { openBoards, projects } from '../index.ts';
import { findBoard } from '../state/projectsState.ts';
import type { BoardSession } from './boardSession.ts';
import type { OpenAnswer } from './openBoards.ts';

/** "images-pending" means that images are still being added to the open board of the project, which can't close yet. */
type FailureReason = Extract<OpenAnswer, { ok: false }>['reason'] | 'images-pending';

type Answer = Extract<OpenAnswer, { ok: true }> | { ok: false; reason: FailureReason };

export type BoardOpening =
  | { status: 'opening' }
  | { status: 'open'; session: BoardSession }
  | {
      status: 'failed';
      reason: FailureReason;
      retry: () => void;
      /** Opens the server's version and deletes the edits that this computer cannot read. */
      dropUnreadable: () => Promise<void>;
    };

const RETRY_DELAYS_MS = [2_000, 5_000, 15_000, 30_000];
const RETRIED_REASONS: readonly FailureReason[] = ['unreachable', 'images-pending'];

/**
 * Opens a board for its page. Without `canvasId`, it opens the last open board of the project, or the first one. A board
 * without a copy on this computer can't be opened offline, so this tries again until the server answers. A board of a team
 * is not found until the team's projects are listed, so this then tries again, too.
 */
export function useOpenBoard(boardId: ProjectId, canvasId: BoardId | null = null): BoardOpening {
  const [attempt, setAttempt] = useState(0);
  const [answer, setAnswer] = useState<{ key: string; answer: Answer } | null>(null);
  const moved = useStore(openBoards.moved, (counts) => memberOf(counts, boardId) ?? 0);
  const key = `${boardId} ${canvasId} ${attempt}`;

  // biome-ignore lint/correctness/useExhaustiveDependencies: a moved board is opened again and stays visible meanwhile
  useEffect(() => {
    let isShown = true;
    let needsList = false;
    const retries = createRetries(open, RETRY_DELAYS_MS);
    const isListed = () => findBoard(projects.store.getState().projects, boardId) !== null;
    const followList = () => {
      if (needsList && isListed()) void open();
    };
    async function open(): Promise<void> {
      retries.cancel();
      needsList = false;
      const wasListed = isListed();
      const next = await openBoards.open(boardId, canvasId).catch((error): Answer => {
        console.error('[boards] the board could not be opened:', error);
        const isPending = codeOf(error) === 'close_image_preparation_pending';
        return { ok: false, reason: isPending ? 'images-pending' : 'unreachable' };
      });
      if (!isShown) return;
      setAnswer({ key, answer: next });
      if (!next.ok && RETRIED_REASONS.includes(next.reason)) retries.later();
      else removeEventListener('online', open);
      needsList = !next.ok && next.reason === 'gone' && !wasListed;
      followList();
    }
    // The board of the last answer is closed now. If the user returned to it before it is open again, edits would be lost.
    setAnswer((last) => (last?.key === key ? last : null));
    addEventListener('online', open);
    const unfollowList = projects.store.subscribe(followList);
    void open();
    return () => {
      isShown = false;
      retries.cancel();
      unfollowList();
      removeEventListener('online', open);
    };
  }, [boardId, canvasId, key, moved]);

  const retry = useCallback(() => setAttempt((count) => count + 1), []);
  if (answer?.key !== key) return { status: 'opening' };
  if (answer.answer.ok) return { status: 'open', session: answer.answer.session };
  const dropUnreadable = () => openBoards.open(boardId, canvasId, { dropsUnreadable: true }).then(retry, retry);
  return { status: 'failed', reason: answer.answer.reason, retry, dropUnreadable };
}

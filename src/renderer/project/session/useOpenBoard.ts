import { useCallback, useEffect, useState } from 'react';
import { useStore } from 'zustand';
import { openBoards } from '../index.ts';
import type { BoardSession } from './boardSession.ts';
import type { OpenAnswer } from './openBoards.ts';

export type BoardOpening =
  | { status: 'opening' }
  | { status: 'open'; session: BoardSession }
  | {
      status: 'failed';
      reason: Extract<OpenAnswer, { ok: false }>['reason'];
      retry: () => void;
      /** Opens the server's version and deletes the edits that this computer cannot read. */
      dropUnreadable: () => Promise<void>;
    };

/** Opens a board for its page. Without `canvasId`, it opens the last open board of the project, or the first one. */
export function useOpenBoard(boardId: string, canvasId: string | null = null): BoardOpening {
  const [attempt, setAttempt] = useState(0);
  const [answer, setAnswer] = useState<{ key: string; answer: OpenAnswer } | null>(null);
  const moved = useStore(openBoards.moved, (counts) => counts[boardId] ?? 0);
  const key = `${boardId} ${canvasId} ${attempt}`;

  // biome-ignore lint/correctness/useExhaustiveDependencies: a moved board is opened again and stays visible meanwhile
  useEffect(() => {
    let isShown = true;
    void openBoards
      .open(boardId, canvasId)
      .catch((error): OpenAnswer => {
        console.error('[boards] the board could not be opened:', error);
        return { ok: false, reason: 'unreachable' };
      })
      .then((next) => isShown && setAnswer({ key, answer: next }));
    return () => {
      isShown = false;
    };
  }, [boardId, canvasId, key, moved]);

  const retry = useCallback(() => setAttempt((count) => count + 1), []);
  if (answer?.key !== key) return { status: 'opening' };
  if (answer.answer.ok) return { status: 'open', session: answer.answer.session };
  const dropUnreadable = () => openBoards.open(boardId, canvasId, { dropsUnreadable: true }).then(retry, retry);
  return { status: 'failed', reason: answer.answer.reason, retry, dropUnreadable };
}

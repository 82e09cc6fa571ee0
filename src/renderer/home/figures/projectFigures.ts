/** Reads the figures of the projects that are on the screen, a whole screen at a time. */
import { useEffect } from 'react';
import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import type { BoardListSummary } from '../../../shared/channels/project.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { dateKeyOf } from '../../../shared/records/dateKeys.ts';
import { onAccountCleanup } from '../../app/session/accountCleanup.ts';
import { captureAccountScope, isAccountScopeCurrent } from '../../bridge/index.ts';
import { createGatheredRun } from '../../project/saving/gatheredRun.ts';
import { loadBoardListSummaries } from './homeReads.ts';

const ASK_TIMES = { delayMs: 200, longestMs: 1_000 };
const FRESH_MS = 5 * 60_000;

const figures = createStore<Readonly<Record<string, BoardListSummary>>>(() => ({}));
const asked = new Map<string, number>();
const wanted = new Set<string>();
const reading = createGatheredRun(() => void readWanted(), ASK_TIMES);

onAccountCleanup(() => {
  figures.setState({}, true);
  asked.clear();
  wanted.clear();
});

/** Nothing while it is not known. */
export function useProjectFigures(boardId: string): BoardListSummary | undefined {
  useEffect(() => {
    if (Date.now() - (asked.get(boardId) ?? 0) < FRESH_MS) return;
    wanted.add(boardId);
    reading.ask();
    // A card that has flown by wants nothing any more.
    return () => void wanted.delete(boardId);
  }, [boardId]);
  return useStore(figures, (held) => held[boardId]);
}

async function readWanted(): Promise<void> {
  const boardIds = [...wanted];
  wanted.clear();
  if (boardIds.length === 0) return;
  const scope = captureAccountScope();
  for (const boardId of boardIds) asked.set(boardId, Date.now());
  try {
    const { data } = await loadBoardListSummaries(scope, boardIds, dateKeyOf(new Date()));
    if (!data || !isAccountScopeCurrent(scope)) return;
    figures.setState(Object.fromEntries(data.map((summary) => [summary.boardId, summary])));
  } catch (error) {
    console.warn('[home] figures of projects could not be read:', messageOf(error));
  }
}

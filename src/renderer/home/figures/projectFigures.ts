/** Reads the counts for the visible project cards, with one request for all of them. */

import { useCallback, useEffect, useRef } from 'react';
import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import { createDebouncedRun } from '../../../shared/async/debouncedRun.ts';
import type { BoardListSummary } from '../../../shared/channels/project.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { dateKeyOf } from '../../../shared/records/dateKeys.ts';
import { memberOf } from '../../../shared/records/memberOf.ts';
import { captureAccountScope, isAccountScopeCurrent } from '../../bridge/index.ts';
import { useReturnToWindow } from '../../platform/useReturnToWindow.ts';
import { useReloadAfterSaving } from '../useReloadAfterSaving.ts';
import { type HomeReadResult, loadBoardListSummaries, readReviewOpenCounts } from './homeReads.ts';

const ASK_TIMES = { delayMs: 200, maxWaitMs: 1_000 };
const FRESH_MS = 5 * 60_000;

export interface ProjectFigureSet extends Partial<BoardListSummary> {
  /** The number of open comment threads. */
  openReviews?: number;
}

const figures = createStore<Readonly<Record<string, ProjectFigureSet>>>(() => ({}));
const asked = new Map<string, number>();
let requests = 0;
/** The number of the latest request for each project. */
const latestRequests = new Map<string, number>();
const wanted = new Set<string>();
/** The projects whose counts could not be read. */
const failed = new Set<string>();
/** The projects of the visible cards, by the functions with which the cards read their counts again. */
const cards = new Map<() => void, ProjectId>();
const reading = createDebouncedRun(() => void readWanted(), ASK_TIMES);

/** Returns undefined until the counts are loaded. They are read again when the project gets another `editedAt`. */
export function useProjectFigures(boardId: ProjectId, editedAt = 0): ProjectFigureSet | undefined {
  const refresh = useCallback(() => {
    wanted.add(boardId);
    reading.schedule();
  }, [boardId]);
  const refreshIfOutdated = useCallback(() => {
    if (Math.abs(Date.now() - (asked.get(boardId) ?? 0)) >= FRESH_MS) refresh();
  }, [refresh, boardId]);
  useEffect(refreshIfOutdated, [refreshIfOutdated]);
  useReturnToWindow(refreshIfOutdated);
  useReloadAfterSaving(refresh, boardId);
  const knownEdit = useRef(editedAt);
  useEffect(() => {
    if (knownEdit.current !== editedAt) refresh();
    knownEdit.current = editedAt;
  }, [refresh, editedAt]);
  useEffect(() => {
    cards.set(refresh, boardId);
    return () => void cards.delete(refresh);
  }, [refresh, boardId]);
  return useStore(figures, (held) => memberOf(held, boardId));
}

/** Call it when the user leaves the home page, so that the counts are read again afterwards. */
export function invalidateProjectFigures(): void {
  asked.clear();
}

export function refreshProjectFigures(): void {
  // Cards outside the window are read again when the user scrolls to them.
  invalidateProjectFigures();
  for (const refresh of cards.keys()) refresh();
}

/** An open board reports its own count, which is newer than the loaded one. */
export function noteOpenReviews(boardId: ProjectId, openReviews: number): void {
  figures.setState((held) =>
    memberOf(held, boardId) ? { [boardId]: { ...memberOf(held, boardId), openReviews } } : held,
  );
}

async function readWanted(): Promise<void> {
  const visible = new Set<string>(cards.values());
  const boardIds = [...wanted].filter((boardId) => visible.has(boardId));
  // Cards that were scrolled out of view meanwhile read their counts when they are visible again.
  for (const boardId of wanted) if (!visible.has(boardId)) asked.delete(boardId);
  wanted.clear();
  if (boardIds.length === 0) return;
  const scope = captureAccountScope();
  requests += 1;
  const request = requests;
  for (const boardId of boardIds) {
    asked.set(boardId, Date.now());
    latestRequests.set(boardId, request);
  }
  const [summaries, reviews] = await Promise.allSettled([
    loadBoardListSummaries(scope, boardIds, dateKeyOf(new Date())),
    readReviewOpenCounts(scope, boardIds),
  ]);
  if (!isAccountScopeCurrent(scope)) return;
  if (summaries.status === 'rejected') {
    for (const boardId of boardIds) failed.add(boardId);
    // During a long outage, this adds the same listener again, which has no effect.
    addEventListener('online', readFailed, { once: true });
  }
  // The server can fail while the connection is fine. The cards then request their counts again at their next check.
  if (summaries.status === 'rejected' || reviews.status === 'rejected') {
    for (const boardId of boardIds) asked.delete(boardId);
  }
  // After saving, the counts are read again. The answer from before may arrive last, with the previous dates.
  const isLatest = ({ boardId }: { boardId: ProjectId }) => latestRequests.get(boardId) === request;
  // If only one of the two requests fails, its earlier counts stay.
  const held = figures.getState();
  const read: Record<string, ProjectFigureSet> = {};
  for (const summary of rowsOf(summaries).filter(isLatest)) {
    const { openReviews } = memberOf(held, summary.boardId) ?? {};
    const keepsReviews = reviews.status === 'rejected' && openReviews !== undefined;
    read[summary.boardId] = keepsReviews ? { ...summary, openReviews } : summary;
  }
  for (const { boardId, openCount } of rowsOf(reviews).filter(isLatest))
    read[boardId] = { ...(memberOf(read, boardId) ?? memberOf(held, boardId)), openReviews: openCount };
  figures.setState(read);
}

/** Otherwise, the cards would have no counts for up to a minute after the connection is back. */
function readFailed(): void {
  for (const boardId of failed) wanted.add(boardId);
  failed.clear();
  reading.schedule();
}

/** Returns nothing if the counts could not be read, so that the cards leave them out. */
function rowsOf<Figure>(outcome: PromiseSettledResult<HomeReadResult<Figure>>): readonly Figure[] {
  if (outcome.status === 'fulfilled') return outcome.value.data ?? [];
  console.warn('[home] figures of projects could not be read:', messageOf(outcome.reason));
  return [];
}

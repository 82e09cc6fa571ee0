import { useEffect, useState } from 'react';
import { useStore } from 'zustand';
import { createRetries } from '../../../shared/async/retries.ts';
import { currentExpectedUserId } from '../../bridge/index.ts';
import { aiJobs } from './jobs.ts';
import type { Waiting } from './waitingNode.ts';
import { type WaitingView, waitingViewOf } from './waitingView.ts';

/** A placeholder is saved before its job is submitted, which can take a while. */
const LIST_DELAYS_MS = [1_000, 5_000, 15_000, 60_000, 300_000];
/** Longer than all jobs take. */
const LATE_AFTER_MS = 15 * 60_000;

/** Returns what the placeholder shows. */
export function useWaitingView(waiting: Waiting): WaitingView {
  const job = useStore(aiJobs.store, ({ jobs }) => jobs.get(waiting.jobId) ?? null);
  const isMissing = useStore(aiJobs.store, ({ missing }) => missing.has(waiting.jobId));
  const isLate = useIsLate(waiting);
  const view = waitingViewOf(waiting, job, { userId: currentExpectedUserId(), isMissing, isLate });
  useListOfUnknownJob(view.kind === 'unconfirmed' && job === null);
  return view;
}

/**
 * Reads the list of jobs again while the server seems to have never received one. The user may have started it on another
 * computer, which submits it after this window has read the list.
 */
export function useListOfUnknownJob(isUnknown: boolean): void {
  useEffect(() => (isUnknown ? readListRepeatedly() : undefined), [isUnknown]);
}

function useIsLate({ startedAt }: Waiting): boolean {
  const [isLate, setLate] = useState(() => msUntilLate(startedAt) <= 0);
  useEffect(() => {
    const timer = setTimeout(() => setLate(true), msUntilLate(startedAt));
    return () => clearTimeout(timer);
  }, [startedAt]);
  return isLate;
}

/** Another computer has written the date, whose clock may be wrong. */
function msUntilLate(startedAt: string): number {
  const startedMs = Date.parse(startedAt) || 0;
  return Math.min(startedMs + LATE_AFTER_MS - Date.now(), LATE_AFTER_MS);
}

function readListRepeatedly(): () => void {
  const reads = createRetries(() => {
    void aiJobs.readList();
    reads.later();
  }, LIST_DELAYS_MS);
  reads.later();
  return reads.cancel;
}

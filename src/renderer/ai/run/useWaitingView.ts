import { useEffect } from 'react';
import { useStore } from 'zustand';
import { createRetries } from '../../../shared/async/retries.ts';
import { currentExpectedUserId } from '../../bridge/index.ts';
import { aiJobs } from './jobs.ts';
import type { Waiting } from './waitingNode.ts';
import { type WaitingView, waitingViewOf } from './waitingView.ts';

/** A placeholder is saved before its job is submitted, which can take a while. */
const LIST_DELAYS_MS = [1_000, 5_000, 15_000, 60_000, 300_000];

/** Returns what the placeholder shows. */
export function useWaitingView(waiting: Waiting): WaitingView {
  const job = useStore(aiJobs.store, ({ jobs }) => jobs.get(waiting.jobId) ?? null);
  const isMissing = useStore(aiJobs.store, ({ missing }) => missing.has(waiting.jobId));
  const view = waitingViewOf(waiting, job, { userId: currentExpectedUserId(), isMissing });
  const isUnknown = view.kind === 'unconfirmed' && job === null;
  // The user may have started the job on another computer after this window had read the list.
  useEffect(() => (isUnknown ? readListRepeatedly() : undefined), [isUnknown]);
  return view;
}

function readListRepeatedly(): () => void {
  const reads = createRetries(() => {
    void aiJobs.readList();
    reads.later();
  }, LIST_DELAYS_MS);
  reads.later();
  return reads.cancel;
}

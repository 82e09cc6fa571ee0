import { useStore } from 'zustand';
import type { RendererJob } from '../../../shared/channels/job.ts';
import { currentExpectedUserId } from '../../bridge/index.ts';
import { aiJobs } from './jobs.ts';
import { type WaitingView, waitingViewOf } from './waitingView.ts';

export type RunState = WaitingView | { kind: 'done'; job: RendererJob; assetId: string };

/** Returns the state of a run that this window has started, whatever its destination is. Returns null without a run. */
export function useRunState(jobId: string | null): RunState | null {
  const isMissing = useStore(aiJobs.store, ({ missing }) => jobId !== null && missing.has(jobId));
  const job = useStore(aiJobs.store, ({ jobs, past }) => (jobId && (jobs.get(jobId) ?? past.get(jobId))) || null);
  if (!jobId) return null;
  const assetId = job?.resultAssetId ?? job?.assetId;
  if (job?.status === 'success' && assetId) return { kind: 'done', job, assetId };
  const userId = currentExpectedUserId();
  const failure = job?.status === 'failed' || job?.status === 'cancelled' ? job.error || job.status : null;
  return waitingViewOf({ ownerUserId: userId ?? '', failure }, job, { userId, isMissing });
}

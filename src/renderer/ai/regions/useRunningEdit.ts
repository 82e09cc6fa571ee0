import { useEffect } from 'react';
import { useStore } from 'zustand';
import type { ToolSession } from '../kit/page/useTool.ts';
import { aiJobs } from '../run/jobs.ts';

/** The runs that this window has shown. The user may have returned to their settings since. */
const shownRuns = new Set<string>();

/**
 * Shows an edit that is still running when the user returns to its picture. Otherwise, the page would offer its areas
 * again, and the user would pay for the same edit twice.
 */
export function useRunningEdit(
  { source, boardId, shown, change }: Pick<ToolSession, 'source' | 'boardId' | 'shown' | 'change'>,
  jobId: string | null,
): void {
  const status = useStore(aiJobs.store, ({ jobs }) => (jobId ? jobs.get(jobId)?.status : undefined));
  const isRunning = status !== undefined && status !== 'failed' && status !== 'cancelled';
  // biome-ignore lint/correctness/useExhaustiveDependencies: the other values only change together with these
  useEffect(() => {
    if (!jobId || shownRuns.has(jobId)) return;
    const isShown = shown?.kind === 'run' && shown.jobId === jobId;
    if (!isShown && (shown || !isRunning)) return;
    shownRuns.add(jobId);
    if (!isShown) change({ shown: { kind: 'run', jobId, boardId, source } });
  }, [jobId, isRunning, shown]);
}

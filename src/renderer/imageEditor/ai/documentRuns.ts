/** The AI runs whose results will become layers, grouped by document id. This includes runs from before a restart. */
import { createStore } from 'zustand/vanilla';
import { followSavedRuns } from '../../ai/run/followSavedRuns.ts';
import { aiJobs } from '../../ai/run/jobs.ts';
import { buildSentRunRecord, readDocumentTarget, type SentRunRecord } from './sentRuns.ts';
import { DOCUMENT_DESTINATION } from './startEditorRun.ts';

export const documentRuns = createStore<ReadonlyMap<string, readonly SentRunRecord[]>>(() => new Map());

/** Starts watching the runs. Returns the function that stops it. */
export function followDocumentRuns(): () => void {
  const stops = [
    followSavedRuns(({ jobId, destination }) => {
      if (destination.kind !== 'feature' || destination.name !== DOCUMENT_DESTINATION) return;
      const run = readDocumentTarget(destination.target);
      const record = run && buildSentRunRecord(run.run, jobId, run.place);
      if (!run || !record) return;
      documentRuns.setState((runs) => {
        const others = (runs.get(run.docId) ?? []).filter((other) => other.jobId !== jobId);
        return new Map(runs).set(run.docId, [...others, record]);
      }, true);
    }),
    aiJobs.store.subscribe(({ jobs, missing }) => forgetEnded((jobId) => !jobs.has(jobId) && !missing.has(jobId))),
  ];
  return () => {
    for (const stop of stops) stop();
  };
}

/** Removes runs whose job is no longer listed, because their result was placed. Runs that were never sent remain. */
function forgetEnded(hasEnded: (jobId: string) => boolean): void {
  const runs = documentRuns.getState();
  if (![...runs.values()].some((records) => records.some(({ jobId }) => hasEnded(jobId)))) return;
  const left = [...runs].map(([docId, records]) => [docId, records.filter(({ jobId }) => !hasEnded(jobId))] as const);
  documentRuns.setState(new Map(left), true);
}

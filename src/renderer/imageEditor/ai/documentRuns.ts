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
    aiJobs.store.subscribe(({ jobs }) => forgetEnded(jobs)),
  ];
  return () => {
    for (const stop of stops) stop();
  };
}

/** Removes runs whose job is no longer listed, because their result was placed. */
function forgetEnded(jobs: ReadonlyMap<string, unknown>): void {
  const runs = documentRuns.getState();
  const hasEnded = [...runs.values()].some((records) => records.some(({ jobId }) => !jobs.has(jobId)));
  if (!hasEnded) return;
  const left = [...runs].map(([docId, records]) => [docId, records.filter(({ jobId }) => jobs.has(jobId))] as const);
  documentRuns.setState(new Map(left), true);
}

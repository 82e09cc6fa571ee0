import { findItemRun } from './itemRuns.ts';
import { aiJobs } from './jobs.ts';
import { readSavedRun, type SavedRun, savedRuns } from './savedRuns.ts';
import { isResultOffBoard } from './waitingNode.ts';

/**
 * Calls `onRun` once for each run whose result is not a new node on a board, including runs from before a restart.
 * Returns the function that stops it.
 */
export function followSavedRuns(onRun: (run: SavedRun) => void): () => void {
  const known = new Set<string>();

  async function read(jobId: string): Promise<void> {
    const run = readSavedRun(await savedRuns.of(jobId).read()) ?? findItemRun(jobId);
    // The run is saved shortly after its job appears. The next change of the job checks again.
    if (!run || known.has(jobId)) return;
    known.add(jobId);
    onRun(run);
  }

  const look = () => {
    const { jobs, missing } = aiJobs.store.getState();
    const ids = [...jobs.values()].flatMap((job) => (isResultOffBoard(job) ? [job.id] : []));
    // Runs that were never sent are also shown, because the user can submit them again.
    for (const jobId of [...ids, ...missing]) if (!known.has(jobId)) void read(jobId);
  };
  look();
  return aiJobs.store.subscribe(look);
}

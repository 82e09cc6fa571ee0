import { aiJobs } from './jobs.ts';
import { readSavedRun, type SavedRun, savedRuns } from './resultDelivery.ts';
import { isResultOffBoard } from './waitingNode.ts';

/**
 * Calls `onRun` once for each run whose result is not a new node on a board, including runs from before a restart.
 * Returns the function that stops it.
 */
export function followSavedRuns(onRun: (run: SavedRun) => void): () => void {
  const known = new Set<string>();

  async function read(jobId: string): Promise<void> {
    const run = readSavedRun(await savedRuns.of(jobId).read());
    // The run is saved shortly after its job appears. The next change of the job checks again.
    if (!run || known.has(jobId)) return;
    known.add(jobId);
    onRun(run);
  }

  const look = () => {
    for (const job of aiJobs.store.getState().jobs.values()) {
      if (isResultOffBoard(job) && !known.has(job.id)) void read(job.id);
    }
  };
  look();
  return aiJobs.store.subscribe(look);
}

/** Which pictures get a new layer soon: their AI jobs, also those of an earlier start. */
import { createStore } from 'zustand/vanilla';
import { readSavedRun, savedRuns } from '../run/elsewhere.ts';
import { aiJobs } from '../run/jobs.ts';
import { isForElsewhere } from '../run/waitingNode.ts';
import { changesKey } from './layerChanges.ts';
import { LAYER_DESTINATION, readLayerTarget } from './newLayer.ts';

/** Job ids by `changesKey`. */
export const layerRuns = createStore<ReadonlyMap<string, string>>(() => new Map());

/** Jobs whose runs have been read. */
const known = new Set<string>();

/** Returns the function that stops it. */
export function followLayerRuns(): () => void {
  const look = () => {
    for (const job of aiJobs.store.getState().jobs.values()) {
      if (isForElsewhere(job) && !known.has(job.id)) void readRun(job.id);
    }
  };
  look();
  return aiJobs.store.subscribe(look);
}

async function readRun(jobId: string): Promise<void> {
  const run = readSavedRun(await savedRuns.of(jobId).read());
  // It is saved a moment after its job appears; the next change of the job looks again.
  if (!run || known.has(jobId)) return;
  known.add(jobId);
  const { destination } = run;
  if (destination.kind !== 'feature' || destination.name !== LAYER_DESTINATION) return;
  const target = readLayerTarget(destination.target);
  const nodeId = target?.pendingLayer.parentNodeId;
  if (nodeId) layerRuns.setState((runs) => new Map(runs).set(changesKey(target.boardId, nodeId), jobId), true);
}

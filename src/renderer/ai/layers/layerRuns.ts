/** The AI jobs that will add a layer to a picture, including jobs from before a restart. */
import { createStore } from 'zustand/vanilla';
import { followSavedRuns } from '../run/followSavedRuns.ts';
import { changesKey } from './layerChanges.ts';
import { LAYER_DESTINATION, readLayerTarget } from './layerTarget.ts';

/** The job ids of each picture, keyed by `changesKey`. Several edits of one picture can run at the same time. */
export const layerRuns = createStore<ReadonlyMap<string, readonly string[]>>(() => new Map());

/** Starts watching the jobs. Returns the function that stops it. */
export function followLayerRuns(): () => void {
  return followSavedRuns(({ jobId, destination }) => {
    if (destination.kind !== 'feature' || destination.name !== LAYER_DESTINATION) return;
    const target = readLayerTarget(destination.target);
    const nodeId = target?.pendingLayer.parentNodeId;
    if (!nodeId) return;
    const key = changesKey(target.boardId, nodeId);
    layerRuns.setState((runs) => new Map(runs).set(key, [...new Set(runs.get(key)).add(jobId)]), true);
  });
}

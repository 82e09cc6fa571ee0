/** The AI jobs that will add a layer to a picture, including jobs from before a restart. */
import { createStore } from 'zustand/vanilla';
import { followSavedRuns } from '../run/followSavedRuns.ts';
import { changesKey } from './layerChanges.ts';
import { LAYER_DESTINATION, readLayerTarget } from './layerTarget.ts';

/** The job ids, keyed by `changesKey`. */
export const layerRuns = createStore<ReadonlyMap<string, string>>(() => new Map());

/** Starts watching the jobs. Returns the function that stops it. */
export function followLayerRuns(): () => void {
  return followSavedRuns(({ jobId, destination }) => {
    if (destination.kind !== 'feature' || destination.name !== LAYER_DESTINATION) return;
    const target = readLayerTarget(destination.target);
    const nodeId = target?.pendingLayer.parentNodeId;
    if (nodeId) layerRuns.setState((runs) => new Map(runs).set(changesKey(target.boardId, nodeId), jobId), true);
  });
}

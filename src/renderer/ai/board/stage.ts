/** The view that temporarily covers the board, for example to compare pictures, erase objects or look at a 3D model. */
import { createStore } from 'zustand/vanilla';

export type Stage =
  | { kind: 'compare'; beforeAssetId: string; afterAssetId: string }
  | { kind: 'viewer'; nodeId: string }
  | { kind: 'erase'; nodeId: string; assetId: string }
  | { kind: 'model'; nodeId: string; assetId: string; jobId: string | null; name: string };

export const stageStore = createStore<{ stage: Stage | null }>(() => ({ stage: null }));

export const openStage = (stage: Stage) => stageStore.setState({ stage });
export const closeStage = () => stageStore.setState({ stage: null });

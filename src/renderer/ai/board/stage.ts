/** What covers the board for a moment: two pictures side by side, or one that is brushed. */
import { createStore } from 'zustand/vanilla';

export type Stage =
  { kind: 'compare'; beforeAssetId: string; afterAssetId: string } | { kind: 'erase'; nodeId: string; assetId: string };

export const stageStore = createStore<{ stage: Stage | null }>(() => ({ stage: null }));

export const openStage = (stage: Stage) => stageStore.setState({ stage });
export const closeStage = () => stageStore.setState({ stage: null });

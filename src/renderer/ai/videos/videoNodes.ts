/** The videos on a board that are playing in this window. */
import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import type { BoardNode } from '../../../shared/board/model.ts';
import { textOf } from '../../../shared/records/looseValues.ts';

const playing = createStore<{ nodeIds: ReadonlySet<string> }>(() => ({ nodeIds: new Set() }));

/** Returns true for a video on the board whose file is stored. */
export function isStoredVideo({ type, data }: BoardNode): boolean {
  const isVideo = textOf(data.mimeType).startsWith('video/') || data.assetType === 'video';
  return type === 'mediaNode' && isVideo && data.isGhost !== true && textOf(data.assetId) !== '';
}

export function isPlaying(nodeId: string): boolean {
  return playing.getState().nodeIds.has(nodeId);
}

export function usePlaying(nodeId: string): boolean {
  return useStore(playing, ({ nodeIds }) => nodeIds.has(nodeId));
}

export function togglePlaying(nodeId: string): void {
  const nodeIds = new Set(playing.getState().nodeIds);
  if (!nodeIds.delete(nodeId)) nodeIds.add(nodeId);
  playing.setState({ nodeIds });
}

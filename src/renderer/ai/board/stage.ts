/** The view that temporarily covers the board, for example to compare pictures, erase objects or look at a 3D model. */
import { createStore } from 'zustand/vanilla';
import type { BoardCanvasCore } from '../../board/canvas/canvas.ts';

export type Stage =
  | { kind: 'compare'; beforeAssetId: string; afterAssetId: string; toolId: string }
  | { kind: 'viewer'; nodeId: string }
  | { kind: 'erase'; nodeId: string; assetId: string }
  | { kind: 'model'; nodeId: string; assetId: string; jobId: string | null; name: string };

export const stageStore = createStore<{ open: { canvas: BoardCanvasCore; stage: Stage } | null }>(() => ({
  open: null,
}));

/** The view belongs to its board. Over another one, its results would be added to the wrong project. */
export const openStage = (canvas: BoardCanvasCore, stage: Stage) => stageStore.setState({ open: { canvas, stage } });
/** Another board may have opened a view since, which must stay open. */
export const closeStage = (canvas: BoardCanvasCore) =>
  stageStore.setState(({ open }) => (open?.canvas === canvas ? { open: null } : {}));

/** While a request was prepared, the user may have opened the view of another picture, which must stay open. */
export function closeEraseStage(canvas: BoardCanvasCore, nodeId: string, assetId: string): void {
  const stage = stageStore.getState().open?.stage;
  if (stage?.kind === 'erase' && stage.nodeId === nodeId && stage.assetId === assetId) closeStage(canvas);
}

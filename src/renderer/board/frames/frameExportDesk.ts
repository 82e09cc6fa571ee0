/** The frames that somebody is about to export. */
import { createStore } from 'zustand/vanilla';
import { readingRows } from '../../../shared/board/geometry/readingOrder.ts';
import type { BoardCanvasCore } from '../canvas/canvas.ts';
import type { SceneItem } from '../canvas/scene.ts';

export interface FrameExport {
  canvas: BoardCanvasCore;
  frames: readonly SceneItem[];
}

export const frameExport = createStore<{ open: FrameExport | null }>(() => ({ open: null }));

/** Their pages come in the order in which one reads the board. A frame within another is part of that page. */
export function openFrameExport(canvas: BoardCanvasCore, frames = outermostFrames(canvas)): void {
  frameExport.setState({ open: { canvas, frames: readingRows(frames).flat() } });
}

function outermostFrames(canvas: BoardCanvasCore): SceneItem[] {
  return canvas.state.getState().scene.frames.filter(({ node }) => !node.parentId);
}

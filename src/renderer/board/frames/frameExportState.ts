/** Stores the frames of the open export dialog. */
import { createStore } from 'zustand/vanilla';
import { readingRows } from '../../../shared/board/geometry/readingOrder.ts';
import type { BoardCanvasCore } from '../canvas/canvas.ts';
import type { SceneItem } from '../canvas/scene.ts';

export interface FrameExport {
  canvas: BoardCanvasCore;
  frames: readonly SceneItem[];
  /** False if the user has selected the frames to export. */
  isWholeBoard: boolean;
}

export const frameExport = createStore<{ open: FrameExport | null }>(() => ({ open: null }));

/** Opens the export dialog. Pages are in reading order, and a frame inside another one is part of that page. */
export function openFrameExport(canvas: BoardCanvasCore, selected?: readonly SceneItem[]): void {
  const frames = readingRows(selected ?? outermostFrames(canvas)).flat();
  frameExport.setState({ open: { canvas, frames, isWholeBoard: !selected } });
}

function outermostFrames(canvas: BoardCanvasCore): SceneItem[] {
  return canvas.state.getState().scene.frames.filter(({ node }) => !node.parentId);
}

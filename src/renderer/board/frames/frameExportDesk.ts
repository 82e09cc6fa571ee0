/** The frames that somebody is about to export. */
import { createStore } from 'zustand/vanilla';
import type { BoardCanvasCore } from '../canvas/canvas.ts';
import type { SceneItem } from '../canvas/scene.ts';

export interface FrameExport {
  canvas: BoardCanvasCore;
  frames: readonly SceneItem[];
}

export const frameExport = createStore<{ open: FrameExport | null }>(() => ({ open: null }));

import { createStore } from 'zustand/vanilla';
import type { Point } from '../../../shared/board/model.ts';
import type { BoardCanvasCore } from '../../board/canvas/canvas.ts';

interface PsdDrop {
  canvas: BoardCanvasCore;
  files: readonly File[];
  at: Point;
}

/** The Photoshop files that were dropped on a board and wait for the user's choice. */
export const psdDrops = createStore<{ drop: PsdDrop | null }>(() => ({ drop: null }));

import { createStore } from 'zustand/vanilla';
import type { Point } from '../../../shared/board/model.ts';
import type { BoardCanvasCore } from '../../board/canvas/canvas.ts';

interface PsdDrop {
  canvas: BoardCanvasCore;
  files: readonly File[];
  at: Point;
}

/** Photoshop files that were dropped on a board, until somebody has chosen what happens to them. */
export const psdDrops = createStore<{ drop: PsdDrop | null }>(() => ({ drop: null }));

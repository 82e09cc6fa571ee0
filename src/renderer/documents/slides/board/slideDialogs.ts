/** The slide dialog that is open over a board, if any. */
import { createStore } from 'zustand/vanilla';
import type { Point } from '../../../../shared/board/model.ts';
import type { BoardCanvasCore } from '../../../board/canvas/canvas.ts';

export type SlideDialog =
  | { kind: 'choose'; canvas: BoardCanvasCore }
  | { kind: 'decks'; canvas: BoardCanvasCore; files: readonly File[]; at: Point };

export const slideDialogs = createStore<{ open: SlideDialog | null }>(() => ({ open: null }));
export const closeSlideDialog = () => slideDialogs.setState({ open: null });

import { createContext, useContext } from 'react';
import { useStore } from 'zustand';
import type { BoardView } from '../store/openBoard.ts';
import type { BoardCanvasCore, CanvasState } from './canvas.ts';

export const CanvasContext = createContext<BoardCanvasCore | null>(null);

export function useCanvas(): BoardCanvasCore {
  const canvas = useContext(CanvasContext);
  if (!canvas) throw new Error('This part of the board stands outside a canvas');
  return canvas;
}

export function useCanvasState<Value>(read: (state: CanvasState) => Value): Value {
  return useStore(useCanvas().state, read);
}

export function useBoardView<Value>(read: (view: BoardView) => Value): Value {
  return useStore(useCanvas().board.store, read);
}

import { createContext, useContext, useSyncExternalStore } from 'react';
import { useStore } from 'zustand';
import type { PointerInput } from '../gestures/pointerInput.ts';
import type { BoardView } from '../store/openBoard.ts';
import type { BoardCanvasCore, CanvasState } from './canvas.ts';
import type { Viewport } from './viewportControl.ts';

export const CanvasContext = createContext<{ canvas: BoardCanvasCore; pointerInput: PointerInput } | null>(null);

function useContextOfCanvas() {
  const context = useContext(CanvasContext);
  if (!context) throw new Error('This part of the board stands outside a canvas');
  return context;
}

export function useCanvas(): BoardCanvasCore {
  return useContextOfCanvas().canvas;
}

export function usePointerInput(): PointerInput {
  return useContextOfCanvas().pointerInput;
}

export function useCanvasState<Value>(read: (state: CanvasState) => Value): Value {
  return useStore(useCanvas().state, read);
}

export function useBoardView<Value>(read: (view: BoardView) => Value): Value {
  return useStore(useCanvas().board.store, read);
}

/**
 * Rerenders the component at every frame of a moving view. Use it only for small elements that float over the board.
 */
export function useViewport(): Viewport {
  const { viewport } = useCanvas();
  return useSyncExternalStore(viewport.subscribe, viewport.get);
}

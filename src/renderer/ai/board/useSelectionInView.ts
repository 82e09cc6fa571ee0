import { useEffect } from 'react';
import type { BoardCanvasCore } from '../../board/canvas/canvas.ts';
import { selectionBounds } from '../../board/canvas/selection.ts';

/** Keeps the selected picture visible when a panel opens and makes the board narrower. */
export function useSelectionInView(canvas: BoardCanvasCore, isOpen: boolean): void {
  useEffect(() => {
    if (!isOpen) return;
    const { width } = canvas.viewport.size();
    const release = canvas.viewport.subscribe(() => {
      if (canvas.viewport.size().width === width) return;
      release();
      const { scene, selection } = canvas.state.getState();
      const bounds = selectionBounds(scene, canvas.content().flowStrokes, selection);
      if (bounds) canvas.viewport.reveal(bounds);
    });
    return release;
  }, [canvas, isOpen]);
}

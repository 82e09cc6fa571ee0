/** Selects the saved document and scrolls to it when the user returns from the image editor to the board. */
import { useEffect } from 'react';
import { useCanvas, useCanvasState } from '../../board/canvas/CanvasContext.ts';

let savedNodeId = '';

export function selectOnReturn(nodeId: string): void {
  savedNodeId = nodeId;
}

export function useSavedNode(): void {
  const canvas = useCanvas();
  const isShown = useCanvasState((state) => state.isShown);
  useEffect(() => {
    if (!isShown) return;
    const findSaved = () => canvas.state.getState().scene.byId.get(savedNodeId);
    // The board restores its scroll position in the next frame, so wait for that.
    const frame = requestAnimationFrame(() => {
      const item = findSaved();
      if (!item) return;
      savedNodeId = '';
      canvas.select({ nodes: [item.id] });
      canvas.viewport.show(item);
    });
    return () => {
      cancelAnimationFrame(frame);
      // A save that ended while the user was working on the board must not move the view later.
      if (findSaved()) savedNodeId = '';
    };
  }, [canvas, isShown]);
}

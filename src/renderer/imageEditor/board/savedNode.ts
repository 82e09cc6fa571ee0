/** Selects the saved document and scrolls to it when the user returns from the image editor to the board. */
import { useEffect } from 'react';
import { createStore, useStore } from 'zustand';
import { useCanvas, useCanvasState } from '../../board/canvas/CanvasContext.ts';

const lastSaved = createStore<{ nodeId: string | null }>(() => ({ nodeId: null }));

export function selectOnReturn(nodeId: string): void {
  lastSaved.setState({ nodeId });
}

export function useSavedNode(): void {
  const canvas = useCanvas();
  const nodeId = useStore(lastSaved, (state) => state.nodeId);
  const isShown = useCanvasState((state) => state.isShown);
  useEffect(() => {
    const item = isShown && canvas.state.getState().scene.byId.get(nodeId ?? '');
    if (!item) return;
    // The board restores its scroll position in the next frame, so wait for that.
    const frame = requestAnimationFrame(() => {
      lastSaved.setState({ nodeId: null });
      canvas.select({ nodes: [item.id] });
      canvas.viewport.show(item);
    });
    return () => cancelAnimationFrame(frame);
  }, [canvas, nodeId, isShown]);
}

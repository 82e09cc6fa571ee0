import { useEffect } from 'react';
import type { Point } from '../../../shared/board/model.ts';
import { useCanvas } from '../canvas/CanvasContext.ts';

/**
 * Calls `point` with the pointer's position on the board, or with null when the pointer leaves it. `point` must be a
 * stable function, or the listeners are added again at every render.
 */
export function usePointerOnBoard(point: (place: Point | null) => void): void {
  const canvas = useCanvas();
  useEffect(() => {
    const follow = (event: PointerEvent) => {
      const isOnBoard = event.target instanceof Element && event.target.closest('[data-board-canvas]') !== null;
      point(isOnBoard ? canvas.viewport.toBoard({ x: event.clientX, y: event.clientY }) : null);
    };
    const leave = () => point(null);
    window.addEventListener('pointermove', follow);
    document.documentElement.addEventListener('pointerleave', leave);
    return () => {
      window.removeEventListener('pointermove', follow);
      document.documentElement.removeEventListener('pointerleave', leave);
    };
  }, [canvas, point]);
}

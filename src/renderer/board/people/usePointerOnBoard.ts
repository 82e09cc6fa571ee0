import { useEffect } from 'react';
import type { Point } from '../../../shared/board/model.ts';
import { useCanvas } from '../canvas/CanvasContext.ts';

/** Tells where on the board the pointer is, and null when it is anywhere else. `point` has to stay the same function. */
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

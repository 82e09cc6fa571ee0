import { type RefObject, useLayoutEffect } from 'react';
import { useCanvasState } from './CanvasContext.ts';

const SCREEN_PIXEL = '--board-screen-pixel';
const DETAIL_DISPLAY = '--board-detail-display';
/** Below this zoom, names and other small details are hidden because they would cover the board. */
const SMALLEST_ZOOM_FOR_DETAILS = 0.08;

/**
 * Sets the CSS variables with which parts of nodes keep their size on the screen. They change only when the view is at
 * rest, because every node depends on them.
 */
export function ZoomStyleVariables({ target }: { target: RefObject<HTMLElement | null> }) {
  const zoom = useCanvasState(({ restZoom }) => restZoom);
  useLayoutEffect(() => {
    const style = target.current?.style;
    style?.setProperty(SCREEN_PIXEL, String(1 / zoom));
    style?.setProperty(DETAIL_DISPLAY, zoom < SMALLEST_ZOOM_FOR_DETAILS ? 'none' : 'flex');
    return () => {
      style?.removeProperty(SCREEN_PIXEL);
      style?.removeProperty(DETAIL_DISPLAY);
    };
  }, [target, zoom]);
  return null;
}

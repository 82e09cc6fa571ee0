import { type RefObject, useLayoutEffect } from 'react';
import { useCanvasState } from './CanvasContext.ts';

const SCREEN_PIXEL = '--board-screen-pixel';
const DETAIL_DISPLAY = '--board-detail-display';
/** From further away names and other small things only cover the board. */
const SMALLEST_ZOOM_FOR_DETAILS = 0.08;

/** Lets parts of nodes keep their size in the window. They follow when the view has come to rest: every node reads them. */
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

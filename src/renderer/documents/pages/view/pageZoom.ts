/** The zoom shortcuts of a page: Ctrl with the mouse wheel, as on a board, and Ctrl+0 to reset. */

export const ZOOM_STEPS = [0.5, 0.75, 0.9, 1, 1.25, 1.5, 2] as const;

/** Returns the next zoom step. A positive delta zooms out. */
export function nextZoom(zoom: number, delta: number): number {
  const steps = delta > 0 ? ZOOM_STEPS.filter((step) => step < zoom) : ZOOM_STEPS.filter((step) => step > zoom);
  return (delta > 0 ? steps.at(-1) : steps[0]) ?? zoom;
}

export function bindZoomShortcuts(
  element: HTMLElement | null,
  { getZoom, setZoom }: { getZoom: () => number; setZoom: (zoom: number) => void },
): () => void {
  if (!element?.addEventListener) return () => {};
  const onWheel = (event: WheelEvent) => {
    if (!event.ctrlKey && !event.metaKey) return;
    event.preventDefault();
    setZoom(nextZoom(getZoom(), event.deltaY));
  };
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== '0' || !(event.ctrlKey || event.metaKey) || event.altKey || event.shiftKey) return;
    event.preventDefault();
    setZoom(1);
  };
  // The listener must not be passive, because it has to prevent the browser from zooming the whole window.
  element.addEventListener('wheel', onWheel, { passive: false });
  element.addEventListener('keydown', onKeyDown);
  return () => {
    element.removeEventListener('wheel', onWheel);
    element.removeEventListener('keydown', onKeyDown);
  };
}

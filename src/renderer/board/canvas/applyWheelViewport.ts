import { clampZoom, type Viewport, zoomedAbout } from './viewportControl.ts';

type WheelInput = Pick<
  WheelEvent,
  | 'deltaX'
  | 'deltaY'
  | 'deltaMode'
  | 'ctrlKey'
  | 'metaKey'
  | 'shiftKey'
  | 'clientX'
  | 'clientY'
  | 'currentTarget'
  | 'preventDefault'
>;

/** Pixels per wheel unit, by `deltaMode`: pixel, line, page. */
const MODE_PIXELS = [1, 20, 400];
/** Browsers report a pinch in hundredths. A notch of a mouse wheel reports 100 and is limited to the largest step. */
const ZOOM_PER_PIXEL = 0.01;
const LARGEST_STEP = 22;

/**
 * Scrolling pans the board. Ctrl with the wheel, or a pinch, zooms around the pointer. Returns true if the event was
 * handled.
 */
export function applyWheelViewport(
  event: WheelInput,
  { getViewport, setViewport }: { getViewport?: () => Viewport; setViewport?: (viewport: Viewport) => void } = {},
): boolean {
  if (!getViewport || !setViewport || !(event.currentTarget instanceof Element)) return false;
  const next = nextViewport(event, getViewport(), event.currentTarget.getBoundingClientRect());
  if (!next) return false;
  setViewport(next);
  event.preventDefault();
  return true;
}

function nextViewport(event: WheelInput, viewport: Viewport, { left, top }: DOMRect): Viewport | null {
  const pixels = MODE_PIXELS[event.deltaMode] ?? 1;
  const [deltaX, deltaY] = [event.deltaX * pixels, event.deltaY * pixels];
  if (![deltaX, deltaY, event.clientX, event.clientY].every(Number.isFinite) || (!deltaX && !deltaY)) return null;
  const { x, y, zoom } = viewport;
  if (event.ctrlKey || event.metaKey) {
    const step = Math.max(-LARGEST_STEP, Math.min(LARGEST_STEP, deltaY));
    const next = clampZoom(zoom * Math.exp(-step * ZOOM_PER_PIXEL));
    return zoomedAbout(viewport, next, { x: event.clientX - left, y: event.clientY - top });
  }
  // A mouse wheel has only one axis, so Shift makes it pan horizontally.
  return event.shiftKey && !deltaX ? { x: x - deltaY, y, zoom } : { x: x - deltaX, y: y - deltaY, zoom };
}

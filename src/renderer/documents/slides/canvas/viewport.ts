/** Zoom and pan. The wheel scrolls the page, or zooms it with Ctrl or Cmd. */
import { type Canvas, Point } from 'fabric';
import type { DrawingViewport } from '../../../../shared/drawing/pageView.ts';
import { clampNumber } from '../../../../shared/records/numbers.ts';

const ZOOMS = [0.05, 32] as const;
const MARGIN = 40;
/** The zoom per unit of the wheel's movement. A pinch gesture sends many small ones. */
const WHEEL_SPEED = 0.002;

interface Size {
  width: number;
  height: number;
}

export function createViewport(canvas: Canvas, changed: () => void) {
  let page: Size = { width: 1, height: 1 };
  /** True until the user zooms or pans. The page is then fitted to the canvas again whenever its size changes. */
  let isWhole = true;
  /** What the user has zoomed to on each page. All other pages are fitted to the canvas. */
  const chosen = new Map<string, DrawingViewport>();
  let shownKey = '';

  function set({ zoom, panX, panY }: DrawingViewport): void {
    canvas.setViewportTransform([zoom, 0, 0, zoom, panX, panY]);
    changed();
  }

  function get(): DrawingViewport {
    const [zoom, , , , panX, panY] = canvas.viewportTransform;
    return { zoom, panX, panY };
  }

  function zoomTo(zoom: number, at = new Point(canvas.width / 2, canvas.height / 2)): void {
    isWhole = false;
    canvas.zoomToPoint(at, clampNumber(zoom, ...ZOOMS));
    changed();
  }

  function showWhole(): void {
    const room = { width: Math.max(80, canvas.width - 2 * MARGIN), height: Math.max(80, canvas.height - 2 * MARGIN) };
    const zoom = clampNumber(Math.min(room.width / page.width, room.height / page.height), ...ZOOMS);
    const [panX, panY] = [(canvas.width - page.width * zoom) / 2, (canvas.height - page.height * zoom) / 2];
    set({ zoom, panX, panY });
    isWhole = true;
  }

  function pan(x: number, y: number): void {
    isWhole = false;
    canvas.relativePan(new Point(x, y));
    changed();
  }

  canvas.on('mouse:wheel', ({ e, viewportPoint }) => {
    e.preventDefault();
    e.stopPropagation();
    const unit = e.deltaMode === 1 ? 16 : 1;
    if (e.ctrlKey || e.metaKey) zoomTo(canvas.getZoom() * Math.exp(-e.deltaY * unit * WHEEL_SPEED), viewportPoint);
    else if (e.shiftKey) pan(-e.deltaY * unit, 0);
    else pan(-e.deltaX * unit, -e.deltaY * unit);
  });

  return {
    get,
    set,
    showWhole,
    pan,
    zoomTo,
    resize(size: Size): void {
      canvas.setDimensions(size);
      if (isWhole) showWhole();
    },
    zoomBy: (factor: number) => zoomTo(canvas.getZoom() * factor),
    /**
     * Restores what the user has zoomed to on this page. Otherwise, fits the page to the canvas. `key` identifies the
     * page and its size.
     */
    showPage(size: Size, key: string): void {
      if (isWhole) chosen.delete(shownKey);
      else chosen.set(shownKey, get());
      page = size;
      shownKey = key;
      const viewport = chosen.get(key);
      isWhole = viewport === undefined;
      if (viewport) set(viewport);
      else showWhole();
    },
  };
}

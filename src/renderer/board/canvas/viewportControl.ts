/** The visible part of the board. It changes at every frame, so components subscribe to it instead of rerendering. */
import type { Rect } from '../../../shared/board/geometry/rects.ts';
import type { Point, Size } from '../../../shared/board/model.ts';

export const MIN_ZOOM = 0.02;
export const MAX_ZOOM = 8;
export const REVEAL_MARGIN = 72;
/** The space that toolbars cover at each edge. Content that is fitted into the window is placed between them. */
const EDGES = { left: 88, top: 56, right: 12, bottom: 56 };
const PHONE_EDGES = { left: 12, top: 56, right: 12, bottom: 76 };
const PHONE_WIDTH = 640;

export interface Viewport extends Point {
  zoom: number;
}

export interface MoveOptions {
  /** In milliseconds; 0 jumps without an animation. */
  duration?: number;
}

/** The flow library's instance, which moves the canvas. */
export interface ViewportMover {
  setViewport(viewport: Viewport, options?: MoveOptions): unknown;
}

export interface FitOptions extends MoveOptions {
  maxZoom?: number;
  /** The total space around the content, as a fraction of its size. */
  padding?: number;
}

export type ViewportControl = ReturnType<typeof createViewportControl>;

/** Pass false for `hasPhoneBar` if the tools stay at the side in narrow windows. */
export function createViewportControl(start: Viewport = { x: 0, y: 0, zoom: 1 }, { hasPhoneBar = true } = {}) {
  const listeners = new Set<() => void>();
  let viewport = start;
  let frame: Rect = { x: 0, y: 0, width: 0, height: 0 };
  let mover: ViewportMover | null = null;

  function notify(): void {
    for (const listener of [...listeners]) listener();
  }

  function set(next: Viewport, options: MoveOptions = {}): void {
    const zoom = clampZoom(next.zoom);
    if (mover) mover.setViewport({ ...next, zoom }, options);
    else follow({ ...next, zoom });
  }

  function follow(next: Viewport): void {
    if (next.x === viewport.x && next.y === viewport.y && next.zoom === viewport.zoom) return;
    viewport = next;
    notify();
  }

  /** Returns the part of the window that no toolbar covers. */
  function openArea(): Rect {
    const edges = hasPhoneBar && frame.width <= PHONE_WIDTH ? PHONE_EDGES : EDGES;
    const width = Math.max(frame.width / 2, frame.width - edges.left - edges.right);
    const height = Math.max(frame.height / 2, frame.height - edges.top - edges.bottom);
    return {
      x: Math.min(edges.left, frame.width - width),
      y: Math.min(edges.top, frame.height - height),
      width,
      height,
    };
  }

  const control = {
    get: (): Viewport => viewport,
    size: (): Size => frame,
    set,
    /** The flow library calls this after every movement. */
    follow,
    attach(next: ViewportMover | null): void {
      mover = next;
      next?.setViewport(viewport);
    },
    /** Sets the position and size of the canvas in the window. */
    setFrame(next: Rect): void {
      const resized = next.width !== frame.width || next.height !== frame.height;
      frame = next;
      if (resized) notify();
    },
    subscribe(listener: () => void): () => void {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    /** Returns the visible area in board coordinates. */
    visible: (): Rect => ({
      x: -viewport.x / viewport.zoom,
      y: -viewport.y / viewport.zoom,
      width: frame.width / viewport.zoom,
      height: frame.height / viewport.zoom,
    }),
    /** Converts window coordinates to board coordinates. */
    toBoard: ({ x, y }: Point): Point => ({
      x: (x - frame.x - viewport.x) / viewport.zoom,
      y: (y - frame.y - viewport.y) / viewport.zoom,
    }),
    toWindow: ({ x, y }: Point): Point => ({
      x: x * viewport.zoom + viewport.x + frame.x,
      y: y * viewport.zoom + viewport.y + frame.y,
    }),
    /** Zooms around the given window position, or around the center of the canvas. */
    zoomTo(zoom: number, { at, ...options }: MoveOptions & { at?: Point } = {}): void {
      const anchor = at ? { x: at.x - frame.x, y: at.y - frame.y } : { x: frame.width / 2, y: frame.height / 2 };
      set(zoomedAbout(viewport, clampZoom(zoom), anchor), options);
    },
    /**
     * Scrolls just enough to show the rectangle between the toolbars. Does nothing if it is already visible. `margin` is the
     * distance to the edges of the window, if there is room for it.
     */
    reveal({ x, y, width, height }: Rect, margin = REVEAL_MARGIN): void {
      const { zoom } = viewport;
      const open = openArea();
      const shift = (from: number, length: number, room: number, first: number, last: number) => {
        const hasMargin = length <= Math.min(last, room - margin) - Math.max(first, margin);
        const [start, end] = hasMargin ? [Math.max(first, margin), Math.min(last, room - margin)] : [first, last];
        if (from < start) return start - from;
        return from + length > end ? Math.max(end - from - length, start - from) : 0;
      };
      const dx = shift(x * zoom + viewport.x, width * zoom, frame.width, open.x, open.x + open.width);
      const dy = shift(y * zoom + viewport.y, height * zoom, frame.height, open.y, open.y + open.height);
      if (dx || dy) set({ x: viewport.x + dx, y: viewport.y + dy, zoom });
    },
    fit(content: Rect, options: FitOptions = {}): void {
      if (frame.width <= 0) return;
      const area = openArea();
      const { x, y, zoom } = fittingViewport(content, area, options);
      set({ x: x + area.x, y: y + area.y, zoom }, options);
    },
    /** Shows the whole rectangle. Zooms out only if it does not fit between the toolbars. */
    show(content: Rect, margin?: number): void {
      const { zoom } = viewport;
      const { width, height } = openArea();
      if (content.width * zoom > width || content.height * zoom > height) control.fit(content, { maxZoom: zoom });
      else control.reveal(content, margin);
    },
  };
  return control;
}

export function clampZoom(zoom: number): number {
  return Math.min(MAX_ZOOM, Math.max(MIN_ZOOM, zoom));
}

export function zoomedAbout({ x, y, zoom }: Viewport, next: number, anchor: Point): Viewport {
  const factor = next / zoom;
  return { x: anchor.x - (anchor.x - x) * factor, y: anchor.y - (anchor.y - y) * factor, zoom: next };
}

export function fittingViewport(
  { x, y, width, height }: Rect,
  surface: Size,
  { maxZoom = 1, padding = 0.1 }: FitOptions = {},
): Viewport {
  const room = 1 + padding;
  const fit = Math.min(surface.width / (Math.max(width, 1) * room), surface.height / (Math.max(height, 1) * room));
  const zoom = clampZoom(Math.min(maxZoom, fit));
  return {
    x: surface.width / 2 - (x + width / 2) * zoom,
    y: surface.height / 2 - (y + height / 2) * zoom,
    zoom,
  };
}

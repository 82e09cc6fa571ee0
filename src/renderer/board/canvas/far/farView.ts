/**
 * Draws simply what is not drawn whole: everything on a board seen from afar, and whatever the hand moves into view
 * faster than nodes can be built. Drawn once on a sheet that is larger than the window, then only pushed and scaled.
 */
import { contains, grown, overlaps, type Rect } from '../../../../shared/board/geometry/rects.ts';
import type { BoardEdge, Point } from '../../../../shared/board/model.ts';
import { EDGE_WIDTH, edgeEnds } from '../../edges/boardEdges.ts';
import type { BoardCanvasCore } from '../canvas.ts';
import type { SceneItem } from '../scene.ts';
import { type BoardColours, type Brush, readBoardColours } from './brush.ts';

export interface FarSheetOptions {
  surface: HTMLCanvasElement;
  canvas: BoardCanvasCore;
  paintNode: (brush: Brush, item: SceneItem) => void;
  /** `carried` shows what is under the hand, `still` everything else. */
  shows: 'still' | 'carried';
}

export type FarSheet = ReturnType<typeof createFarSheet>;

/** Drawn around the window on every side, as a share of it. */
const MARGIN = 0.35;
/** Between these the sheet may be scaled before it is drawn anew. */
const SMALLEST_SCALE = 0.6;
const LARGEST_SCALE = 1.7;
/** Finer than this nobody sees from afar, and the sheet is large. */
const MOST_PIXELS = 1.5;

interface Drawn {
  area: Rect;
  zoom: number;
  isEmpty: boolean;
}

export function createFarSheet({ surface, canvas, paintNode, shows }: FarSheetOptions) {
  const { viewport, state, pictures } = canvas;
  const context = surface.getContext('2d');
  let colours: BoardColours = readBoardColours(surface);
  let drawn: Drawn | null = null;
  let frame = 0;
  let hasNewPictures = false;

  function redraw(): void {
    cancelAnimationFrame(frame);
    frame = 0;
    paint();
    place();
  }

  function paint(): void {
    const { zoom } = viewport.get();
    const visible = viewport.visible();
    const area = grown(visible, visible.width * MARGIN, visible.height * MARGIN);
    const items = itemsIn(area);
    const edges = shows === 'still' ? farEdges() : [];
    const isEmpty = items.length + edges.length === 0;
    surface.style.display = isEmpty ? 'none' : '';
    drawn = { area, zoom, isEmpty };
    hasNewPictures = false;
    if (isEmpty || !context) return;
    const scale = zoom * Math.min(devicePixelRatio, MOST_PIXELS);
    clear(context, { width: Math.ceil(area.width * scale), height: Math.ceil(area.height * scale) });
    surface.style.width = `${area.width * zoom}px`;
    surface.style.height = `${area.height * zoom}px`;
    context.setTransform(scale, 0, 0, scale, -area.x * scale, -area.y * scale);
    for (const edge of edges) drawEdge(context, edge);
    const brush: Brush = { surface: context, colours, scale, picture: pictures.get };
    for (const item of items) {
      context.globalAlpha = typeof item.node.data.opacity === 'number' ? item.node.data.opacity : 1;
      paintNode(brush, item);
    }
    context.globalAlpha = 1;
  }

  function clear(
    { canvas: sheet }: CanvasRenderingContext2D,
    { width, height }: { width: number; height: number },
  ): void {
    if (sheet.width === width && sheet.height === height) {
      context?.setTransform(1, 0, 0, 1, 0, 0);
      context?.clearRect(0, 0, width, height);
      return;
    }
    sheet.width = width;
    sheet.height = height;
  }

  function itemsIn(area: Rect): SceneItem[] {
    const { scene, mounted, draft } = state.getState();
    const carried = draft?.moving?.ids;
    if (shows === 'carried' && !carried) return [];
    return scene.items.filter(
      (item) =>
        !mounted.has(item.id) && (carried?.has(item.id) ?? false) === (shows === 'carried') && overlaps(item, area),
    );
  }

  function farEdges(): BoardEdge[] {
    const { mounted, draft } = state.getState();
    const carried = draft?.moving?.ids;
    return canvas
      .content()
      .edges.filter(
        ({ source, target }) =>
          !(mounted.has(source) && mounted.has(target)) && !carried?.has(source) && !carried?.has(target),
      );
  }

  function drawEdge(sheet: CanvasRenderingContext2D, { source, target, style }: BoardEdge): void {
    const { byId } = state.getState().scene;
    const [first, second] = [byId.get(source), byId.get(target)];
    if (!first || !second) return;
    const { from, to } = edgeEnds(first, second);
    const stroke = (style as { stroke?: unknown } | undefined)?.stroke;
    sheet.strokeStyle = typeof stroke === 'string' ? stroke : colours.muted;
    sheet.lineWidth = EDGE_WIDTH;
    sheet.beginPath();
    sheet.moveTo(from.x, from.y);
    sheet.lineTo(to.x, to.y);
    sheet.stroke();
  }

  /** Puts the sheet where its part of the board is now. */
  function place(): void {
    if (!drawn || drawn.isEmpty) return;
    const { x, y, zoom } = viewport.get();
    const carried: Point = (shows === 'carried' && state.getState().draft?.moving) || { x: 0, y: 0 };
    const left = (drawn.area.x + carried.x) * zoom + x;
    const top = (drawn.area.y + carried.y) * zoom + y;
    surface.style.transform = `translate(${left}px,${top}px) scale(${zoom / drawn.zoom})`;
  }

  function follow(): void {
    if (!drawn || !stillServes(drawn)) paint();
    place();
  }

  function stillServes({ area, zoom }: Drawn): boolean {
    const ratio = viewport.get().zoom / zoom;
    return ratio > SMALLEST_SCALE && ratio < LARGEST_SCALE && contains(area, viewport.visible());
  }

  function redrawSoon(): void {
    frame ||= requestAnimationFrame(redraw);
  }

  const releases = [
    viewport.subscribe(follow),
    pictures.subscribe(() => {
      hasNewPictures = true;
      if (!state.getState().isMoving) rest();
    }),
    state.subscribe((next, before) => {
      if (next.draft?.moving !== before.draft?.moving) place();
      if (before.isMoving && !next.isMoving) rest();
    }),
  ];

  /** What can wait until the view stands still: new pictures, and lines as sharp as the window is. */
  function rest(): void {
    if (drawn?.isEmpty === false && (hasNewPictures || drawn.zoom !== viewport.get().zoom)) redrawSoon();
  }

  return {
    /** At once, so that no node is missing or doubled in the frame in which it was built or taken away. */
    redraw,
    readColours(): void {
      colours = readBoardColours(surface);
      redrawSoon();
    },
    dispose(): void {
      cancelAnimationFrame(frame);
      for (const release of releases) release();
    },
  };
}

/**
 * Paints the nodes that are not mounted: everything on a board that is zoomed far out, and nodes that scroll into view
 * faster than React can render them. The content is painted once on a canvas larger than the window, which is then only
 * moved and scaled.
 */

import { contains, expandRect, overlaps, type Rect } from '../../../../shared/board/geometry/rects.ts';
import type { BoardEdge, Point } from '../../../../shared/board/model.ts';
import { edgeEnds, edgeStyleOf, frameUnder } from '../../edges/boardEdges.ts';
import { opacityOf } from '../../nodes/nodeData.ts';
import type { BoardCanvasCore } from '../canvas.ts';
import type { SceneItem } from '../scene.ts';
import { createSheet } from '../sheet.ts';
import { type BoardColors, type Brush, readBoardColors } from './brush.ts';
import { paintNode } from './paintNode.ts';

export interface FarSheetOptions {
  surface: HTMLCanvasElement;
  canvas: BoardCanvasCore;
  /** 'carried' paints the nodes that are being dragged, 'still' all others. */
  shows: 'still' | 'carried';
}

export type FarSheet = ReturnType<typeof createFarSheet>;

/** The extra area painted on each side, as a fraction of the window size. */
const MARGIN = 0.35;
/** The painted canvas is scaled between these factors. Beyond them it is painted again. */
const SMALLEST_SCALE = 0.6;
const LARGEST_SCALE = 1.7;
/** The highest pixel ratio. More detail is invisible in the far view and needs a larger canvas. */
const MAX_PIXELS = 1.5;

/**
 * If painting takes longer than this many milliseconds, a moving view is painted at a lower resolution until it stops.
 */
const SLOW = 12;
const COARSE = 0.5;

interface Drawn {
  area: Rect;
  zoom: number;
  isEmpty: boolean;
  isCoarse: boolean;
  /** The painted nodes and edges, with the end nodes of the edges. */
  content: readonly unknown[];
}

export function createFarSheet({ surface, canvas, shows }: FarSheetOptions) {
  const { viewport, state, pictures } = canvas;
  const sheet = createSheet(surface);
  let colors: BoardColors = readBoardColors(surface);
  let drawn: Drawn | null = null;
  let frame = 0;
  let hasNewPictures = false;
  let isSlow = false;

  /** Repaints only if the painted content has changed. Edits of mounted nodes, such as typing, need no repaint. */
  function redraw(): void {
    cancelAnimationFrame(frame);
    frame = 0;
    if (!drawn || !isUpToDate(drawn)) paint();
    place();
  }

  function isUpToDate(held: Drawn): boolean {
    if (hasNewPictures || held.isCoarse || held.zoom !== viewport.get().zoom || !coversView(held)) return false;
    const content = contentOf(itemsIn(held.area), farEdges());
    return content.length === held.content.length && content.every((part, index) => part === held.content[index]);
  }

  function contentOf(items: readonly SceneItem[], edges: readonly BoardEdge[]): unknown[] {
    const { byId } = state.getState().scene;
    return [...items, ...edges.flatMap((edge) => [edge, byId.get(edge.source), byId.get(edge.target)])];
  }

  function paint(): void {
    const { zoom } = viewport.get();
    const visible = viewport.visible();
    const area = expandRect(visible, visible.width * MARGIN, visible.height * MARGIN);
    const items = itemsIn(area);
    const edges = farEdges();
    const isEmpty = items.length + edges.length === 0;
    surface.style.display = isEmpty ? 'none' : '';
    const isCoarse = isSlow && state.getState().isMoving;
    drawn = { area, zoom, isEmpty, isCoarse, content: contentOf(items, edges) };
    hasNewPictures = false;
    if (isEmpty) return;
    const start = performance.now();
    const pixels = Math.min(devicePixelRatio, MAX_PIXELS) * (isCoarse ? COARSE : 1);
    const scale = zoom * pixels;
    const context = sheet.begin({ width: area.width * scale, height: area.height * scale });
    // The CSS size matches the canvas pixels exactly. Otherwise the browser would resample the image at every frame.
    surface.style.width = `${context.canvas.width / pixels}px`;
    surface.style.height = `${context.canvas.height / pixels}px`;
    context.setTransform(scale, 0, 0, scale, -area.x * scale, -area.y * scale);
    const { scene } = state.getState();
    const edgesOver = Map.groupBy(edges, (edge) => frameUnder(edge, scene));
    const drawEdgesOver = (frame: SceneItem | null) => {
      for (const edge of edgesOver.get(frame) ?? []) drawEdge(context, edge);
      edgesOver.delete(frame);
    };
    drawEdgesOver(null);
    const brush: Brush = {
      surface: context,
      colors,
      scale,
      picture: pictures.get,
    };
    for (const item of items) {
      context.globalAlpha = opacityOf(item.node);
      paintNode(canvas, brush, item);
      context.globalAlpha = 1;
      drawEdgesOver(item);
    }
    // Draw the remaining edges: their frames are mounted or outside the painted area.
    for (const frame of edgesOver.keys()) drawEdgesOver(frame);
    sheet.show();
    if (!isCoarse) isSlow = performance.now() - start > SLOW;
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
    if (shows === 'carried') return [];
    const { mounted, draft } = state.getState();
    const carried = draft?.moving?.ids;
    return canvas
      .content()
      .edges.filter(
        ({ source, target }) =>
          !(mounted.has(source) && mounted.has(target)) && !carried?.has(source) && !carried?.has(target),
      );
  }

  function drawEdge(context: Brush['surface'], edge: BoardEdge): void {
    const { byId } = state.getState().scene;
    const [first, second] = [byId.get(edge.source), byId.get(edge.target)];
    if (!first || !second) return;
    const { from, to } = edgeEnds(first, second);
    const { stroke, strokeWidth } = edgeStyleOf(edge.style);
    context.strokeStyle = stroke || colors.muted;
    context.lineWidth = strokeWidth;
    context.beginPath();
    context.moveTo(from.x, from.y);
    context.lineTo(to.x, to.y);
    context.stroke();
  }

  /** Moves the painted canvas to its current position in the window. */
  function place(): void {
    if (!drawn || drawn.isEmpty) return;
    const { x, y, zoom } = viewport.get();
    const carried: Point = (shows === 'carried' && state.getState().draft?.moving) || { x: 0, y: 0 };
    const left = (drawn.area.x + carried.x) * zoom + x;
    const top = (drawn.area.y + carried.y) * zoom + y;
    // Round to whole pixels, which the browser can copy without resampling. A scaled canvas is resampled anyway.
    surface.style.transform =
      zoom === drawn.zoom
        ? `translate(${Math.round(left)}px,${Math.round(top)}px)`
        : `translate(${left}px,${top}px) scale(${zoom / drawn.zoom})`;
  }

  function follow(): void {
    if (!drawn || !coversView(drawn)) paint();
    place();
  }

  function coversView({ area, zoom }: Drawn): boolean {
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

  /** Repaints new images and full resolution only when the view has stopped moving. */
  function rest(): void {
    if (!drawn || drawn.isEmpty) return;
    if (hasNewPictures || drawn.isCoarse || drawn.zoom !== viewport.get().zoom) redrawSoon();
  }

  return {
    /**
     * Repaints synchronously, so that no node is missing or doubled in the frame in which it is mounted or unmounted.
     */
    redraw,
    readColors(): void {
      colors = readBoardColors(surface);
      drawn = null;
      redrawSoon();
    },
    dispose(): void {
      cancelAnimationFrame(frame);
      for (const release of releases) release();
    },
  };
}

/**
 * Draws simply what is not drawn whole: everything on a board seen from afar, and whatever the hand moves into view
 * faster than nodes can be built. Drawn once on a sheet that is larger than the window, then only pushed and scaled.
 */

import { contains, grown, overlaps, type Rect } from '../../../../shared/board/geometry/rects.ts';
import type { BoardEdge, Point } from '../../../../shared/board/model.ts';
import { edgeEnds, edgeStyleOf, frameUnder } from '../../edges/boardEdges.ts';
import { opacityOf } from '../../nodes/nodeData.ts';
import type { BoardCanvasCore } from '../canvas.ts';
import type { SceneItem } from '../scene.ts';
import { createSheet } from '../sheet.ts';
import { type BoardColours, type Brush, readBoardColours } from './brush.ts';
import { paintNode } from './paintNode.ts';

export interface FarSheetOptions {
  surface: HTMLCanvasElement;
  canvas: BoardCanvasCore;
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

/** On computers that draw slowly, a moving view is drawn coarser than this takes, in milliseconds, and sharp at rest. */
const SLOW = 12;
const COARSE = 0.5;

interface Drawn {
  area: Rect;
  zoom: number;
  isEmpty: boolean;
  isCoarse: boolean;
  /** The nodes and lines that are on it, with the ends of the lines. */
  content: readonly unknown[];
}

export function createFarSheet({ surface, canvas, shows }: FarSheetOptions) {
  const { viewport, state, pictures } = canvas;
  const sheet = createSheet(surface);
  let colours: BoardColours = readBoardColours(surface);
  let drawn: Drawn | null = null;
  let frame = 0;
  let hasNewPictures = false;
  let isSlow = false;

  /** A change of what is drawn whole, as with every letter that somebody writes, leaves the sheet as it is. */
  function redraw(): void {
    cancelAnimationFrame(frame);
    frame = 0;
    if (!drawn || !isUpToDate(drawn)) paint();
    place();
  }

  function isUpToDate(held: Drawn): boolean {
    if (hasNewPictures || held.isCoarse || held.zoom !== viewport.get().zoom || !stillServes(held)) return false;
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
    const area = grown(visible, visible.width * MARGIN, visible.height * MARGIN);
    const items = itemsIn(area);
    const edges = farEdges();
    const isEmpty = items.length + edges.length === 0;
    surface.style.display = isEmpty ? 'none' : '';
    const isCoarse = isSlow && state.getState().isMoving;
    drawn = { area, zoom, isEmpty, isCoarse, content: contentOf(items, edges) };
    hasNewPictures = false;
    if (isEmpty) return;
    const start = performance.now();
    const pixels = Math.min(devicePixelRatio, MOST_PIXELS) * (isCoarse ? COARSE : 1);
    const scale = zoom * pixels;
    const context = sheet.begin({ width: area.width * scale, height: area.height * scale });
    // As large as it was drawn, to the pixel: otherwise every frame would mix it anew.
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
    const brush: Brush = { surface: context, colours, scale, picture: pictures.get };
    for (const item of items) {
      context.globalAlpha = opacityOf(item.node);
      paintNode(canvas, brush, item);
      context.globalAlpha = 1;
      drawEdgesOver(item);
    }
    // The frames of these are drawn whole, or lie elsewhere.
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
    context.strokeStyle = stroke || colours.muted;
    context.lineWidth = strokeWidth;
    context.beginPath();
    context.moveTo(from.x, from.y);
    context.lineTo(to.x, to.y);
    context.stroke();
  }

  /** Puts the sheet where its part of the board is now. */
  function place(): void {
    if (!drawn || drawn.isEmpty) return;
    const { x, y, zoom } = viewport.get();
    const carried: Point = (shows === 'carried' && state.getState().draft?.moving) || { x: 0, y: 0 };
    const left = (drawn.area.x + carried.x) * zoom + x;
    const top = (drawn.area.y + carried.y) * zoom + y;
    // Whole pixels are copied; parts of them would be mixed anew at every frame, as a scaled sheet is anyway.
    surface.style.transform =
      zoom === drawn.zoom
        ? `translate(${Math.round(left)}px,${Math.round(top)}px)`
        : `translate(${left}px,${top}px) scale(${zoom / drawn.zoom})`;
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
    if (!drawn || drawn.isEmpty) return;
    if (hasNewPictures || drawn.isCoarse || drawn.zoom !== viewport.get().zoom) redrawSoon();
  }

  return {
    /** At once, so that no node is missing or doubled in the frame in which it was built or taken away. */
    redraw,
    readColours(): void {
      colours = readBoardColours(surface);
      drawn = null;
      redrawSoon();
    },
    dispose(): void {
      cancelAnimationFrame(frame);
      for (const release of releases) release();
    },
  };
}

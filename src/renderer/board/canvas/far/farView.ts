/**
 * Draws simply what is not drawn whole: everything on a board seen from afar, and whatever the hand moves into view
 * faster than nodes can be built. Drawn once on a surface that is larger than the window, then only pushed and scaled.
 */

import { contains, grown, overlaps, type Rect } from '../../../../shared/board/geometry/rects.ts';
import type { BoardCanvasCore } from '../canvas.ts';
import type { SceneItem } from '../scene.ts';
import { type BoardColours, type Brush, readBoardColours } from './brush.ts';
import type { FarPictures } from './farPictures.ts';

export type PaintNode = (brush: Brush, item: SceneItem) => void;

export interface FarViewOptions {
  surface: HTMLCanvasElement;
  canvas: BoardCanvasCore;
  pictures: FarPictures;
  paintNode: PaintNode;
}

/** Drawn around the window on every side, as a share of it. */
const MARGIN = 0.35;
/** Between these the drawn surface may be scaled before it is drawn anew. */
const SMALLEST_SCALE = 0.6;
const LARGEST_SCALE = 1.7;

interface Drawn {
  area: Rect;
  zoom: number;
  empty: boolean;
}

export function createFarView({ surface, canvas, pictures, paintNode }: FarViewOptions) {
  const { viewport, state } = canvas;
  const context = surface.getContext('2d');
  if (!context) throw new Error('This window cannot draw');
  let colours: BoardColours = readBoardColours(surface);
  let drawn: Drawn | null = null;
  let frame = 0;

  function paint(): void {
    const { zoom } = viewport.get();
    const visible = viewport.visible();
    const area = grown(visible, visible.width * MARGIN, visible.height * MARGIN);
    const items = itemsToDraw(area);
    drawn = { area, zoom, empty: items.length === 0 };
    surface.style.display = drawn.empty ? 'none' : '';
    if (drawn.empty || !context) return;
    const pixels = Math.min(devicePixelRatio, 1.5);
    const scale = zoom * pixels;
    const width = Math.ceil(area.width * scale);
    const height = Math.ceil(area.height * scale);
    if (surface.width !== width || surface.height !== height) {
      surface.width = width;
      surface.height = height;
      surface.style.width = `${width / pixels}px`;
      surface.style.height = `${height / pixels}px`;
    } else {
      context.setTransform(1, 0, 0, 1, 0, 0);
      context.clearRect(0, 0, width, height);
    }
    const brush: Brush = { surface: context, colours, scale, picture: pictures.get };
    context.setTransform(scale, 0, 0, scale, -area.x * scale, -area.y * scale);
    for (const item of items) {
      context.globalAlpha = typeof item.node.data.opacity === 'number' ? item.node.data.opacity : 1;
      paintNode(brush, item);
    }
  }

  function itemsToDraw(area: Rect): SceneItem[] {
    const { scene, mounted, draft } = state.getState();
    return scene.items.filter(
      (item) => !mounted.has(item.id) && !draft?.moving?.ids.has(item.id) && overlaps(item, area),
    );
  }

  /** Puts the drawn surface where its part of the board is now. */
  function place(): void {
    if (!drawn || drawn.empty) return;
    const { x, y, zoom } = viewport.get();
    const left = drawn.area.x * zoom + x;
    const top = drawn.area.y * zoom + y;
    surface.style.transform = `translate(${left}px,${top}px) scale(${zoom / drawn.zoom})`;
  }

  function follow(): void {
    if (drawn && !stillServes(drawn)) paint();
    place();
  }

  function stillServes({ area, zoom }: Drawn): boolean {
    const ratio = viewport.get().zoom / zoom;
    return ratio > SMALLEST_SCALE && ratio < LARGEST_SCALE && contains(area, viewport.visible());
  }

  function redraw(): void {
    cancelAnimationFrame(frame);
    frame = 0;
    paint();
    place();
  }

  function redrawSoon(): void {
    frame ||= requestAnimationFrame(redraw);
  }

  const releases = [viewport.subscribe(follow), pictures.subscribe(redrawSoon)];
  return {
    /** At once, so that no node is missing or doubled in the frame in which it was built or taken away. */
    redraw,
    redrawSoon,
    /** Draws at the zoom that the view has come to rest at. */
    rest(): void {
      if (drawn && !drawn.empty && drawn.zoom !== viewport.get().zoom) redrawSoon();
    },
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
